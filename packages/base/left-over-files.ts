// Removes the temporary files of writes that a crash has cut short.
import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { ranSince } from "./process-alive.ts";

/** Matches names that `writeFileAtomic` gives, with the id of the writing process. */
const TEMPORARY_FILE = /^\..+\.(\d+)\.[0-9a-f-]{36}\.tmp$/;

/** Removes the files. One that can't be removed stays. */
export async function removeLeftOverFiles(folders: string[]): Promise<void> {
  for (const folder of new Set(folders)) {
    for (const name of await readdir(folder).catch(() => [])) {
      const [, pid] = TEMPORARY_FILE.exec(name) ?? [];
      const path = join(folder, name);
      if (pid && (await isLeftOver(path, Number(pid)))) await rm(path, { force: true }).catch(() => {});
    }
  }
}

async function isLeftOver(path: string, pid: number): Promise<boolean> {
  const info = await stat(path).catch(() => undefined);
  return info !== undefined && !ranSince(pid, info.mtimeMs);
}
