// Writes and reads a workspace's skills, agents and the like as one file, for another folder or computer.
import { useState } from "preact/hooks";
import type { DesktopBridge } from "../../host/bridge.ts";
import { list, record, text } from "../../server/values.ts";
import type { Entry, EntryProps } from "../entry.ts";
import { Field, Form, Group, Item, Items, Problem } from "../parts.tsx";
import { useTask } from "../tasks.ts";

const FILTERS = [{ name: "Exported workspaces", extensions: ["zip"] }];
/**
 * Used for the suggested path and for completing a path that lacks it.
 */
const ENDING = ".zip";

interface DoorProps extends EntryProps {
  /**
   * In `needs` the bridge may be undefined. `Sharing` checks that once and hands it over here, so
   * that `Export` and `Import` can use it without asking again.
   */
  desktop: DesktopBridge;
}

function Sharing(props: EntryProps) {
  const { desktop } = props.needs;
  if (!desktop) return null;
  return (
    <>
      <Export {...props} desktop={desktop} />
      <Import {...props} desktop={desktop} />
    </>
  );
}

/**
 * The result of one export, kept to tell the person what went into the file and what didn't.
 */
interface Exported {
  path: string;
  count: number;
  leftOut: { path: string; reason: string }[];
}

/**
 * Exports by the id that the desktop app gives the workspace, which the page has to look up by the
 * folder's path first. Returns the path actually written, which can differ from the wanted one by
 * its ending.
 */
async function exportTo(desktop: DesktopBridge, workspacePath: string, wanted: string): Promise<Exported> {
  const { workspaces } = await desktop.invokeDesktop("workspaceBootstrap");
  // A remote workspace may have the same path as a local folder, so its type is compared too.
  const known = workspaces.find((one) => one.workspaceType !== "remote" && one.path === workspacePath);
  if (!known) throw new Error("Only a folder of this computer can be exported.");
  // Capitals don't matter: "notes.ZIP" stays as it is, and "notes" becomes "notes.zip".
  const outputPath = wanted.toLowerCase().endsWith(ENDING) ? wanted : wanted + ENDING;
  const answer = await desktop.invokeDesktop("workspaceExportConfig", { workspaceId: known.id, outputPath });
  const { files, excluded, unpacked } = record(answer);
  // Gives all paths of one list the same reason, so that both lists can be shown as one.
  const because = (paths: unknown, reason: string) =>
    list(paths).map((path) => ({ path: text(path), reason }));
  return {
    path: outputPath,
    count: list(files).length,
    leftOut: [
      ...because(excluded, "May hold a password or key"),
      ...because(unpacked, "A link, too large, or can't be read"),
    ],
  };
}

/**
 * Asks for the path in the desktop's dialog. If that fails, a form for typing the path takes the
 * button's place.
 */
function Export({ needs: { server }, workspace, desktop }: DoorProps) {
  const task = useTask();
  // Undefined shows the button, and any text shows the form. An emptied field is still a text, so
  // clearing it doesn't bring the button back.
  const [typed, setTyped] = useState<string>();
  const [exported, setExported] = useState<Exported>();
  const write = (path: string) =>
    task.run(async () => {
      // Clears the earlier result first, or its success would still stand there beside the failure
      // of a new attempt.
      setExported(undefined);
      setExported(await exportTo(desktop, workspace.path, path));
    });
  const choose = async () => {
    const options = {
      title: "Export this workspace",
      defaultPath: `${workspace.path}${ENDING}`,
      filters: FILTERS,
    };
    // The catch is meant for the dialog. A failed export doesn't get there, since the task keeps
    // the failure for `Problem` to show.
    try {
      const path = await desktop.invokeDesktop("saveFile", options);
      // A dialog closed without a choice gives no path, and then nothing happens.
      if (path) await write(path);
    } catch {
      // Without a dialog, let the person type the path.
      setTyped(`${workspace.path}${ENDING}`);
    }
  };
  return (
    <Group
      title="Export"
      hint="Puts this workspace's skills, commands, agents, plugins and tools into one file. Your documents, conversations and stored keys are no part of it. Look through your skills, commands and agents before you share it: not every key in their text is recognised, and no short password."
    >
      {typed === undefined ? (
        <div class="buttons">
          <button type="button" class="primary" disabled={task.isBusy} onClick={() => void choose()}>
            Export this workspace
          </button>
        </div>
      ) : (
        <Form
          action="Export this workspace"
          isComplete={typed.trim() !== ""}
          task={task}
          submit={() => void write(typed.trim())}
        >
          <Field label="Path of the new file" value={typed} change={setTyped} />
        </Form>
      )}
      <Problem of={task} server={server} />
      {exported && <p role="status">{describe(exported)}</p>}
      {exported && exported.leftOut.length > 0 && (
        <>
          <p>Left out:</p>
          <Items empty="">
            {exported.leftOut.map(({ path, reason }) => (
              <Item key={path} name={path} detail={reason} />
            ))}
          </Items>
        </>
      )}
    </Group>
  );
}

