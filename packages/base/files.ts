// Writes files that others may read, and perhaps write, at the same time.
import { randomBytes, randomUUID } from "node:crypto";
import { mkdirSync, renameSync, rmSync, type Stats, writeFileSync } from "node:fs";
import { type FileHandle, open, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { canonicalPath, realTarget } from "./contain.ts";
import { ApiError } from "./errors.ts";
import { KeyedChain } from "./keyed-chain.ts";
import { ensureDir, exists } from "./own-files.ts";
import { fileTooLarge, ifMissing, notRegularFile, readBoundedRegularFile } from "./read-file.ts";

export interface AtomicWriteOptions {
  /** Permission bits, set from the first byte on. If absent, an existing file keeps its own. */
  mode?: number;
  /** Permission bits for new folders. */
  dirMode?: number;
  /** True to replace a symbolic link itself, and not its target. */
  replaceLink?: boolean;
  /** A path from `makeRoom`, whose space on the disk the content takes. */
  room?: string;
  /** Called when the new content is ready to replace the file. If this throws, the file stays unchanged. */
  beforeReplacing?: () => Promise<unknown>;
}

/**
 * Replaces a file in one step: readers see either the old content or the new one, and so does everybody after a crash.
 * A symbolic link stays, and its target is replaced, unless `replaceLink` is set.
 */
export async function writeFileAtomic(
  path: string,
  content: string | Uint8Array,
  options: AtomicWriteOptions = {},
): Promise<void> {
  const target = options.replaceLink ? path : await realTarget(path);
  const replaced = await infoOf(target);
  const mode = options.mode ?? (replaced && replaced.mode & 0o7777);
  await ensureDir(dirname(target), options.dirMode);
  const temporary = options.room ?? temporaryPath(target);
  try {
    const file = await open(temporary, options.room ? "r+" : "wx", mode ?? 0o666);
    try {
      await file.writeFile(content);
      if (options.room) await file.truncate(Buffer.byteLength(content));
      // The process's umask has cut the mode given to `open`.
      if (options.mode !== undefined) await file.chmod(options.mode);
      else if (replaced) await makeLike(replaced, file);
      await file.sync();
    } finally {
      await file.close();
    }
    await options.beforeReplacing?.();
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * Gives a new file the mode and the group of the one that it replaces, and its owner if this process may. Some drives
 * have none of these.
 */
async function makeLike({ uid, gid, mode }: Stats, file: FileHandle): Promise<void> {
  const takeGroup = async () => file.chown((await file.stat()).uid, gid);
  await file
    .chown(uid, gid)
    .catch(takeGroup)
    .catch(() => {});
  await file.chmod(mode & 0o7777).catch(() => {});
}

/**
 * Reserves space beside a file, for content that must not be lost if the disk is full by then. Returns the path, which
 * must be removed if it isn't used.
 */
export async function makeRoom(path: string, bytes: number): Promise<string> {
  const room = temporaryPath(await realTarget(path));
  try {
    // Random bytes, as zeros would take no space on a disk that compresses.
    await writeFile(room, randomBytes(bytes), { flag: "wx", mode: 0o600, flush: true });
    return room;
  } catch (error) {
    await rm(room, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * Works like `writeFileAtomic`, but synchronously, for a small private file. A later process finds the file even if
 * this one is killed at the next moment.
 */
export function writeFileAtOnce(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const temporary = temporaryPath(path);
  try {
    writeFileSync(temporary, content, { flag: "wx", mode: 0o600 });
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

const changes = new KeyedChain();

/** Runs the changes of one file one after another, also if they name it differently. */
export async function changeFile<T>(path: string, change: () => Promise<T>): Promise<T> {
  return changes.run(await canonicalPath(path), change);
}

export interface TextEditOptions {
  maxBytes: number;
  /** Permission bits, as in `AtomicWriteOptions`. */
  mode?: number;
}

/** Other programs save rarely. More than this many conflicts in a row are no coincidence. */
const EDIT_ATTEMPTS = 3;

/**
 * Replaces a file's text by the result of `edit`, which gets undefined for a missing file. Returns true if the text has
 * changed. If another program saves meanwhile, its text isn't lost: the edit starts again with it.
 */
export function editTextFile(
  path: string,
  edit: (text: string | undefined) => string | undefined,
  { maxBytes, mode }: TextEditOptions,
): Promise<boolean> {
  const read = () => readBoundedRegularFile(path, { maxBytes }).catch(ifMissing);
  return changeFile(path, async () => {
    for (let attempt = 1; attempt <= EDIT_ATTEMPTS; attempt++) {
      const before = await read();
      const text = before && decodeExactly(path, before);
      const after = edit(text);
      if (after === undefined || after === text) return false;
      // Refuse a text that is too long to be read again.
      if (Buffer.byteLength(after) > maxBytes) throw fileTooLarge(path, maxBytes);
      const unchanged = async () => {
        if (!isSameContent(before, await read())) throw changedMeanwhile(path);
      };
      try {
        await writeFileAtomic(path, after, { mode, beforeReplacing: unchanged });
        return true;
      } catch (error) {
        if (!(error instanceof ApiError && error.code === FILE_CHANGED)) throw error;
      }
    }
    throw changedMeanwhile(path);
  });
}

const FILE_CHANGED = "file_changed";

export function changedMeanwhile(path: string): ApiError {
  return new ApiError(409, FILE_CHANGED, `${path} was changed meanwhile`);
}

/** Returns JSON in the form of our files: two spaces of indentation, and a line feed at the end. */
export function jsonFileText(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

/**
 * Makes a path with the process's id, by which a later process recognises files that a crash has left. The name is cut,
 * as file systems allow 255 bytes.
 */
function temporaryPath(target: string): string {
  return join(dirname(target), `.${basename(target).slice(0, 60)}.${process.pid}.${randomUUID()}.tmp`);
}

async function infoOf(path: string): Promise<Stats | undefined> {
  const info = await stat(path).catch(ifMissing);
  if (!info) return undefined;
  // Refuse a device or a pipe: renaming a file onto it would take it away from everybody.
  if (!info.isFile()) throw notRegularFile(path);
  return info;
}

/** Throws for another encoding, whose bytes would be lost when the text is written back. */
function decodeExactly(path: string, bytes: Buffer): string {
  const text = bytes.toString("utf8");
  if (Buffer.from(text).equals(bytes)) return text;
  throw new ApiError(422, "not_utf8_text", `${path} is not UTF-8 text`);
}

export function isSameContent(before: Buffer | undefined, now: Buffer | undefined): boolean {
  return before === undefined || now === undefined ? before === now : before.equals(now);
}

/** Returns the wanted path, or a free one beside it. Two backups within a second must not replace each other. */
export async function freeBackupPath(wanted: string): Promise<string> {
  for (let copy = 1; ; copy++) {
    const path = copy === 1 ? wanted : `${wanted}-${copy}`;
    if (!(await exists(path))) return path;
  }
}
