// Removes locks that ended engines have left behind. An engine that ends while it installs a package leaves a lock, for
// which every other engine waits a minute.
import { readdir, rm, stat } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import { sleep } from "@tidewell/base/deadline.ts";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { opencodeStateDir } from "@tidewell/paths";

const MAX_OWNER_BYTES = 4096;

/** An engine makes the lock first and names itself there at once. One that hasn't after this time has ended. */
const NAMING_MS = 1000;

/**
 * Removes the locks that name an ended process of this computer, or nobody. `env` is the engine's environment. Never
 * throws.
 */
export async function removeLeftLocks(env: NodeJS.ProcessEnv): Promise<void> {
  const folder = join(opencodeStateDir({ env, homeDir: env.HOME || undefined }), "locks");
  const names = await readdir(folder).catch(() => []);
  const locks = names.filter((name) => name.endsWith(".lock")).map((name) => join(folder, name));
  await Promise.allSettled(locks.map(removeIfLeft));
}

async function removeIfLeft(lock: string): Promise<void> {
  const { mtimeMs } = await stat(lock);
  if (!(await ownerOf(lock))) await sleep(NAMING_MS);
  const text = await ownerOf(lock);
  const isLeft = text ? hasEnded(text) : (await stat(lock)).mtimeMs === mtimeMs;
  if (isLeft) await rm(lock, { recursive: true, force: true });
}

async function ownerOf(lock: string): Promise<string | undefined> {
  return readBoundedRegularTextFile(join(lock, "meta.json"), { maxBytes: MAX_OWNER_BYTES }).catch(ifMissing);
}

function hasEnded(text: string): boolean {
  const owner = ensurePlainObject(parseJsonOrNothing(text));
  return owner.hostname === hostname() && typeof owner.pid === "number" && !processAlive(owner.pid);
}
