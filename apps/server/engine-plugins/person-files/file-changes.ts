// Changes a person's files for the agent, as the person's own programs would: in the file's encoding and with its line
// ends, whole or not at all, and never over what somebody else has saved meanwhile.
import { constants } from "node:fs";
import { access, rm } from "node:fs/promises";
import { dirname, relative } from "node:path";
import { liesWithin } from "@tidewell/base/contain.ts";
import { decodeText, encodeText } from "@tidewell/base/encoded-text.ts";
import { changedMeanwhile, isSameContent, writeFileAtomic } from "@tidewell/base/files.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { removeLeftOverFiles } from "@tidewell/base/left-over-files.ts";
import { ifMissing, readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { createTwoFilesPatch } from "diff";
import type { ToolCall } from "../plugin-host.ts";
import { isReplaceable, overwrite } from "./kept-files.ts";
import { COMPARING_MS, restoreLineEnds, unifyLineEnds } from "./lines.ts";

const MAX_BYTES = 50 * 1024 * 1024;
/** Most characters of a file's change that the person sees. */
const MAX_SHOWN = 200_000;

export interface FileChange {
  path: string;
  /** The file as it was found. Undefined if there was none. */
  before: Buffer | undefined;
  /** The new text, with "\n" at the end of each line. Undefined to delete the file. */
  text: string | undefined;
  movedTo?: string;
}

export function readFileNow(path: string): Promise<Buffer | undefined> {
  return readBoundedRegularFile(path, { maxBytes: MAX_BYTES }).catch(ifMissing);
}

/** Returns the text with "\n" at the end of each line. */
export function textOf(path: string, bytes: Buffer): string {
  return unifyLineEnds(decoded(path, bytes).text);
}

function decoded(path: string, bytes: Buffer) {
  const found = decodeText(bytes);
  if (!found) throw new Error(`${path} is no text. Change it with a program for its kind of file.`);
  return found;
}

/** Writes in a folder happen one after another, so that none falls between the check and the writing of another. */
const writing = new KeyedChain();

/** Asks for permission, then makes all changes, or none if one fails. Returns what clients show of them. */
export async function makeChanges(
  call: ToolCall,
  folder: string,
  changes: FileChange[],
  { isPatch = false } = {},
): Promise<JsonRecord[]> {
  // Before the question: what can't be done shouldn't cost the person a decision.
  const contents = changes.map(contentOf);
  for (const { path, before, text } of changes) {
    // A new file could take the place of one that the person has protected.
    if (before && text !== undefined) await access(path, constants.W_OK);
  }
  const shown = changes.map((change) => describeChange(change, call.root));
  const paths = changes.flatMap(({ path, movedTo }) => (movedTo ? [path, movedTo] : [path]));
  await askForFolders(call, folder, paths);
  const diff = shown.map(({ patch }) => patch).join("\n");
  await call.ask({
    permission: "edit",
    patterns: paths.map((path) => relative(call.root, path)),
    always: ["*"],
    metadata: { filepath: paths.join(", "), diff, ...(isPatch && { files: shown }) },
  });
  await writing.run(folder, async () => {
    call.signal.throwIfAborted();
    await cleanFolders(changes);
    await writeTogether(changes, contents);
  });
  return shown;
}

async function askForFolders(call: ToolCall, folder: string, paths: string[]): Promise<void> {
  const homes = call.root === "/" ? [folder] : [folder, call.root];
  const outside = paths.filter((path) => !homes.some((home) => liesWithin(home, path)));
  for (const [parentDir, filepath] of new Map(outside.map((path) => [dirname(path), path]))) {
    const patterns = [`${parentDir}/*`];
    const metadata = { filepath, parentDir };
    await call.ask({ permission: "external_directory", patterns, always: patterns, metadata });
  }
}

function contentOf({ path, before, text }: FileChange): Buffer | undefined {
  if (text === undefined || !before) return text === undefined ? undefined : Buffer.from(text);
  const original = decoded(path, before);
  return encodeText({ ...original, text: restoreLineEnds(original.text, text) });
}

function describeChange({ path, before, text, movedTo }: FileChange, root: string): JsonRecord {
  const old = before && decodeText(before);
  const patch = compare(path, old ? unifyLineEnds(old.text) : "", text ?? "");
  const count = (sign: RegExp) =>
    patch
      .split("\n")
      .slice(4)
      .filter((line) => sign.test(line)).length;
  return {
    filePath: path,
    relativePath: relative(root, movedTo ?? path),
    type: movedTo ? "move" : text === undefined ? "delete" : before ? "update" : "add",
    patch: shortened(patch),
    additions: count(/^\+/),
    deletions: count(/^-/),
    ...(movedTo && { movePath: movedTo }),
  };
}

/** Leaves out much of a long change. The engine reads it again whenever somebody opens the conversation. */
function shortened(patch: string): string {
  if (patch.length <= MAX_SHOWN) return patch;
  const half = MAX_SHOWN / 2;
  // All removed lines may come first. Show what takes their place, too.
  const added = patch.indexOf("\n+", half);
  const left = patch.slice(added + half).split("\n").length;
  return `${patch.slice(0, half)}\n…${patch.slice(added, added + half)}\n… (${left} more lines)\n`;
}

function compare(path: string, before: string, after: string): string {
  const patch = (old: string, fresh: string) =>
    createTwoFilesPatch(path, path, old, fresh, "", "", { timeout: COMPARING_MS });
  // Two long texts with little in common are shown one after the other.
  return patch(before, after) ?? [patch(before, ""), patch("", after)].join("\n");
}

/** Folders without temporary files of earlier processes that were ended while they wrote. */
const clean = new Set<string>();

async function cleanFolders(changes: FileChange[]): Promise<void> {
  const folders = changes.map(({ path }) => dirname(path)).filter((folder) => !clean.has(folder));
  await removeLeftOverFiles(folders);
  for (const folder of folders) clean.add(folder);
}

/** Replaces no file before all new ones are on the disk, so that a full disk changes none. */
async function writeTogether(changes: FileChange[], contents: (Buffer | undefined)[]): Promise<void> {
  let release = () => {};
  let giveUp = (_reason: unknown) => {};
  const allReady = new Promise<void>((resolve, reject) => {
    release = resolve;
    giveUp = reject;
  });
  allReady.catch(() => {});
  let waiting = changes.length;
  const writes = changes.map(async ({ path, before, movedTo }, index) => {
    const ready = async () => {
      await requireUnchanged(path, before);
      if (movedTo) await requireUnchanged(movedTo, undefined);
      waiting -= 1;
      if (waiting === 0) release();
      await allReady;
    };
    const content = contents[index];
    try {
      if (!content) await ready();
      else if (before && !movedTo && !(await isReplaceable(path))) {
        await ready();
        await overwrite(path, before, content);
      } else {
        // A moved file is a new one, as the new place may be on another drive.
        await writeFileAtomic(movedTo ?? path, content, { like: path, beforeReplacing: ready });
      }
    } catch (error) {
      giveUp(error);
      throw error;
    }
    if (!content || movedTo) await rm(path);
  });
  await Promise.allSettled(writes);
  await Promise.all(writes);
}

async function requireUnchanged(path: string, before: Buffer | undefined): Promise<void> {
  if (!isSameContent(before, await readFileNow(path))) throw changedMeanwhile(path);
}
