// Writes to the cloud's entry and to what hangs on it take several steps each. They go one after another, those of other
// servers on the same files included, so that none of them overlaps a sign-out and brings a credential back.
import { join } from "node:path";
import type { ServerConfig } from "../../../platform/model/types.ts";
import { withFileLock } from "../../../platform/store/file-lock.ts";
import { runtimeStorageDir } from "../../../platform/store/runtime-db.ts";

export function changeCloudEntry<T>(config: ServerConfig, work: () => Promise<T>): Promise<T> {
  return config.readOnly ? work() : withFileLock(join(runtimeStorageDir(config), "cloud-entry"), work);
}
