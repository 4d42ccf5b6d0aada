// Tells apart the engine's files that the person or their agent makes, and those that come from outside. A fingerprint
// says whether a file still is what somebody has made or agreed to.
import { hash } from "node:crypto";
import { join } from "node:path";
import { canonicalPath, liesWithin } from "@tidewell/base/contain.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import type { FolderGuard, OwnChange } from "../../platform/model/types.ts";
import type { EngineFile } from "./engine-places.ts";
import { listEngineFiles } from "./engine-walk.ts";
import { withoutOwnPackage } from "./installed-packages.ts";

const MAX_BYTES = 64 * 1024 * 1024;

/** Matches the member that the engine adds to settings without it. */
const SCHEMA = /\s*"\$schema"\s*:\s*"[^"]*"\s*,?/;

/** Returns a file's fingerprint. What the engine itself adds to the file doesn't change it. */
export async function fingerprint(kind: string, path: string): Promise<string> {
  try {
    const content = await readBoundedRegularFile(path, { maxBytes: MAX_BYTES });
    if (kind === "settings") return hash("sha256", content.toString("utf8").replace(SCHEMA, ""));
    return hash("sha256", kind === "packages" ? withoutOwnPackage(content.toString("utf8")) : content);
  } catch (error) {
    // A folder, or a file that is too large: known by its presence alone.
    return errorCode(error) ?? "unread";
  }
}

/**
 * Does a person's write, and notes what it has changed for the engine: it needs no question later. `placesOf` returns
 * the files and folders that were written. Others there may be what a command has left at the same time.
 */
export async function withOwnWork<T>(
  guard: Pick<FolderGuard, "noteOwn"> | undefined,
  folder: string,
  write: () => Promise<T>,
  placesOf: (result: T) => readonly string[],
): Promise<T> {
  if (!guard) return write();
  const changesSince = await rememberFiles(() => engineFilesIn(folder));
  const result = await write();
  const places = await Promise.all(placesOf(result).map(canonicalPath));
  const changes = await changesSince();
  // Compare real paths, as the engine may find a written file by links. A folder of unknown meaning is listed itself,
  // in place of its files.
  const found = await Promise.all(changes.map(({ path }) => canonicalPath(path)));
  const isOwn = found.map((path) =>
    places.some((place) => liesWithin(place, path) || liesWithin(path, place)),
  );
  await guard.noteOwn(
    folder,
    changes.filter((_, index) => isOwn[index]),
  );
  return result;
}

/**
 * Remembers how the files are now. Returns a function that compares, and tells which have changed since or are new. Their
 * paths are whole ones.
 */
export async function rememberFiles(
  list: () => Promise<readonly EngineFile[]>,
): Promise<() => Promise<OwnChange[]>> {
  const known = new Map(await fingerprintsOf(await list()));
  return async () => {
    const changed = (await fingerprintsOf(await list())).filter(([path, after]) => known.get(path) !== after);
    return changed.map(([path, after]) => ({ path, before: known.get(path), after }));
  };
}

async function fingerprintsOf(files: readonly EngineFile[]): Promise<[string, string][]> {
  const there = await Promise.all(files.map(({ path }) => exists(path)));
  const present = files.filter((_, index) => there[index]);
  return Promise.all(present.map(async ({ kind, path }) => [path, await fingerprint(kind, path)]));
}

async function engineFilesIn(folder: string): Promise<EngineFile[]> {
  const root = await canonicalPath(folder);
  // A folder that the engine can't load brings nothing that would be asked about.
  const files = await listEngineFiles(root, false).catch(() => []);
  return files.map(({ kind, path }) => ({ kind, path: join(root, path) }));
}