/**
 * One file gives "1 file is in" and the path, two give "2 files are in". Zero gets a sentence of
 * its own.
 */
function describe({ path, count }: Exported): string {
  if (count === 0) return `There was nothing to export yet: ${path} is empty.`;
  return `${count} ${count === 1 ? "file is" : "files are"} in ${path}.`;
}

/**
 * Needs two paths, the exported file and the folder to fill, from two dialogs in turn or from one
 * form.
 */
function Import({ needs: { server, workbench, store }, desktop }: DoorProps) {
  const task = useTask();
  const [typed, setTyped] = useState<{ archivePath: string; targetDir: string }>();
  const read = (archivePath: string, targetDir: string) =>
    task.run(async () => {
      await desktop.invokeDesktop("workspaceImportConfig", { archivePath, targetDir });
      // Comes after the import, so that the folder is opened with its new files in place. The
      // settings are left only if it did open.
      if (await workbench.workspaces.openFolder(targetDir)) store.set({ settings: undefined });
    });
  const choose = async () => {
    try {
      const archivePath = await desktop.invokeDesktop("pickFile", { title: "Import", filters: FILTERS });
      // Closing either dialog without a choice ends the import before anything is written.
      if (typeof archivePath !== "string") return;
      const targetDir = await desktop.invokeDesktop("pickDirectory", { title: "Import into this folder" });
      if (typeof targetDir === "string") await read(archivePath, targetDir);
    } catch {
      // Reached if either dialog fails. The form begins with both paths empty, even if the file
      // was already picked.
      setTyped({ archivePath: "", targetDir: "" });
    }
  };
  return (
    <Group
      title="Import"
      hint="Brings an exported workspace into a folder, and opens that. Files that are there already stay as they are."
    >
      {typed === undefined ? (
        <div class="buttons">
          <button type="button" disabled={task.isBusy} onClick={() => void choose()}>
            Import
          </button>
        </div>
      ) : (
        <Form
          action="Import"
          isComplete={Boolean(typed.archivePath.trim() && typed.targetDir.trim())}
          task={task}
          submit={() => void read(typed.archivePath.trim(), typed.targetDir.trim())}
        >
          <Field
            label="Path of the exported file"
            value={typed.archivePath}
            change={(archivePath) => setTyped({ ...typed, archivePath })}
          />
          <Field
            label="Path of the folder"
            value={typed.targetDir}
            change={(targetDir) => setTyped({ ...typed, targetDir })}
          />
        </Form>
      )}
      <Problem of={task} server={server} />
    </Group>
  );
}

export const sharingEntry: Entry = {
  id: "sharing",
  title: "Export and import",
  // Keeps the entry out of the settings where there is no desktop app, as both halves work only
  // through its bridge.
  isThere: async ({ desktop }) => desktop !== undefined,
  View: Sharing,
};
