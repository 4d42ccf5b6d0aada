// Changes a person's files for the agent, as the person's own programs would: in the file's encoding and with its line
// ends, whole or not at all, and never over what somebody else has saved meanwhile.
import { constants } from "node:fs";
import { access, rm, stat } from "node:fs/promises";
import { dirname, relative } from "node:path";
import { canonicalPath, liesWithin } from "@tidewell/base/contain.ts";
import { decodeText, type EncodedText, encodeText } from "@tidewell/base/encoded-text.ts";
import { changedMeanwhile, isSameContent } from "@tidewell/base/files.ts";
import { declaredEncoding } from "@tidewell/base/found-encoding.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ifMissing, readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { createTwoFilesPatch } from "diff";
import { WITHOUT_GENERATOR } from "../../engine/configuration/environment-guide.ts";
import { changeInPlace, type FileWrite } from "../../workspace/files/change-in-place.ts";
import { isMereText } from "../../workspace/files/file-types.ts";
import type { ToolCall } from "../plugin-host.ts";
import { COMPARING_MS, restoreLineEnds, unifyLineEnds } from "./lines.ts";

const MAX_BYTES = 50 * 1024 * 1024;
/** Most characters of a file's change that the person sees. */
const MAX_SHOWN = 200_000;

export interface FileChange {
  /** The file's real path. */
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

/** The encodings of changed files, by path. A change may leave too few letters to recognise the encoding by. */
const encodings = new Map<string, string>();

/** Returns undefined if the file is no text. */
export function decodeFile(path: string, bytes: Buffer): EncodedText | undefined {
  return decodeText(bytes, { known: encodings.get(path) });
}

function decoded(path: string, bytes: Buffer): EncodedText {
  const found = decodeFile(path, bytes);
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
  // Find out before the question what can't be done, so that it doesn't cost the person a decision.
  const contents = changes.map(contentOf);
  await requireWritable(changes);
  const shown = changes.map((change) => describeChange(change, call.root));
  const paths = changes.flatMap(({ path, movedTo }) => (movedTo ? [path, movedTo] : [path]));
  await askForFolders(call, folder, new Map(paths.map((path) => [dirname(path), path])));
  const diff = shown.map(({ patch }) => patch).join("\n");
  await call.ask({
    permission: "edit",
    patterns: paths.map((path) => relative(call.root, path)),
    always: ["*"],
    metadata: { filepath: paths.join(", "), diff, ...(isPatch && { files: shown }) },
  });
  await writing.run(folder, async () => {
    call.signal.throwIfAborted();
    await writeTogether(changes, contents);
  });
  return shown;
}

async function requireWritable(changes: readonly FileChange[]): Promise<void> {
  for (const { path, before, text, movedTo } of changes) {
    if (!before) continue;
    // Refuse a file that the person has protected. The system would let another file take its place all the same.
    await access(path, constants.W_OK);
    // Check the folder of a file that will be removed. That happens last, when the other files are written.
    if (text === undefined || movedTo) await access(dirname(path), constants.W_OK);
  }
}

/**
 * Asks for permission for folders outside the workspace. `places` maps the real path of each folder to the path that is
 * needed there.
 */
export async function askForFolders(
  call: ToolCall,
  folder: string,
  places: ReadonlyMap<string, string>,
): Promise<void> {
  const homes = await Promise.all((call.root === "/" ? [folder] : [folder, call.root]).map(canonicalPath));
  for (const [parentDir, filepath] of places) {
    if (homes.some((home) => liesWithin(home, parentDir))) continue;
    const patterns = [`${parentDir}/*`];
    const metadata = { filepath, parentDir };
    await call.ask({ permission: "external_directory", patterns, always: patterns, metadata });
  }
}

function contentOf({ path, before, text, movedTo }: FileChange): Buffer | undefined {
  if (text === undefined) return undefined;
  // Check new files only: a plain text that has the name of a document already may be changed.
  if (!before?.length || movedTo) refuseMereText(movedTo ?? path, text);
  // Write a new file in the encoding that its text declares, as other programs will read it in that one.
  if (!before?.length)
    return encodeText({ text, encoding: declaredEncoding(text) ?? "UTF-8", hasMark: false });
  const original = decoded(path, before);
  encodings.set(movedTo ?? path, original.encoding);
  return encodeText({ ...original, text: restoreLineEnds(original.text, text) });
}

/** Throws if most programs would refuse a file of this name with this text in it. */
export function refuseMereText(path: string, text: string): void {
  if (!isMereText(path, text)) return;
  throw new Error(
    `Nothing was written: ${path} would be mere text, which most programs refuse under this name. ${WITHOUT_GENERATOR} If a mere text is what you want there, as for a test, write it with a command.`,
  );
}

function describeChange({ path, before, text, movedTo }: FileChange, root: string): JsonRecord {
  const old = before && decodeFile(path, before);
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

async function writeTogether(changes: FileChange[], contents: (Buffer | undefined)[]): Promise<void> {
  const leaving = changes.filter(({ text, movedTo }) => text === undefined || movedTo);
  for (const { path, before } of leaving) await requireUnchanged(path, before);
  const writes: FileWrite[] = [];
  for (const [index, { path, before, movedTo }] of changes.entries()) {
    const content = contents[index];
    if (!content) continue;
    // A moved file is a new one, as the new place may be on another drive.
    if (movedTo) writes.push({ path: movedTo, before: undefined, content, mode: (await stat(path)).mode });
    else writes.push({ path, before, content });
  }
  await changeInPlace(writes);
  for (const { path } of leaving) await rm(path);
}

async function requireUnchanged(path: string, before: Buffer | undefined): Promise<void> {
  if (!isSameContent(before, await readFileNow(path))) throw changedMeanwhile(path);
}
