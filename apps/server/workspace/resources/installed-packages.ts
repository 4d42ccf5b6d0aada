// Unasked, the engine installs a package into every ".opencode". What it finds there by the name of what it writes it
// replaces, and it deletes what doesn't belong to the packages: through links anywhere on this computer.
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { canonicalPath, liesWithin } from "@tidewell/base/contain.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { isRecord, isText, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { Effect } from "../../platform/model/types.ts";
import { PACKAGES_FOLDER } from "../records/engine-places.ts";

/** What the install writes itself. */
const WRITTEN = [".opencode", ".opencode/package.json", ".opencode/.gitignore", PACKAGES_FOLDER];
const MAX_FOLDERS = 20_000;

/** Why nobody can want it to install here, if there is a reason. */
export async function installLeadsOut(root: string): Promise<string | undefined> {
  const home = await canonicalPath(root);
  for (const path of WRITTEN) {
    const place = await canonicalPath(join(root, path));
    if (!liesWithin(home, place)) return leadsOut(join(root, path), place);
  }
  const packages = await canonicalPath(join(root, PACKAGES_FOLDER));
  const waiting = [packages];
  const seen = new Set<string>();
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    if (seen.has(folder)) continue;
    if (seen.size === MAX_FOLDERS) return holdsTooMuch(folder);
    seen.add(folder);
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      const path = join(folder, entry.name);
      const isLink = entry.isSymbolicLink();
      if (!isLink && !entry.isDirectory()) continue;
      const place = isLink ? await canonicalPath(path) : path;
      // A package has packages of its own; the others are folders of packages, or of links to their programs.
      const isPackage = !/^[@.]/.test(entry.name);
      // A package may lie elsewhere in the folder. Where a link stands for packages, whatever is none is deleted.
      if (!liesWithin(isLink && !isPackage ? packages : home, place)) return leadsOut(path, place);
      waiting.push(isPackage ? join(place, "node_modules") : place);
    }
  }
  return undefined;
}

export function holdsTooMuch(folder: string): string {
  return `${plainLine(folder)} holds more than can be looked at. Remove it first.`;
}

function leadsOut(path: string, place: string): string {
  return `${plainLine(path)} leads to ${plainLine(place)}, where the agent's engine would delete and overwrite files. Remove this link first.`;
}

const OWN_PACKAGE = "@opencode-ai/plugin";
const PLAIN_KEYS = new Set(["name", "version", "description", "license", "private", "type", "dependencies"]);

/**
 * What a list of packages names beside the one that the engine adds to every list; undefined when there is nothing.
 * Another address in place of a version counts.
 */
export function otherPackages(text: string): unknown {
  const list = parseJsonOrNothing(text);
  if (!isRecord(list)) return text;
  const { dependencies = {}, ...rest } = list;
  if (!isRecord(dependencies)) return list;
  const { [OWN_PACKAGE]: own, ...others } = dependencies;
  const isPlain = own === undefined || (isText(own) && /^[\^~]?\d[\w.+-]*$/.test(own));
  const isOrdinary = Object.keys(list).every((key) => PLAIN_KEYS.has(key));
  if (isPlain && isOrdinary && Object.keys(others).length === 0) return undefined;
  return { ...rest, dependencies: isPlain ? others : dependencies };
}

export function installsPackages(path: string): Effect {
  return { kind: "runs", text: `Installs the packages of ${plainLine(path)}` };
}
