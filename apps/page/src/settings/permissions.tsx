// The page about what the agent may do in the workspace without asking.
import { useState } from "preact/hooks";
import type { SettingsClient } from "../server/settings-client.ts";
import { list, number, record, text, texts } from "../server/values.ts";
import type { Entry, EntryProps } from "./entry.ts";
import { Confirm, Field, Form, Group, Item, Items, Problem, Read } from "./parts.tsx";
import { explainRunMode } from "./refusal-words.ts";
import { useAnswer, useTask, useWatch } from "./tasks.ts";

/**
 * The ids go to the server as they stand and are compared with the mode that it reports, so they
 * can't be changed here alone. The order is that of the radio buttons.
 */
const MODES = [
  {
    id: "default",
    name: "As usual",
    hint: "It changes files and runs commands without asking. It asks before it reads a .env file or names a place outside the folder.",
  },
  {
    id: "approve",
    name: "Ask before everything",
    hint: "It asks before it reads, searches or changes files, runs a command, reads the web or uses an MCP server.",
  },
  {
    id: "run-everything",
    name: "Don't ask",
    hint: "It doesn't even ask before it reads a .env file or works outside the folder. For computers on which nothing can be lost.",
  },
] as const;

/**
 * Each text serves as its own key in the list, so no two may be the same.
 */
const LIMITS = [
  "Tools of plugins, the app's own among them, are used without such a question.",
  'A command can do all that you can, also outside the folder. Where you always allow one, its redirects are allowed too: "ls > notes.md" then replaces that file.',
  "In plan mode the agent has no tools to change files, but it can run commands.",
  "An agent that you have written for all folders goes by the rules in its file.",
  '"Always allow" holds in the whole workspace, but other conversations may ask again later. To take it back, choose another way above; then you can choose the old one again.',
];

/**
 * Keys are those of the rows in the server's answer about the effective rules. A row with another
 * key still appears, under the key itself.
 */
const SUBJECTS = new Map([
  ["shell", "Run commands"],
  ["edit", "Change files"],
  ["web", "Read web pages"],
  ["mcp", "Use tools of MCP servers"],
  ["outside_folders", "Work outside the folder"],
  ["env_files", "Read files with secrets (.env)"],
  ["doom_loop", "Do the same step three times at once"],
]);
/**
 * Used for the table of effective rules and for the exceptions. An action that isn't listed
 * appears there as the server's own word, but leaves an exception without a state.
 */
const ACTIONS = new Map([
  ["allow", "Allowed"],
  ["ask", "Asks"],
  ["deny", "Denied"],
]);

/**
 * The effective rules are read once here and shared: their file paths go to RunMode and Folders,
 * their rows to the table, and the whole answer to NarrowerRules. RunMode and NarrowerRules get
 * `rules.reload` as `done`, so that a change made in either also renews what the others show.
 */
function Permissions({ needs: { server }, state, base }: EntryProps) {
  const rules = useAnswer(() => server.read(`${base}/permissions/effective`));
  useWatch(rules.reload, false);
  // There is no value until the first answer has come, so this has to cope with undefined. The
  // test for an empty text in the next step keeps two missing paths, which would be equal too,
  // from passing for one shared file.
  const files = record(record(rules.value).files);
  // In the desktop app, all workspaces share one settings file.
  const isForAll = text(files.global) !== "" && files.global === files.workspace;
  return (
    <>
      <RunMode
        server={server}
        base={base}
        isForAll={isForAll}
        isWorking={state.busy.size > 0 || [...state.elsewhere.values()].includes("working")}
        file={text(files.workspace)}
        done={rules.reload}
      />
      <Group title="What that means">
        <Read answer={rules} server={server}>
          {(answer) => (
            <ul class="facts">
              {list(record(answer).rows)
                .map(record)
                .map(({ key, action, exceptions }) => (
                  <li key={text(key)}>
                    <span>{SUBJECTS.get(text(key)) ?? text(key)}</span>
                    <span class={`verdict verdict-${text(action)}`}>
                      {ACTIONS.get(text(action)) ?? text(action)}
                      {number(exceptions) > 0 && ", with exceptions"}
                    </span>
                  </li>
                ))}
            </ul>
          )}
        </Read>
      </Group>
      <NarrowerRules server={server} base={base} inForce={rules.value} done={rules.reload} />
      <Group title="What no choice covers">
        <ul class="limits">
          {LIMITS.map((limit) => (
            <li key={limit}>{limit}</li>
          ))}
        </ul>
      </Group>
      <Folders server={server} base={base} file={text(files.workspace)} />
    </>
  );
}

