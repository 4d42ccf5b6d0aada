// Writes into files where they lie on the disk. A new file in place of the old one would be missed by whatever holds
// that one: a container that has it mounted, its other names, colleagues with whom it is shared. Until all is written,
// the old texts lie in the app's own folder, as a way back after a crash.
import { constants } from "node:fs";
import { type FileHandle, open, readdir, readFile, rename, rm, stat, utimes } from "node:fs/promises";
import { dirname, join, parse } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { realTarget } from "@tidewell/base/contain.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { portableFileName } from "@tidewell/base/file-name.ts";
import { changedMeanwhile, isSameContent, writeFileAtomic } from "@tidewell/base/files.ts";
import { removeLeftOverFiles } from "@tidewell/base/left-over-files.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { ranSince } from "@tidewell/base/process-alive.ts";
import { ifMissing, notRegularFile, readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import { unfinishedChangesDir } from "@tidewell/paths";

export interface FileWrite {
  /** The file's real path. A link that has appeared there since is never followed. */
  path: string;
  /** The file as it was found. Undefined if there was none. */
  before: Buffer | undefined;
  content: Buffer;
  /** The mode of a new file. */
  mode?: number;
}

/** Matches a name with the id of the writing process, and the time. */
const KEPT = /^(\d+)-(\d+)-/;
/** A file that was saved later than this after the time of a change was saved by somebody else. */
const LONGEST_CHANGE_MS = 10_000;

/** Writes all files, or none if one fails or was changed meanwhile. */
export async function changeInPlace(writes: readonly FileWrite[]): Promise<void> {
  // New files come first: they are the ones that may fail, and easy to take back.
  const ordered = [...writes].sort((one, other) => Number(!!one.before) - Number(!!other.before));
  const kept = await keep(ordered);
  const begun: FileWrite[] = [];
  try {
    for (const write of ordered) await (write.before ? overwrite(write, begun) : create(write, begun));
  } catch (error) {
    // A full disk may have no room for an old text, or the drive is gone. The next start tries again, but only with what
    // is left: the other files may by then have been changed anew.
    const left = await takeAllBack(begun);
    if (left.length === 0 || (await keep(left).catch(() => undefined))) await forget(kept);
    throw error;
  }
  await forget(kept);
}

/** Mends files in which a process was writing when it was ended. */
export async function undoInterruptedChanges(): Promise<void> {
  const folder = unfinishedChangesDir();
  await removeLeftOverFiles([folder]);
  for (const name of await readdir(folder).catch(() => [])) {
    // What can't be mended now, as its drive is away, waits for the next start.
    await undo(folder, name).catch(() => {});
  }
}

async function undo(folder: string, name: string): Promise<void> {
  const [, pid = 0, time = 0] = KEPT.exec(name)?.map(Number) ?? [];
  const kept = join(folder, name);
  if (!pid || ranSince(pid, (await stat(kept)).mtimeMs)) return;
  // Rename what was kept. Of several servers that start at once only one succeeds, and then counts as the writing
  // process.
  const own = join(folder, nameOfKept(time));
  await utimes(kept, new Date(), new Date());
  await rename(kept, own);
  const found: [FileWrite, Buffer | undefined][] = [];
  for (const write of readKept(await readFile(own))) {
    const now = textNow(write);
    await now.then((text) => found.push([write, text])).catch(() => {});
  }
  // If no file can be read, keep the old texts, as the drive may come back.
  if (found.length === 0) return;
  const isCut = found.some(([{ content }, now]) => !isSameContent(content, now));
  for (const [write, now] of isCut ? found : []) await mend(write, now, time);
  await forget(own);
}

async function textNow({ path, before, content }: FileWrite): Promise<Buffer | undefined> {
  const folder = dirname(path);
  if ((await askFolder(folder)).realPath !== folder) throw changedMeanwhile(folder);
  const maxBytes = Math.max(before?.length ?? 0, content.length);
  return readBoundedRegularFile(path, { maxBytes }).catch(() => undefined);
}

/**
 * Puts the old text back if the file surely holds the change, or a part of it. If somebody has saved, moved or deleted
 * it since, the old text comes to lie beside it.
 */
async function mend(write: FileWrite, now: Buffer | undefined, time: number): Promise<void> {
  const { path, before } = write;
  if (isSameContent(before, now)) return;
  const isOwn = now && Math.abs((await stat(path)).mtimeMs - time) < LONGEST_CHANGE_MS;
  if (isOwn && (await takeBack(write).catch(() => false))) return;
  if (before) await writeFileAtomic(placeBeside(path, time), before, { mode: 0o600 });
}

function placeBeside(path: string, time: number): string {
  const { dir, name, ext } = parse(path);
  // Swedish dates are those of ISO 8601, in local time.
  const date = new Date(time).toLocaleString("sv").replaceAll(":", "");
  return join(dir, portableFileName(`${name} (before ${date})${ext}`));
}

const nameOfKept = (time: number) => `${process.pid}-${time}-${crypto.randomUUID()}`;

/** Saves all that is needed to take the writes back: a line with their paths and sizes, and then the texts. */
async function keep(writes: readonly FileWrite[]): Promise<string> {
  const sizes = writes.map(({ path, before, content }) => [path, before?.length ?? null, content.length]);
  const texts = writes.flatMap(({ before, content }) => (before ? [before, content] : [content]));
  const kept = join(unfinishedChangesDir(), nameOfKept(Date.now()));
  const all = Buffer.concat([Buffer.from(`${JSON.stringify(sizes)}\n`), ...texts]);
  await writeFileAtomic(kept, all, { mode: 0o600, dirMode: 0o700 });
  await syncNames();
  return kept;
}

async function forget(kept: string): Promise<void> {
  await rm(kept, { force: true });
  await syncNames();
}

/**
 * Writes the folder's list of names to the disk. Otherwise, a power cut could lose the old texts, or bring back those
 * of a change that was completed.
 */
async function syncNames(): Promise<void> {
  const folder = await open(unfinishedChangesDir());
  // Some drives can't do this.
  await folder.sync().catch(() => {});
  await folder.close();
}

function readKept(bytes: Buffer): FileWrite[] {
  let place = bytes.indexOf("\n") + 1;
  const take = (size: number) => {
    place += size;
    return bytes.subarray(place - size, place);
  };
  const sizes: [string, number | null, number][] = JSON.parse(bytes.subarray(0, place).toString());
  return sizes.map(([path, before, content]) => ({
    path,
    before: before === null ? undefined : take(before),
    content: take(content),
  }));
}

async function create(write: FileWrite, begun: FileWrite[]): Promise<void> {
  const { path, content, mode } = write;
  const folder = dirname(path);
  await ensureDir(folder);
  if ((await realTarget(folder)) !== folder) throw changedMeanwhile(path);
  const file = await open(path, "wx").catch((error) => {
    throw errorCode(error) === "EEXIST" ? changedMeanwhile(path) : error;
  });
  begun.push(write);
  try {
    if (mode !== undefined) await file.chmod(mode & 0o7777).catch(() => {});
    await writeWhole(file, content);
  } finally {
    await file.close();
  }
}

async function overwrite(write: FileWrite, begun: FileWrite[]): Promise<void> {
  const { path, before, content } = write;
  const file = await openThere(path);
  try {
    if (!isSameContent(before, await file.readFile())) throw changedMeanwhile(path);
    begun.push(write);
    await writeWhole(file, content);
  } finally {
    await file.close();
  }
}

/**
 * Takes back all writes, and returns those for which this fails. Begins with the last one: on a full disk, each step
 * back finds the room that the step itself had taken.
 */
async function takeAllBack(writes: readonly FileWrite[]): Promise<FileWrite[]> {
  const left: FileWrite[] = [];
  for (const write of [...writes].reverse()) {
    if (!(await takeBack(write).catch(() => false))) left.push(write);
  }
  return left;
}

/** Returns false for a file that holds anything else than a part of the change. That is left alone. */
async function takeBack({ path, before, content }: FileWrite): Promise<boolean> {
  const file = await openThere(path);
  try {
    const now = await file.readFile();
    if (isSameContent(before, now)) return true;
    if (!isBetween(now, before ?? Buffer.alloc(0), content)) return false;
    if (before) await writeWhole(file, before);
    else await rm(path);
    return true;
  } finally {
    await file.close();
  }
}

/** Whether a file's bytes come from one of the two texts. A power cut leaves zeros where nothing was written yet. */
function isBetween(now: Buffer, before: Buffer, content: Buffer): boolean {
  return (
    now.length <= Math.max(before.length, content.length) &&
    now.every((byte, at) => byte === before[at] || byte === content[at] || byte === 0)
  );
}

/**
 * Opens an existing file, and nothing else. Without the flag to make a missing one: Linux refuses that for a
 * colleague's file in a shared folder.
 */
async function openThere(path: string): Promise<FileHandle> {
  const { O_RDWR, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;
  const file = await open(path, O_RDWR | O_NOFOLLOW | O_NONBLOCK).catch(ifMissing);
  if (!file) throw changedMeanwhile(path);
  try {
    const [opened, present] = [await file.stat(), await stat(path)];
    if (!opened.isFile()) throw notRegularFile(path);
    // A link may have taken the place of a folder on the way.
    if (opened.ino !== present.ino || (await realTarget(path)) !== path) throw changedMeanwhile(path);
    return file;
  } catch (error) {
    await file.close();
    throw error;
  }
}

async function writeWhole(file: FileHandle, content: Buffer): Promise<void> {
  for (let at = 0; at < content.length; ) {
    at += (await file.write(content, at, content.length - at, at)).bytesWritten;
  }
  await file.truncate(content.length);
  await file.sync();
}
