// Tells the engine's files that the person or their agent makes from those that come from outside. A fingerprint says
// whether a file still is what somebody has made or agreed to.
import { hash } from "node:crypto";
import { join } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import type { FolderGuard, OwnChange } from "../../platform/model/types.ts";
import { type EngineFile, listEngineFiles } from "./engine-walk.ts";
import { withoutOwnPackage } from "./installed-packages.ts";

const MAX_BYTES = 64 * 1024 * 1024;

/** What the engine adds to settings that lack it. */
const SCHEMA = /\s*"\$schema"\s*:\s*"[^"]*"\s*,?/;

/** The engine's own additions to a file don't change its fingerprint. */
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

/** Does a person's write, and notes what it has changed for the engine: it needs no question later. */
export async function withOwnWork<T>(
  guard: Pick<FolderGuard, "noteOwn"> | undefined,
  folder: string,
  write: () => Promise<T>,
): Promise<T> {
  if (!guard) return write();
  const changesSince = await watchFolder(folder);
  const result = await write();
  await guard.noteOwn(folder, await changesSince());
  return result;
}

/**
 * Returns a function that tells which of the engine's files in the folder have changed since. `texts` are instructions
 * further below, which the engine reads only with the files beside them.
 */
export async function watchFolder(
  folder: string,
  texts: readonly string[] = [],
): Promise<() => Promise<OwnChange[]>> {
  const known = await fingerprintsIn(folder, texts);
  return async () => {
    const now = [...(await fingerprintsIn(folder, texts))];
    const changed = now.filter(([path, after]) => known.get(path) !== after);
    return changed.map(([path, after]) => ({ path, before: known.get(path), after }));
  };
}

async function fingerprintsIn(folder: string, texts: readonly string[]): Promise<Map<string, string>> {
  const root = await canonicalPath(folder);
  // A folder that the engine can't load brings nothing that would be asked about.
  const files: EngineFile[] = await listEngineFiles(root, true).catch(() => []);
  const entry = async ({ kind, path }: EngineFile) =>
    [join(root, path), await fingerprint(kind, join(root, path))] as const;
  for (const path of texts) if (await exists(join(root, path))) files.push({ kind: "text", path });
  return new Map(await Promise.all(files.map(entry)));
}
