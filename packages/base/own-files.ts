// Folders and files that the program keeps for itself.
import { readFileSync, statSync } from "node:fs";
import { access, constants, mkdir, open, readFile, stat } from "node:fs/promises";
import { dirname, sep } from "node:path";
import type { Writable } from "node:stream";
import { errorCode } from "./errors.ts";
import { parseJsonOrNothing } from "./values.ts";

/**
 * Makes a folder, and the missing ones around it. Node's own `recursive` never ends where a file system takes no new
 * folders, as below "/proc".
 */
export async function ensureDir(path: string, mode?: number): Promise<void> {
  const make = () =>
    mkdir(path, { mode }).then(() => (mode === undefined ? shareInTeam(path) : undefined), ifFolder(path));
  try {
    await make();
  } catch (error) {
    const parent = dirname(path);
    if (errorCode(error) !== "ENOENT" || parent === path) throw error;
    await ensureDir(parent, mode);
    await make();
  }
}

/**
 * Lets the group write in a project's new folder for the agent if it may do so in the folder around it, and may enter
 * the new one. Otherwise, only whoever makes a team's first skill could make more. If the folder around it keeps people
 * from removing each other's files (its sticky bit), so does the new one.
 */
async function shareInTeam(path: string): Promise<void> {
  if (!path.split(sep).includes(".opencode")) return;
  // Hold the folder: another member of the group could put a link in its place.
  const folder = await open(path, constants.O_DIRECTORY | constants.O_NOFOLLOW).catch(() => undefined);
  try {
    const [made, around] = [await folder?.stat(), await stat(dirname(path))];
    if (made?.gid === around.gid && made.mode & 0o010)
      await folder?.chmod((made.mode & 0o7777) | (around.mode & 0o1020));
  } catch {
    // Some drives have no groups.
  } finally {
    await folder?.close();
  }
}

/**
 * Makes a folder that only this user can enter, also where everybody may write. One that is there is closed to others.
 * Returns false if that is another user's, or no folder but a link or a file.
 */
export async function makeClosedFolder(path: string): Promise<boolean> {
  await mkdir(path, { mode: 0o700 }).catch(() => {});
  // Hold the folder: its name could lead elsewhere a moment later.
  const folder = await open(path, constants.O_DIRECTORY | constants.O_NOFOLLOW).catch(() => undefined);
  try {
    const found = await folder?.stat();
    if (!found || found.uid !== process.getuid?.()) return false;
    if (found.mode & 0o077) await folder?.chmod(0o700);
    return true;
  } catch {
    return false;
  } finally {
    await folder?.close();
  }
}

function ifFolder(path: string): (failure: unknown) => Promise<void> {
  return async (failure) => {
    const found = await stat(path).catch(() => undefined);
    if (!found?.isDirectory()) throw failure;
  };
}

export async function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

/**
 * Makes a file and returns its stream. The file exists before the stream: a stream that makes its file itself might do
 * so after it has failed, when everything was cleaned up.
 */
export async function writeNewFile(path: string): Promise<Writable> {
  const file = await open(path, "wx");
  return file.createWriteStream({ flush: true });
}

/** Reads a JSON file, or returns undefined if there is none. The error for an invalid file names it. */
export async function readJsonFile(path: string): Promise<unknown> {
  let text: string;
  try {
    text = await readFile(path, "utf8");
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
  const value = parseJsonOrNothing(text);
  if (value === undefined) throw new Error(`${path} is not valid JSON`);
  return value;
}

/**
 * Reads a small file without giving way to other work. One that is missing or can't be read counts as empty, and so does
 * a pipe or a device, which may have no end.
 */
export function readTextAtOnce(path: string): string {
  try {
    return statSync(path).isFile() ? readFileSync(path, "utf8") : "";
  } catch {
    return "";
  }
}
