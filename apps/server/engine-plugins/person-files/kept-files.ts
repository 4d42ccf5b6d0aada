// Changes files that a new one can't replace. A new file has the person as its owner, and one name only: colleagues would
// lose a shared file, and its other names the changes.
import { constants } from "node:fs";
import { access, stat, truncate, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";

export async function isReplaceable(path: string): Promise<boolean> {
  const real = await canonicalPath(path);
  const { uid, gid, nlink } = await stat(real);
  if (nlink > 1) return false;
  const me = process.getuid?.() ?? uid;
  // The engine's runtime leaves the person's own group out of their groups.
  const groups = [process.getgid?.() ?? gid, ...(process.getgroups?.() ?? [])];
  if (me !== 0 && (me !== uid || !groups.includes(gid))) return false;
  return access(dirname(real), constants.W_OK).then(
    () => true,
    () => false,
  );
}

/**
 * Writes into the file itself. Its end comes first: if the disk is full, nothing of the old text is gone yet. The file is
 * never opened as one that may have to be made: Linux refuses that for a colleague's file in a shared folder.
 */
export async function overwrite(path: string, before: Buffer, content: Buffer): Promise<void> {
  const write = async (bytes: Buffer) => {
    await writeFile(path, bytes, { flag: "r+", flush: true });
    await truncate(path, bytes.length);
  };
  try {
    await write(Buffer.concat([before, content.subarray(before.length)]));
    await write(content);
  } catch (error) {
    await write(before);
    throw error;
  }
}
