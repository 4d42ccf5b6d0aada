// The agent's tools that change files. They have the names and arguments of the engine's own, which models know.
import { lstat } from "node:fs/promises";
import { resolve } from "node:path";
import { canonicalPath, realTarget } from "@tidewell/base/contain.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { asStored } from "@tidewell/base/stored-name.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import * as z from "zod";
import { placeForResult } from "../../engine/calls/kept-copies.ts";
import { defineTool, type PluginTool, type ToolCall } from "../plugin-host.ts";
import { type FileChange, makeChanges, readFileNow, textOf } from "./file-changes.ts";
import { replaceText, unifyLineEnds, withEndOf } from "./lines.ts";
import { addedText, applyPatch, type FilePatch, readPatch } from "./patch-text.ts";
import type { SeenFiles } from "./seen-files.ts";
import { refuseUnmeantText } from "./stand-ins.ts";

const KEEPS_FORM = "The file keeps its encoding and its line ends: write ordinary letters and line breaks.";
const FILE_PATH = z.string().describe("The file's absolute path");

const EDIT = {
  filePath: FILE_PATH,
  oldString: z
    .string()
    .describe("The text to replace, exactly as it stands in the file, and long enough to be there only once"),
  newString: z.string().describe("The text to put in its place"),
  replaceAll: z.boolean().optional().describe("Replaces the text wherever it stands"),
};

const PATCH = `*** Begin Patch
*** Update File: notes.md
@@ a line above the change, if the place would be unclear
 a line that stays
-a line that goes
+a line that comes
*** Update File: old.md
*** Move to: new.md
*** Add File: more.md
+each line of the new file
*** Delete File: gone.md
*** End Patch`;

