// Knows where a crash may have left temporary files of the server's own state. They may hold credentials that were
// deleted since.
import { dirname } from "node:path";
import type { ServerConfig } from "../model/types.ts";
import { resolveDefaultEnvStorePath } from "./env-store.ts";
import { runtimeStorageDir } from "./runtime-db.ts";

/** Returns the folders in which the server keeps its state. */
export function stateFolders(config: ServerConfig): string[] {
  const files = [config.configPath, resolveDefaultEnvStorePath()].filter((path) => path !== undefined);
  return [runtimeStorageDir(config), ...files.map((path) => dirname(path))];
}
