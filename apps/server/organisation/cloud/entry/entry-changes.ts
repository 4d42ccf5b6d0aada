// Runs changes of the cloud's entry and of all data that depends on it. Each has several steps, so they run one after
// another, also across servers that share the files. Otherwise one could overlap a sign-out and restore a credential.
import { join } from "node:path";
import type { ServerConfig } from "../../../platform/model/types.ts";
import { withFileLock } from "../../../platform/store/file-lock.ts";
import { runtimeStorageDir } from "../../../platform/store/runtime-db.ts";

export function changeCloudEntry<T>(config: ServerConfig, work: () => Promise<T>): Promise<T> {
  return config.readOnly ? work() : withFileLock(join(runtimeStorageDir(config), "cloud-entry"), work);
}