export function changeTools(folder: string, seen: SeenFiles): Record<string, PluginTool> {
  const calls = new KeyedChain();

  /** Runs a conversation's calls for a file one after another: each must find what the last one has written. */
  function inTurn<T>({ sessionID }: ToolCall, paths: string[], work: () => Promise<T>): Promise<T> {
    // Sort the files: two calls that take them in a different order could wait for each other for ever.
    const files = [...new Set(paths)].sort();
    return files.reduceRight((next, path) => () => calls.run(`${sessionID} ${path}`, next), work)();
  }

  /** Returns where a file really lies. That is what the person is asked about, and what is changed. */
  async function placeOf(name: string): Promise<string> {
    return realTarget(await asStored(resolve(folder, name)));
  }

  /** Makes the changes, and notes them. */
  async function change(call: ToolCall, changes: FileChange[], options?: { isPatch: boolean }) {
    const known = new Map<string, boolean>();
    for (const { path, before, movedTo = path } of changes) {
      const isKnown = !before?.length || (await seen.isKnown(call.sessionID, path));
      known.set(path, isKnown).set(movedTo, isKnown);
    }
    const files = await makeChanges(call, folder, changes, options);
    const versions: JsonRecord = {};
    for (const [path, isKnown] of known)
      Object.assign(versions, await seen.noteWritten(call.sessionID, path, isKnown));
    return { files, versions };
  }

  /** Says where the person expects the result, if the agent has changed only the app's copy of their file. */
  async function withPlace(output: string, path: string): Promise<string> {
    const place = placeForResult(path, folder);
    if (!place) return output;
    const advice = (await exists(place))
      ? `The result lies at ${place} already, and they may have changed it: make this change there, too, and go on in that file.`
      : `Copy it to ${place}, where they find it and it keeps its encoding, and go on in that file.`;
    return `${output}\nBut this is only a copy of a file that the user has attached. ${advice}`;
  }

  return {
    edit: defineTool({
      description: `Replaces text in a file. Read the file first. ${KEEPS_FORM}`,
      args: EDIT,
      async run({ filePath, oldString, newString, replaceAll = false }, call) {
        const path = await placeOf(filePath);
        return inTurn(call, [path], async () => {
          const before = await readFileNow(path);
          const [old, fresh] = [unifyLineEnds(oldString), unifyLineEnds(newString)];
          if (old === fresh) throw new Error("No changes to apply: oldString and newString are the same.");
          if (!before && old) throw new Error(`${path} doesn't exist.`);
          if (before?.length && !old)
            throw new Error("The file isn't empty. Say in oldString what to replace.");
          const text = before?.length ? replaceText(textOf(path, before), old, fresh, replaceAll) : newString;
          const { files, versions } = await change(call, [{ path, before, text }]);
          const [{ patch, relativePath, additions, deletions } = {}] = files;
          return {
            title: asText(relativePath),
            output: await withPlace("Edit applied successfully.", path),
            metadata: { seen: versions, diff: patch, filediff: { file: path, patch, additions, deletions } },
          };
        });
      },
    }),

    write: defineTool({
      description: `Writes a whole file. One that exists is only replaced if you have read all of it. To change a part of it, use "edit". ${KEEPS_FORM}`,
      args: {
        filePath: FILE_PATH,
        content: z.string().describe("The file's whole text, with all that stays as it is"),
      },
      async run({ filePath, content }, call) {
        const filepath = await placeOf(filePath);
        return inTurn(call, [filepath], async () => {
          const before = await readFileNow(filepath);
          const old = before && textOf(filepath, before);
          if (old) {
            await seen.requireKnown(call.sessionID, filepath);
            refuseUnmeantText(old, content);
          }
          const text = old ? withEndOf(old, unifyLineEnds(content)) : content;
          const { files, versions } = await change(call, [{ path: filepath, before, text }]);
          return {
            title: asText(files[0]?.relativePath),
            output: await withPlace("Wrote file successfully.", filepath),
            metadata: {
              seen: versions,
              filepath,
              exists: before !== undefined,
              // Show the old text with the step, as people find it nowhere else.
              ...(old && { diff: files[0]?.patch }),
            },
          };
        });
      },
    }),

    // The engine offers this one to some models, in place of the other two.
    apply_patch: defineTool({
      description: `Changes files by a patch like this one. ${KEEPS_FORM}\n\n${PATCH}`,
      args: { patchText: z.string().describe("The whole patch") },
      async run({ patchText }, call) {
        const patches = readPatch(patchText);
        await refuseTakenLinks(patches, folder);
        for (const patch of patches) {
          patch.path = await placeOf(patch.path);
          if (patch.movedTo) patch.movedTo = await placeOf(patch.movedTo);
        }
        const paths = patches.map(({ path }) => path);
        return inTurn(call, paths, async () => {
          const changes = new Map<string, FileChange>();
          for (const patch of patches) {
            changes.set(patch.path, await patched(call, patch, changes.get(patch.path)));
          }
          requireOwnPlaces([...changes.values()]);
          const { files, versions } = await change(call, [...changes.values()], { isPatch: true });
          const signs = new Map([
            ["add", "A"],
            ["delete", "D"],
          ]);
          const list = files.map(
            ({ type, relativePath }) => `${signs.get(asText(type)) ?? "M"} ${relativePath}`,
          );
          const title = ["Success. Updated the following files:", ...list].join("\n");
          let output = title;
          for (const { path, text, movedTo } of changes.values()) {
            const isInResult = changes.has(placeForResult(path, folder) ?? "");
            if (text !== undefined && !movedTo && !isInResult) output = await withPlace(output, path);
          }
          const diff = files.map(({ patch }) => patch).join("\n");
          return { title, output, metadata: { seen: versions, diff, files } };
        });
      },
    }),
  };

  /**
   * Makes one file's change from its part of a patch. `earlier` is the change by a part before it of the same patch.
   */
  async function patched(
    call: ToolCall,
    patch: FilePatch,
    earlier: FileChange | undefined,
  ): Promise<FileChange> {
    const { kind, path, movedTo } = patch;
    const before = earlier ? earlier.before : await readFileNow(path);
    if (movedTo && (await exists(movedTo))) throw new Error(`${movedTo} exists already.`);
    if (kind === "Add") {
      // Check this even if the patch itself has deleted or moved the file before, as its text would be lost all the
      // same.
      const old = before && textOf(path, before);
      if (old) {
        await seen.requireKnown(call.sessionID, path);
        refuseUnmeantText(old, addedText(patch));
      }
      if (earlier?.movedTo)
        throw new Error(`The patch moves ${path}. Make a new file there in another patch.`);
      return { path, before, text: addedText(patch) };
    }
    if (earlier ? earlier.text === undefined : !before) throw new Error(`${path} doesn't exist.`);
    if (kind === "Delete") return { path, before, text: undefined };
    const text = earlier ? earlier.text : before && textOf(path, before);
    return { ...earlier, path, before, ...(movedTo && { movedTo }), text: applyPatch(text ?? "", patch) };
  }
}

/**
 * Throws if a patch would remove, rename or replace a link. It would do so to the file behind it, such as a project's
 * `AGENTS.md`, to which `CLAUDE.md` often leads.
 */
export async function refuseTakenLinks(patches: readonly FilePatch[], folder: string): Promise<void> {
  const taken = patches.filter(({ kind, movedTo }) => kind !== "Update" || movedTo);
  for (const name of taken.flatMap(({ path, movedTo = path }) => [path, movedTo])) {
    const path = await asStored(resolve(folder, name));
    const found = await lstat(path).catch(ifMissing);
    if (!found?.isSymbolicLink()) continue;
    throw new Error(
      `${path} is a link to ${await canonicalPath(path)}: nothing was changed. To remove, rename or replace the link, use a command. If you mean the file behind it, name that.`,
    );
  }
}

/** Throws if two files would end up in one place. */
function requireOwnPlaces(changes: readonly FileChange[]): void {
  const places = changes.map(({ path, movedTo }) => movedTo ?? path);
  const shared = places.find((place, index) => places.indexOf(place) !== index);
  if (shared) throw new Error(`The patch puts two files at ${shared}.`);
}
