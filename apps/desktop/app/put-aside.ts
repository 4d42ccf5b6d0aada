// What cannot be read is kept under another name, and never takes the place of an earlier one.
import { rename } from "node:fs/promises";
import { freeBackupPath } from "@tidewell/base/files.ts";

/** Answers where it now lies. The name tells the time, in UTC. */
export async function putAside(path: string): Promise<string> {
  const time = new Date().toISOString().replace(/\D/g, "").slice(0, 14);
  const backup = await freeBackupPath(`${path}.tidewell-backup-${time}`);
  await rename(path, backup);
  return backup;
}
