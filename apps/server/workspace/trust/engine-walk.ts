// Lists the files that the engine reads in a folder. Links are followed, as the engine does.
import { type Dirent, type Stats, statSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { devNull } from "node:os";
import { dirname, join } from "node:path";
import { canonicalPath, parentsOf } from "@tidewell/base/contain.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import {
  ENGINE_PLACES,
  type EngineFile,
  type EnginePlace,
  type FindKind,
  isUnknown,
  ROOT_TEXTS,
} from "./engine-places.ts";

/** Thrown for a folder that an engine must never load, whatever anybody agrees to. */
export class NeverToOpen extends Error {}

/** Far longer than any text that a model can read. */
export const MAX_TEXT_BYTES = 10 * 1024 * 1024;
const CODE: readonly FindKind[] = ["plugin", "tool"];
/** Limited, as a link can lead to a whole disk. */
const MAX_FOLDERS = 100_000;
/** How many links the system follows in one path. */
const MAX_LINKS = 40;
/** How often the engine may look into folders again because of links. It needs a minute for a part of this. */
const MAX_LOOKS = 1_000_000;
/** Files that say what searches leave out. They may lie in any folder. */
export const IGNORES = [".gitignore", ".ignore"];
/** Files that the engine or its install reads in any case. */
const ALWAYS_READ = [".git", ".git/HEAD", ".git/config", ".opencode/.gitignore", ...IGNORES];

/** Folders of packages, which can hold thousands of folders. The engine searches them for agents and skills as well. */
const PACKAGES = new Set(["node_modules", ".venv"]);

/**
 * Lists the files. Throws `NeverToOpen` for a file that would block the engine, and with it all other workspaces. The
 * search of installed packages can be left out, as it takes long.
 */
export async function listEngineFiles(root: string, withPackages = true): Promise<EngineFile[]> {
  await Promise.all(ALWAYS_READ.map((path) => assertReadable(root, path)));
  const own = await stat(join(root, ".opencode")).catch(() => undefined);
  if (own && !own.isDirectory()) throw cannotBeRead(join(root, ".opencode"));
  const known = ENGINE_PLACES.flatMap((place) =>
    place.paths.map((path) =>
      place.files ? filesBelow(root, path, place, withPackages) : fileAt(root, path, place),
    ),
  );
  return (await Promise.all([...known, unknownFiles(root)])).flat();
}

/** Returns the texts in the folder and in those above it, each with a stamp that tells whether it is still the same. */
export async function stampsOfTexts(folder: string): Promise<Map<string, string>> {
  const paths = [folder, ...parentsOf(folder)].flatMap((one) => ROOT_TEXTS.map((name) => join(one, name)));
  const found = await Promise.all(paths.map((path) => stat(path).catch(() => undefined)));
  return new Map(
    paths.flatMap((path, index) => {
      const one = found[index];
      return one ? [[path, [one.ino, one.size, one.ctimeMs].join()]] : [];
    }),
  );
}

async function unknownFiles(root: string): Promise<EngineFile[]> {
  const entries = (await entriesOf(join(root, ".opencode"))) ?? [];
  return entries
    .filter(({ name }) => isUnknown(name))
    .map(({ name }) => ({ kind: "unknown", path: `.opencode/${name}` }));
}

async function fileAt(root: string, path: string, { kind }: EnginePlace): Promise<EngineFile[]> {
  const found = await assertReadable(root, path, kind);
  if (found?.isDirectory() && kind !== "text") throw cannotBeRead(join(root, path));
  return found ? [{ kind, path }] : [];
}

/** Lists the agents in one of the folders for the engine, below one of the names that it has for them. */
export async function agentFilesBelow(root: string, name: string): Promise<string[]> {
  const place: EnginePlace = { kind: "agent", paths: [name], files: /\.md$/, isDeep: true };
  return (await filesBelow(root, name, place, true)).map(({ path }) => path);
}

