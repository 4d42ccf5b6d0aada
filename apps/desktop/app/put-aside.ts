// Keeps a damaged file under another name, which never replaces a file that was put aside earlier.
import { rename } from "node:fs/promises";
import { freeBackupPath } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";

const MAX_BYTES = 64 * 1024 * 1024;

/** Puts a JSON file aside if its content is damaged. Returns its new path. Never throws. */
export async function putAsideIfDamaged(
  path: string,
  isSound: (content: unknown) => boolean = isRecord,
): Promise<string | undefined> {
  // Leave a file that can't be read where it is: its content may be whole.
  const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_BYTES }).catch(() => undefined);
  if (text === undefined || isSound(parseJsonOrNothing(text))) return undefined;
  return putAside(path).catch(() => undefined);
}

/** Moves the file and returns its new path, which contains the time in UTC. */
export async function putAside(path: string): Promise<string> {
  const time = new Date().toISOString().replace(/\D/g, "").slice(0, 14);
  const backup = await freeBackupPath(`${path}.tidewell-backup-${time}`);
  await rename(path, backup);
  return backup;
}
