// Writing files that others read, and perhaps write, at the same time.
import { randomBytes, randomUUID } from "node:crypto";
import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { open, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { canonicalPath, realTarget } from "./contain.ts";
import { ApiError } from "./errors.ts";
import { KeyedChain } from "./keyed-chain.ts";
import { ensureDir, exists } from "./own-files.ts";
import { fileTooLarge, ifMissing, notRegularFile, readBoundedRegularFile } from "./read-file.ts";

export interface AtomicWriteOptions {
  /** Permission bits from the first byte on; without them an existing file keeps its own. */
  mode?: number;
  /** Permission bits for folders that have to be made. */
  dirMode?: number;
  /** A symbolic link at the path is replaced itself. */
  replaceLink?: boolean;
  /** From `makeRoom`: the content takes that place on the disk. */
  room?: string;
  /** Called last, when the new content is ready to take the file's place; its failure leaves the file as it is. */
  beforeReplacing?: () => Promise<unknown>;
}

/**
 * Replaces a file in one step: readers see the old content or the new, and a crash leaves one of them.
 * A symbolic link stays a link, unless told otherwise; its target is replaced.
 */
export async function writeFileAtomic(
  path: string,
  content: string | Uint8Array,
  options: AtomicWriteOptions = {},
): Promise<void> {
  const target = options.replaceLink ? path : await realTarget(path);
  const ownMode = await modeOf(target);
  const mode = options.mode ?? ownMode ?? 0o666;
  await ensureDir(dirname(target), options.dirMode);
  const temporary = options.room ?? temporaryPath(target);
  try {
    const file = await open(temporary, options.room ? "r+" : "wx", mode);
    try {
      await file.writeFile(content);
      if (options.room) await file.truncate(Buffer.byteLength(content));
      // The mode given to open is cut by the process's umask.
      if (options.mode !== undefined || mode !== 0o666) await file.chmod(mode);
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
 * Takes place on the disk beside a file before it is needed, for content that must not be lost when the disk is full
 * by then. Remove it if it is not used.
 */
export async function makeRoom(path: string, bytes: number): Promise<string> {
  const room = temporaryPath(await realTarget(path));
  try {
    // Zeros would take no place on a disk that compresses.
    await writeFile(room, randomBytes(bytes), { flag: "wx", mode: 0o600, flush: true });
    return room;
  } catch (error) {
    await rm(room, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * `writeFileAtomic` for a small private file, without a single wait: for what a later process must find even when this one
 * is killed at the next moment.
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

/** Runs changes of one file one after another, under whatever name each of them knows it. */
export async function changeFile<T>(path: string, change: () => Promise<T>): Promise<T> {
  return changes.run(await canonicalPath(path), change);
}

export interface TextEditOptions {
  maxBytes: number;
  /** A folder in which the file must really lie. */
  within?: string;
  /** As in `AtomicWriteOptions`. */
  mode?: number;
}

/** Other programs save rarely: more failures in a row than this are no coincidence. */
const EDIT_ATTEMPTS = 3;

/**
 * Replaces a text by what `edit` makes of it (of nothing, when there is no file); true when it had to change.
 * What another program saves meanwhile is never lost: the edit then begins again with the new text.
 */
export function editTextFile(
  path: string,
  edit: (text: string | undefined) => string | undefined,
  { maxBytes, within, mode }: TextEditOptions,
): Promise<boolean> {
  const read = () => readBoundedRegularFile(path, { maxBytes, within }).catch(ifMissing);
  return changeFile(path, async () => {
    for (let attempt = 1; attempt <= EDIT_ATTEMPTS; attempt++) {
      const before = await read();
      const text = before && decodeExactly(path, before);
      const after = edit(text);
      if (after === undefined || after === text) return false;
      // It could not be read again.
      if (Buffer.byteLength(after) > maxBytes) throw fileTooLarge(path, maxBytes);
      const unchanged = async () => {
        if (!isSame(before, await read())) throw changedMeanwhile(path);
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

/** The house's form of JSON files: two-space indent and a final line feed. */
export function jsonFileText(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

/** Names the process, so that a later one can tell what a crash has left. File systems take 255 bytes. */
function temporaryPath(target: string): string {
  return join(dirname(target), `.${basename(target).slice(0, 60)}.${process.pid}.${randomUUID()}.tmp`);
}

async function modeOf(path: string): Promise<number | undefined> {
  const info = await stat(path).catch(ifMissing);
  if (!info) return undefined;
  // Renaming onto a device or pipe would take it away from everybody else.
  if (!info.isFile()) throw notRegularFile(path);
  return info.mode & 0o7777;
}

/** Bytes of another encoding would be lost by writing the text back. */
function decodeExactly(path: string, bytes: Buffer): string {
  const text = bytes.toString("utf8");
  if (Buffer.from(text).equals(bytes)) return text;
  throw new ApiError(422, "not_utf8_text", `${path} is not UTF-8 text`);
}

function isSame(before: Buffer | undefined, now: Buffer | undefined): boolean {
  return before === undefined || now === undefined ? before === now : before.equals(now);
}

/** The wanted path, or one beside it that nothing has yet: two backups within a second must not replace each other. */
export async function freeBackupPath(wanted: string): Promise<string> {
  for (let copy = 1; ; copy++) {
    const path = copy === 1 ? wanted : `${wanted}-${copy}`;
    if (!(await exists(path))) return path;
  }
}