interface Props {
  server: SettingsClient;
  base: string;
}

interface RunModeProps extends Props {
  isForAll: boolean;
  /** Whether the agent works in any workspace. */
  isWorking: boolean;
  /** Path of the engine's settings file. */
  file: string;
  /**
   * Reads the effective rules again, which belong to the parent, after the choice has changed
   * them.
   */
  done: () => Promise<void>;
}

/**
 * The radio buttons show the mode that the server reports, not the one last pressed. A choice is
 * sent first and then read back, so a refused one leaves the old mode marked and its reason below.
 */
function RunMode({ server, base, isForAll, isWorking, file, done }: RunModeProps) {
  const path = `${base}/permissions/mode`;
  const state = useAnswer(() => server.read(path));
  const mistake = text(record(state.value).refusedSettings);
  // A mistake in the settings outranks the waiting: then the hint names the mistake instead of
  // promising that the choice will soon hold.
  const isWaiting = record(state.value).refreshPending === true && !mistake;
  // Tells the watch whether a change is still pending, so this has to follow the reading of the
  // state from which that is worked out.
  useWatch(state.reload, isWaiting);
  const task = useTask();
  /** Whether the person has just switched the second engine off here. Only then can they switch it on again here. */
  const [hasSwitchedOff, setSwitchedOff] = useState(false);
  const switchSecondEngine = (enabled: boolean) =>
    task.run(async () => {
      // If this fails, the two steps after it are skipped, so the button to switch the engine on
      // again doesn't appear for a change that was refused.
      await server.change("PUT", "/experimental/engine-v2-preview", { enabled });
      setSwitchedOff(!enabled);
      await state.reload();
    });
  const choose = (mode: string) =>
    task.run(async () => {
      // Has to finish before anything is read, or the answers could still show the old mode. The
      // two readings don't depend on each other and run side by side.
      await server.change("PUT", path, { mode });
      await Promise.all([state.reload(), done()]);
    });
  return (
    <Group hint={isForAll ? "The choice holds in all workspaces." : undefined}>
      <Read answer={state} server={server}>
        {(answer) => {
          // The fields are of unknown type, hence the strict comparisons below: only an explicit
          // false for `supported` limits the choice, while a missing field leaves all modes open.
          const { mode, supported, reason, choices, isHeldBack } = record(answer);
          // With `supported` false and `choices` holding only "approve", just that radio button
          // can be pressed and `isBound` is true. With `supported` false and no choices, all are
          // disabled, `isBound` is false, and the hint comes from the server's reason instead.
          const canChoose = supported === false ? texts(choices) : MODES.map(({ id }) => id);
          const isBound = supported === false && canChoose.length > 0;
          // The order matters: the limit that holds now comes before the memory of having switched
          // the engine off, and the server's reason is explained only if neither applies. An empty
          // result shows no hint.
          const why = isBound
            ? "While the second engine is switched on, the agent can only be made to ask more."
            : hasSwitchedOff
              ? "The second engine is switched off."
              : explainRunMode(text(reason), file);
          // Disabling the fieldset disables all controls in it, the engine's button included, so a
          // second change can't begin here while one is under way.
          return (
            <fieldset class="choices" disabled={task.isBusy}>
              <legend class="unseen">How freely the agent works</legend>
              {MODES.map(({ id, name, hint }) => (
                <label key={id}>
                  <input
                    type="radio"
                    name="mode"
                    checked={mode === id}
                    disabled={!canChoose.some((one) => one === id)}
                    onChange={() => void choose(id)}
                  />
                  <span>
                    <strong>{name}</strong>
                    <span>{hint}</span>
                  </span>
                </label>
              ))}
              {task.isBusy && <p class="hint">The change isn't in force yet.</p>}
              {why && <p class="hint">{why}</p>}
              {isHeldBack === true && (
                <p class="hint">
                  Your settings for all folders still make the agent ask, or forbid it something, whatever you
                  choose here.
                </p>
              )}
              {(isBound || hasSwitchedOff) && (
                <button type="button" onClick={() => void switchSecondEngine(!isBound)}>
                  {isBound ? "Switch the second engine off" : "Switch it on again"}
                </button>
              )}
              {mistake && !task.isBusy && <p class="hint">New settings aren't in force yet. {mistake}</p>}
              {isWaiting && (
                <p class="hint">
                  {isWorking ? "It holds once the agent has finished its work." : "It holds in a moment."}
                </p>
              )}
            </fieldset>
          );
        }}
      </Read>
      <Problem of={task} server={server} />
      {!isForAll && file && <p class="hint">The choice is kept in {file}.</p>}
    </Group>
  );
}

/**
 * Names of permissions as they stand in single rules. They differ from the keys of SUBJECTS, for
 * instance "bash" here and "shell" there, so the two maps can't stand in for each other.
 */
const PERMISSIONS = new Map([
  ["*", "Everything"],
  ["bash", "Run commands"],
  ["edit", "Change files"],
  ["read", "Read files"],
  ["webfetch", "Read web pages"],
  ["external_directory", "Work outside the folder"],
]);

interface NarrowerRulesProps extends Props {
  /** The rules by which the engine goes now. */
  inForce: unknown;
  /**
   * Renews the effective rules of the parent, which a removed exception may change.
   */
  done: () => Promise<void>;
}

/**
 * Lists rules for single folders. A folder's settings may have brought them, and they outlast every change of the
 * choice.
 */
function NarrowerRules({ server, base, inForce, done }: NarrowerRulesProps) {
  const path = `${base}/permissions/rules`;
  const read = async () => list(record(await server.read(path)).items).map(record);
  // Read them again when other rules come into force: a choice can overrule what a folder's rules allow.
  const state = useAnswer(read, inForce);
  useWatch(state.reload, false);
  const task = useTask();
  const remove = (id: string) =>
    task.run(async () => {
      // Reached only for rules without a `file`, as the others get no button. The list and the
      // effective rules are read again afterwards, since both may differ once the rule is gone.
      await server.change("DELETE", `${path}/${id}`);
      await Promise.all([state.reload(), done()]);
    });
  // Stands below the hooks, which must run in every rendering. The whole group stays away while
  // there is no rule to show, also during the first reading, so no empty heading flashes up. A
  // failed removal keeps it in place, as its message is shown inside.
  if (!state.value?.length && task.failure === undefined) return null;
  return (
    <Group
      title="Exceptions"
      hint="These rules come before the choice, whatever it is. A folder that you opened may have brought them."
    >
      <Read answer={state} server={server}>
        {(rules) => (
          <Items empty="None.">
            {rules.map(({ id, agent, permission, pattern, action, file, isOverruled }) => (
              <Item
                key={`${text(id)} ${text(file)}`}
                name={PERMISSIONS.get(text(permission)) ?? text(permission)}
                detail={[
                  pattern === "*" ? "" : text(pattern),
                  agent ? `Agent ${text(agent)}` : "",
                  file ? `In this folder alone, by ${text(file)}` : "",
                ]
                  .filter(Boolean)
                  .join(" · ")}
                state={isOverruled === true ? "Doesn't hold here" : ACTIONS.get(text(action))}
              >
                {!file && (
                  <Confirm
                    label="Remove"
                    sure="Remove it"
                    isDisabled={task.isBusy}
                    act={() => void remove(text(id))}
                  />
                )}
              </Item>
            ))}
          </Items>
        )}
      </Read>
      <Problem of={task} server={server} />
    </Group>
  );
}

interface FoldersProps extends Props {
  /** Path of the engine's settings file, which can name folders, too. */
  file: string;
}

/**
 * Shows two kinds of folders in one list: those that can be removed here, and those that the
 * settings file allows, which carry the file's path and no button. Adding and removing both go
 * through `change`, which writes the first kind only.
 */
function Folders({ server, base, file }: FoldersProps) {
  const path = `${base}/authorized-folders`;
  const read = async () => {
    // Both are asked for at the same time, and the order of the paths must match the order in
    // which the answers are taken apart. If either fails, the whole reading fails: without the
    // second, nobody could tell which folders come from the file.
    const answers = [path, `${base}/runtime-config`].map((one) => server.read(one).then(record));
    const [{ folders } = {}, { effectiveRuntime } = {}] = await Promise.all(answers);
    const kept = record(record(record(effectiveRuntime).permission).external_directory);
    // The workspace's own settings file allows these. Sent back with the others, they would hold in all workspaces.
    const inFile = texts(folders).filter((one) => !(`${one === "/" ? "" : one}/*` in kept));
    return { folders: texts(folders), inFile };
  };
  const state = useAnswer(read);
  useWatch(state.reload, false);
  const [folder, setFolder] = useState("");
  const task = useTask();
  // Read the list first: it is written as a whole, and must keep what others have added since it was shown.
  const change = async (edit: (folders: string[]) => string[]) => {
    const { folders, inFile } = await read();
    // `edit` sees only the folders that don't come from the file. With "/a" and "/b" in the list,
    // "/b" from the file and "/c" to be added, "/a" and "/c" are sent.
    await server.change("PUT", path, { folders: edit(folders.filter((one) => !inFile.includes(one))) });
    await state.reload();
  };
  const add = (added: string) =>
    task.run(async () => {
      // Lets through a path that begins with a slash, a backslash or a drive letter with a colon,
      // such as "/srv/data" or "c:\data". "notes" and "~/notes" are turned down before anything is
      // read or sent. As this is thrown inside the task, Problem shows the sentence as it is.
      if (!/^([/\\]|[a-z]:)/i.test(added)) throw new Error("Write the whole path of the folder.");
      await change((folders) => [...folders, added]);
      // Comes after the change, so a path that was refused stays in the field to be mended.
      setFolder("");
    });
  // Goes by the exact text of the folder. If someone else has removed it since it was shown, the
  // filter finds nothing and the list that was just read is written back as it is.
  const remove = (removed: string) =>
    task.run(() => change((folders) => folders.filter((one) => one !== removed)));
  return (
    <Group
      title="Folders outside the workspace"
      hint="In these the agent works as in the workspace itself, whichever is open."
    >
      <Read answer={state} server={server}>
        {({ folders, inFile }) => (
          <>
            <Items empty="None.">
              {folders.map((one) => (
                <Item key={one} name={one} detail={inFile.includes(one) ? `By ${file}` : undefined}>
                  {!inFile.includes(one) && (
                    <Confirm
                      label="Remove"
                      sure="Remove it"
                      isDisabled={task.isBusy}
                      act={() => void remove(one)}
                    />
                  )}
                </Item>
              ))}
            </Items>
            <Form
              action="Add"
              isComplete={folder.trim() !== ""}
              task={task}
              submit={() => void add(folder.trim())}
            >
              <Field label="Folder" value={folder} change={setFolder} placeholder="/path/to/a/folder" />
            </Form>
          </>
        )}
      </Read>
      <Problem of={task} server={server} />
    </Group>
  );
}

export const permissionsEntry: Entry = {
  id: "permissions",
  title: "Permissions",
  isForAllInApp: true,
  View: Permissions,
};
