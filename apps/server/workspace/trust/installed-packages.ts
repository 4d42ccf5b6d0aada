// Protects files from the engine's install. Unasked, the engine installs a package into every ".opencode". It replaces
// files that have the names of its own, and deletes those that don't belong to the packages. Through links, this can
// happen anywhere on the computer.
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { canonicalPath, liesWithin } from "@tidewell/base/contain.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { isRecord, isText, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { PACKAGE_LIST, PACKAGES_FOLDER } from "./engine-places.ts";
import { holdsTooMuch, NeverToOpen } from "./engine-walk.ts";

/** Paths that the install itself writes. */
const WRITTEN = [".opencode", PACKAGE_LIST, ".opencode/.gitignore", PACKAGES_FOLDER];
const MAX_FOLDERS = 20_000;

/** Throws `NeverToOpen` if the install would change files outside the folder. */
export async function assertInstallStays(root: string): Promise<void> {
  const home = await canonicalPath(root);
  for (const path of WRITTEN) {
    const place = await canonicalPath(join(root, path));
    if (!liesWithin(home, place)) throw leadsOut(join(root, path), place);
  }
  const packages = await canonicalPath(join(root, PACKAGES_FOLDER));
  const waiting = [packages];
  const seen = new Set<string>();
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    if (seen.has(folder)) continue;
    if (seen.size === MAX_FOLDERS) throw holdsTooMuch(folder);
    seen.add(folder);
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      const path = join(folder, entry.name);
      const isLink = entry.isSymbolicLink();
      if (!isLink && !entry.isDirectory()) continue;
      const place = isLink ? await canonicalPath(path) : path;
      // A package can contain packages of its own. Other entries are folders of packages, or of links to their
      // programs.
      const isPackage = !/^[@.]/.test(entry.name);
      // A linked package may lie anywhere in the folder. But a link in place of a folder of packages must lead to
      // packages, as the install deletes everything else there.
      if (!liesWithin(isLink && !isPackage ? packages : home, place)) throw leadsOut(path, place);
      waiting.push(isPackage ? join(place, "node_modules") : place);
    }
  }
}

function leadsOut(path: string, place: string): NeverToOpen {
  return new NeverToOpen(
    `${plainLine(path)} leads to ${plainLine(place)}, where the agent's engine would delete and overwrite files. Remove this link first.`,
  );
}

const OWN_PACKAGE = "@opencode-ai/plugin";
const PLAIN_KEYS = new Set(["name", "version", "description", "license", "private", "type", "dependencies"]);

/** Returns the list without the package that the engine adds, to compare lists. */
export function withoutOwnPackage(text: string): string {
  const list = parseJsonOrNothing(text);
  if (!isRecord(list) || !isRecord(list.dependencies)) return text;
  const { [OWN_PACKAGE]: _own, ...others } = list.dependencies;
  return JSON.stringify({ ...list, dependencies: others });
}

/**
 * Whether the list names further packages, besides the one that the engine adds to every list. That one counts too if
 * an address stands in place of its version.
 */
export function namesOtherPackages(text: string): boolean {
  const list = parseJsonOrNothing(text);
  if (!isRecord(list) || !Object.keys(list).every((key) => PLAIN_KEYS.has(key))) return true;
  const { dependencies = {} } = list;
  if (!isRecord(dependencies)) return true;
  const { [OWN_PACKAGE]: own = "1", ...others } = dependencies;
  return Object.keys(others).length > 0 || !isText(own) || !/^[\^~]?\d[\w.+-]*$/.test(own);
}