async function filesBelow(
  root: string,
  start: string,
  place: EnginePlace,
  withPackages: boolean,
): Promise<EngineFile[]> {
  const { kind, files = /^/, isDeep = false } = place;
  const found: EngineFile[] = [];
  /** The real folders seen so far, as links may lead in a circle, with those in each. */
  const seen = new Map<string, Subfolder[]>();
  const look = async (path: string, real: string): Promise<void> => {
    if (seen.has(real)) return;
    if (seen.size === MAX_FOLDERS) throw holdsTooMuch(join(root, start));
    seen.set(real, []);
    const entries = await entriesOf(join(root, path));
    if (!entries) found.push({ kind, path });
    // In installed packages, nearly all files mean nothing. To wait for each would take most of the time.
    const meant = entries?.filter((entry) => !entry.isFile() || files.test(entry.name)) ?? [];
    await Promise.all(meant.map((entry) => take(entry, `${path}/${entry.name}`, join(real, entry.name))));
  };
  const take = async (entry: Dirent, path: string, real: string): Promise<void> => {
    if (!withPackages && PACKAGES.has(entry.name)) return;
    const isLink = entry.isSymbolicLink();
    const isFolder = isLink ? await isFolderAt(join(root, path)) : entry.isDirectory();
    if (isFolder) {
      if (!isDeep) return;
      const target = isLink ? await canonicalPath(real) : real;
      seen.get(dirname(real))?.push({ real: target, isLink });
      return look(path, target);
    }
    if (files.test(entry.name) && (await assertReadable(root, path, kind))) found.push({ kind, path });
  };
  const top = await canonicalPath(join(root, start));
  await look(start, top);
  if (!comesToEnd(top, seen)) {
    const message = `Through its links, ${plainLine(join(root, start))} holds more than can be looked at. Remove them first.`;
    throw new NeverToOpen(message);
  }
  return found.sort((one, other) => (one.path < other.path ? -1 : 1));
}

interface Subfolder {
  real: string;
  isLink: boolean;
}

/**
 * Whether the engine can look into all folders. It looks again behind each link, until the system follows no more of
 * them: two links in a circle keep it for years.
 */
function comesToEnd(top: string, folders: ReadonlyMap<string, Subfolder[]>): boolean {
  const waiting = [{ real: top, links: 0 }];
  let looks = 0;
  for (let folder = waiting.pop(); folder; folder = waiting.pop()) {
    for (const { real, isLink } of folders.get(folder.real) ?? []) {
      looks += 1;
      if (looks > MAX_LOOKS) return false;
      const links = folder.links + Number(isLink);
      if (links <= MAX_LINKS) waiting.push({ real, links });
    }
  }
  return true;
}

async function isFolderAt(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined))?.isDirectory() ?? false;
}

/** Returns the entries: none if there is no folder, and undefined if it can't be read. */
async function entriesOf(folder: string): Promise<Dirent[] | undefined> {
  return readdir(folder, { withFileTypes: true }).catch((error) =>
    ["ENOENT", "ENOTDIR", "ELOOP"].includes(errorCode(error) ?? "") ? [] : undefined,
  );
}

/** Returns the file's metadata, or undefined if there is none, as behind a broken link. */
export async function assertReadable(
  root: string,
  path: string,
  kind?: FindKind,
): Promise<Stats | undefined> {
  const found = await stat(join(root, path)).catch(() => undefined);
  const isText = kind !== undefined && !CODE.includes(kind);
  const isFine = !found || (isOrdinary(found) && !(isText && found.size > MAX_TEXT_BYTES));
  if (!isFine) throw cannotBeRead(join(root, path));
  return found;
}

/**
 * Whether the file can be read to its end. A pipe may never end, and neither may a device. Only the null device is
 * fine: people switch a file off with a link to it.
 */
export function isOrdinary(found: Stats): boolean {
  if (found.isCharacterDevice()) return found.rdev === statSync(devNull, { throwIfNoEntry: false })?.rdev;
  return !found.isFIFO() && !found.isBlockDevice();
}

function cannotBeRead(path: string): NeverToOpen {
  return new NeverToOpen(
    `The agent's engine can't read ${plainLine(path)}: it is too large, or of another kind than belongs there. Remove it first.`,
  );
}

export function holdsTooMuch(folder: string): NeverToOpen {
  return new NeverToOpen(`${plainLine(folder)} holds more than can be looked at. Remove it first.`);
}
