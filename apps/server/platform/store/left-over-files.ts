// Removes the temporary files of writes that a crash has cut short. They may hold credentials that were deleted since.
import { readdir, rm, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ranSince } from "@tidewell/base/process-alive.ts";
import type { ServerConfig } from "../model/types.ts";
import { resolveDefaultEnvStorePath } from "./env-store.ts";
import { runtimeStorageDir } from "./runtime-db.ts";

/** Matches names that `writeFileAtomic` gives, with the id of the writing process. */
const TEMPORARY_FILE = /^\..+\.(\d+)\.[0-9a-f-]{36}\.tmp$/;

/** Returns the folders in which the server keeps its state. */
export function stateFolders(config: ServerConfig): string[] {
  const files = [config.configPath, resolveDefaultEnvStorePath()].filter((path) => path !== undefined);
  return [runtimeStorageDir(config), ...files.map((path) => dirname(path))];
}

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
