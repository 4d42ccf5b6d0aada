// Keeps an unreadable file under another name, which never replaces a file that was put aside earlier.
import { rename } from "node:fs/promises";
import { freeBackupPath } from "@tidewell/base/files.ts";

/** Moves the file and returns its new path, which contains the time in UTC. */
export async function putAside(path: string): Promise<string> {
  const time = new Date().toISOString().replace(/\D/g, "").slice(0, 14);
  const backup = await freeBackupPath(`${path}.tidewell-backup-${time}`);
  await rename(path, backup);
  return backup;
}
