// Removes locks that ended engines have left behind. An engine that ends while it installs a package leaves a lock, for
// which every other engine waits a minute.
import { readdir, rm } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { opencodeStateDir } from "@tidewell/paths";

const MAX_OWNER_BYTES = 4096;

/** Removes the locks that name an ended process of this computer. `env` is the engine's environment. Never throws. */
export async function removeLeftLocks(env: NodeJS.ProcessEnv): Promise<void> {
  const folder = join(opencodeStateDir({ env, homeDir: env.HOME || undefined }), "locks");
  const names = await readdir(folder).catch(() => []);
  const locks = names.filter((name) => name.endsWith(".lock")).map((name) => join(folder, name));
  await Promise.allSettled(locks.map(removeIfLeft));
}

async function removeIfLeft(lock: string): Promise<void> {
  const text = await readBoundedRegularTextFile(join(lock, "meta.json"), { maxBytes: MAX_OWNER_BYTES });
  const owner = ensurePlainObject(parseJsonOrNothing(text));
  const isLeft = owner.hostname === hostname() && typeof owner.pid === "number" && !processAlive(owner.pid);
  if (isLeft) await rm(lock, { recursive: true, force: true });
}
