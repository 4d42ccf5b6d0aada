// Reads and writes files in a workspace that may be hostile: links in it must not lead a write or a read elsewhere.
// Nothing is moved, linked or deleted here, as each of these calls resolves its path anew, and could itself be
// redirected. Content only passes through a handle that was found to belong to the file with the expected name.
import { createHash } from "node:crypto";
import { constants } from "node:fs";
import { type FileHandle, lstat, mkdir, open, realpath } from "node:fs/promises";
import { basename, isAbsolute, join, relative, sep } from "node:path";
import { errorCode } from "@tidewell/base/errors.ts";

export const SYMLINK_REFUSED = "PDF attachment storage path resolves through a symlink; refusing to use it.";
export const WRITE_CHANGED = "PDF attachment storage path changed underneath the write; refusing to use it.";
export const WRITE_OCCUPIED =
  "PDF attachment storage path is occupied by something this module did not write; refusing to use it.";

/** "create" means that nothing may exist yet. "replace" overwrites a regular file in place. */
export type WriteMode = "create" | "replace";

export interface FileIdentity {
  dev: bigint;
  ino: bigint;
}

export interface VerifiedWrite {
  handle: FileHandle;
  created: boolean;
  identity: FileIdentity;
}

// Windows has neither flag, but the checks after opening work there too. Without O_NONBLOCK, opening a planted FIFO
// would never end.
const CAREFULLY = (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
const FILE_MODE = 0o600;
/** No attachment is larger. */
const MAX_READ_BYTES = 2 ** 30;

/** Makes a directory below `root`. Returns its real path, which lies exactly where it should. */
export async function confinedDirectory(root: string, directory: string): Promise<string> {
  await mkdirRefusingSymlinks(root, directory);
  const realRoot = await realpath(root);
  const realDirectory = await realpath(directory);
  const expected = join(realRoot, relative(root, directory));
  if (realDirectory !== expected || !isWithin(realRoot, realDirectory)) throw new Error(SYMLINK_REFUSED);
  return realDirectory;
}

export async function mkdirRefusingSymlinks(root: string, directory: string): Promise<void> {
  let path = root;
  for (const name of relative(root, directory).split(sep).filter(Boolean)) {
    path = join(path, name);
    if (await isPlainDirectory(path)) continue;
    try {
      await mkdir(path);
    } catch (error) {
      // Another program was first. Its directory has to pass the same check.
      if (errorCode(error) !== "EEXIST" || !(await isPlainDirectory(path))) throw error;
    }
  }
}

/** Returns false if nothing exists there. Throws for anything but a directory. */
async function isPlainDirectory(path: string): Promise<boolean> {
  try {
    if ((await lstat(path)).isDirectory()) return true;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return false;
    throw error;
  }
  throw new Error(SYMLINK_REFUSED);
}

/** Opens a regular file in a real directory. The caller must close it. */
export async function openVerifiedForRead(realParent: string, path: string): Promise<FileHandle> {
  const name = basename(path);
  const handle = await open(path, constants.O_RDONLY | CAREFULLY);
  return closedOnFailure(handle, async () => {
    const opened = await handle.stat({ bigint: true });
    if (!opened.isFile()) throw new Error(`${name} is not a regular file.`);
    if (opened.nlink > 1n) throw new Error(`${name} has more than one hard link; refusing to read it.`);
    const realPath = await realpath(path);
    const found = await lstat(realPath, { bigint: true });
    if (!isWithin(realParent, realPath) || !isSameFile(found, opened)) {
      throw new Error(`${name} changed underneath the read; refusing to use it.`);
    }
    return handle;
  });
}

/**
 * Returns the SHA-256 of the regular file at `path`, null if nothing exists there, or an empty text for anything else.
 * Reads at most one byte more than `size`, as a longer file is another one in any case.
 */
export async function existingSha(
  realDirectory: string,
  path: string,
  size = Number.POSITIVE_INFINITY,
): Promise<string | null> {
  let handle: FileHandle;
  try {
    handle = await openVerifiedForRead(realDirectory, path);
  } catch (error) {
    return errorCode(error) === "ENOENT" ? null : "";
  }
  try {
    const hash = createHash("sha256");
    for await (const chunk of handle.createReadStream({ autoClose: false, start: 0, end: size })) {
      hash.update(chunk);
    }
    return hash.digest("hex");
  } finally {
    await handle.close();
  }
}

export interface SourceFile {
  path: string;
  digest: string;
}

const sourceFiles = new WeakMap<Uint8Array, SourceFile>();

/**
 * Returns the file from which this content was read. Another process reads a large file faster from the disk than from
 * this process.
 */
export function sourceFileOf(content: Uint8Array): SourceFile | undefined {
  return sourceFiles.get(content);
}

/** Reads the file at `path`, wherever links lead. Returns undefined unless it has this digest. */
export async function readUnchanged(path: string, digest: string): Promise<Uint8Array | undefined> {
  const { O_RDONLY, O_NONBLOCK = 0 } = constants;
  const handle = await open(path, O_RDONLY | O_NONBLOCK).catch(() => undefined);
  try {
    const found = await handle?.stat();
    if (!handle || !found?.isFile() || found.size > MAX_READ_BYTES) return undefined;
    const bytes = await handle.readFile();
    if (createHash("sha256").update(bytes).digest("hex") !== digest) return undefined;
    sourceFiles.set(bytes, { path, digest });
    return bytes;
  } catch {
    return undefined;
  } finally {
    await handle?.close();
  }
}

/** Writes a whole file. After a failure, a new file stays behind, empty. */
export async function writeVerifiedFile(
  realDirectory: string,
  name: string,
  content: string | Uint8Array,
  mode: WriteMode,
): Promise<void> {
  const { handle, created } = await openVerifiedForWrite(realDirectory, name, mode);
  try {
    if (!created) await handle.truncate(0);
    await handle.writeFile(content);
  } catch (error) {
    if (created) await handle.truncate(0).catch(() => {});
    throw error;
  } finally {
    await handle.close();
  }
}

/** Opens the file with this name in a real directory. Nothing is written or truncated yet. */
export async function openVerifiedForWrite(
  realDirectory: string,
  name: string,
  mode: WriteMode,
): Promise<VerifiedWrite> {
  const target = join(realDirectory, name);
  const { handle, created } = await openTarget(target, mode);
  return closedOnFailure(handle, async () => {
    const opened = await handle.stat({ bigint: true });
    if (!isSingleFile(opened)) throw new Error(created ? WRITE_CHANGED : WRITE_OCCUPIED);
    const realPath = await realpath(target);
    const found = await lstat(realPath, { bigint: true });
    if (realPath !== target || !isSameFile(found, opened)) throw new Error(WRITE_CHANGED);
    return { handle, created, identity: { dev: opened.dev, ino: opened.ino } };
  });
}

async function openTarget(
  target: string,
  mode: WriteMode,
): Promise<{ handle: FileHandle; created: boolean }> {
  const { O_WRONLY, O_CREAT, O_EXCL } = constants;
  try {
    const handle = await open(target, O_WRONLY | O_CREAT | O_EXCL | CAREFULLY, FILE_MODE);
    return { handle, created: true };
  } catch (error) {
    if (mode === "create" || errorCode(error) !== "EEXIST") throw error;
  }
  if (!isSingleFile(await lstat(target, { bigint: true }))) throw new Error(WRITE_OCCUPIED);
  return { handle: await open(target, O_WRONLY | CAREFULLY), created: false };
}

async function closedOnFailure<T>(handle: FileHandle, verify: () => Promise<T>): Promise<T> {
  try {
    return await verify();
  } catch (error) {
    await handle.close();
    throw error;
  }
}

function isSingleFile(stats: { isFile(): boolean; nlink: bigint }): boolean {
  return stats.isFile() && stats.nlink === 1n;
}

function isSameFile(a: FileIdentity, b: FileIdentity): boolean {
  return a.dev === b.dev && a.ino === b.ino;
}

function isWithin(parent: string, candidate: string): boolean {
  const path = relative(parent, candidate);
  return path === "" || (!isAbsolute(path) && !path.startsWith(".."));
}
