// Writing files that others read while they change.
import { randomUUID } from "node:crypto";
import { mkdir, open, realpath, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { errorCode } from "./errors.ts";

export interface AtomicWriteOptions {
  /** Permission bits from the first byte on; without them an existing file keeps its own. */
  mode?: number;
  /** Permission bits for folders that have to be made. */
  dirMode?: number;
}

/**
 * Replaces a file in one step: readers see the old content or the new, and a crash leaves one of them.
 * A symbolic link stays a link; its target is replaced.
 */
export async function writeFileAtomic(
  path: string,
  content: string | Uint8Array,
  options: AtomicWriteOptions = {},
): Promise<void> {
  const target = await linkTarget(path);
  const mode = options.mode ?? (await modeOf(target)) ?? 0o666;
  await mkdir(dirname(target), { recursive: true, mode: options.dirMode });
  const temporary = join(dirname(target), `.${basename(target)}.${process.pid}.${randomUUID()}.tmp`);
  try {
    const file = await open(temporary, "wx", mode);
    try {
      await file.writeFile(content);
      // The mode given to open is cut by the process's umask.
      if (options.mode !== undefined || mode !== 0o666) await file.chmod(mode);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** The house's form of JSON files: two-space indent and a final line feed. */
export function jsonFileText(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

async function linkTarget(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if (errorCode(error) === "ENOENT") return path;
    throw error;
  }
}

async function modeOf(path: string): Promise<number | undefined> {
  try {
    return (await stat(path)).mode & 0o7777;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
}
