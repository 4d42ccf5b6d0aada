// The agent's tools that change files. They have the names and arguments of the engine's own, which models know.
import { resolve } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import * as z from "zod";
import { placeForResult } from "../../engine/calls/kept-copies.ts";
import { pathAsThere } from "../ground-rules/spelled-paths.ts";
import { defineTool, type PluginTool, type ToolCall } from "../plugin-host.ts";
import { type FileChange, makeChanges, readFileNow, textOf } from "./file-changes.ts";
import { replaceText, unifyLineEnds, withEndOf } from "./lines.ts";
import { addedText, applyPatch, type FilePatch, readPatch } from "./patch-text.ts";
import type { SeenFiles } from "./seen-files.ts";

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
    // In one order for all, so that two calls never wait for each other.
    const files = [...new Set(paths)].sort();
    return files.reduceRight((next, path) => () => calls.run(`${sessionID} ${path}`, next), work)();
  }

  async function requireCurrent(call: ToolCall, path: string): Promise<void> {
    if (await seen.isCurrent(call, path)) return;
    throw new Error(
      `${path} has changed since you last read or wrote it. Read it again, so that nothing is lost.`,
    );
  }

  /** Makes the changes, and notes the new version of each file that the agent knew. */
  async function change(call: ToolCall, changes: FileChange[], options?: { isPatch: boolean }) {
    const known = new Set<string>();
    for (const { path } of changes) if (await seen.isCurrent(call, path)) known.add(path);
    const files = await makeChanges(call, folder, changes, options);
    const versions: JsonRecord = {};
    for (const { path, movedTo } of changes) {
      if (known.has(path)) Object.assign(versions, await seen.note(call.sessionID, movedTo ?? path));
    }
    return { files, seen: versions };
  }

  /** Says where the person expects the result, if the agent has changed only the app's copy of their file. */
  function withPlace(output: string, path: string): string {
    const place = placeForResult(path, folder);
    if (!place) return output;
    return `${output}\nBut this is only a copy of a file that the user has attached. Save the result as ${place}, where they find it.`;
  }

  return {
    edit: defineTool({
      description: `Replaces text in a file. Read the file first. ${KEEPS_FORM}`,
      args: EDIT,
      run({ filePath, oldString, newString, replaceAll = false }, call) {
        const path = resolve(folder, filePath);
        return inTurn(call, [path], async () => {
          const before = await readFileNow(path);
          const [old, fresh] = [unifyLineEnds(oldString), unifyLineEnds(newString)];
          if (old === fresh) throw new Error("No changes to apply: oldString and newString are the same.");
          if (!before && old) throw new Error(`${path} doesn't exist.`);
          if (before?.length && !old)
            throw new Error("The file isn't empty. Say in oldString what to replace.");
          const text = before?.length ? replaceText(textOf(path, before), old, fresh, replaceAll) : newString;
          const { files, seen } = await change(call, [{ path, before, text }]);
          const [{ patch, relativePath, additions, deletions } = {}] = files;
          return {
            title: asText(relativePath),
            output: withPlace("Edit applied successfully.", path),
            metadata: { seen, diff: patch, filediff: { file: path, patch, additions, deletions } },
          };
        });
      },
    }),

    write: defineTool({
      description: `Writes a whole file, new or not. To change a part of it, use "edit". ${KEEPS_FORM}`,
      args: { filePath: FILE_PATH, content: z.string().describe("The file's whole text") },
      run({ filePath, content }, call) {
        const filepath = resolve(folder, filePath);
        return inTurn(call, [filepath], async () => {
          const before = await readFileNow(filepath);
          if (before) await requireCurrent(call, filepath);
          const text = before?.length ? withEndOf(textOf(filepath, before), unifyLineEnds(content)) : content;
          const { files, seen } = await change(call, [{ path: filepath, before, text }]);
          return {
            title: asText(files[0]?.relativePath),
            output: withPlace("Wrote file successfully.", filepath),
            metadata: { seen, filepath, exists: before !== undefined },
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
        for (const patch of patches) patch.path = await pathAsThere(resolve(folder, patch.path));
        const paths = patches.map(({ path }) => path);
        return inTurn(call, paths, async () => {
          const changes = new Map<string, FileChange>();
          for (const patch of patches) {
            const place = await canonicalPath(patch.path);
            changes.set(place, await patched(call, patch, changes.get(place)));
          }
          const { files, seen } = await change(call, [...changes.values()], { isPatch: true });
          const signs = new Map([
            ["add", "A"],
            ["delete", "D"],
          ]);
          const list = files.map(
            ({ type, relativePath }) => `${signs.get(asText(type)) ?? "M"} ${relativePath}`,
          );
          const title = ["Success. Updated the following files:", ...list].join("\n");
          const output = patches.reduce(
            (text, { path, movedTo }) => (movedTo ? text : withPlace(text, path)),
            title,
          );
          const diff = files.map(({ patch }) => patch).join("\n");
          return { title, output, metadata: { seen, diff, files } };
        });
      },
    }),
  };

  /** `earlier` is what the same patch has already changed in the file. */
  async function patched(
    call: ToolCall,
    patch: FilePatch,
    earlier: FileChange | undefined,
  ): Promise<FileChange> {
    const { kind, path } = patch;
    const before = earlier ? earlier.before : await readFileNow(path);
    const movedTo = patch.movedTo && resolve(folder, patch.movedTo);
    if (movedTo && (await exists(movedTo))) throw new Error(`${movedTo} exists already.`);
    const one = { path, before, ...(movedTo && { movedTo }) };
    if (kind === "Add") {
      if (before && !earlier) await requireCurrent(call, path);
      return { ...one, text: addedText(patch) };
    }
    if (!before && !earlier) throw new Error(`${path} doesn't exist.`);
    if (kind === "Delete") return { ...one, text: undefined };
    const text = earlier ? earlier.text : before && textOf(path, before);
    return { ...earlier, ...one, text: applyPatch(text ?? "", patch) };
  }
}
