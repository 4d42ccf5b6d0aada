// Lists the files that the engine reads in a folder. Links are followed, as the engine does.
import { type Dirent, type Stats, statSync } from "node:fs";
import { readdir, readlink, stat } from "node:fs/promises";
import { devNull } from "node:os";
import { dirname, join, resolve } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { canonicalPath, innermostHolding, MAX_LINKS, parentsOf } from "@tidewell/base/contain.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { mountPoints } from "@tidewell/base/mount-points.ts";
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

/** Thrown for a folder that can open again as soon as the drive behind one of its links answers. */
export class SilentLink extends NeverToOpen {}

/** Far longer than any text that a model can read. */
export const MAX_TEXT_BYTES = 10 * 1024 * 1024;
const CODE: readonly FindKind[] = ["plugin", "tool"];
/**
 * How many folders the engine may look into for one kind of file. For so many it needs about half a minute, in which all
 * workspaces wait for it. After a whole minute it counts as hung, and is ended.
 */
const MAX_LOOKS = 200_000;
/** More at a time would have their answers arrive in one heap, for which all other work waits. */
const FOLDERS_AT_A_TIME = 16;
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

interface Subfolder {
  path: string;
  real: string;
  isLink: boolean;
}

async function filesBelow(
  root: string,
  start: string,
  place: EnginePlace,
  withPackages: boolean,
): Promise<EngineFile[]> {
  const { kind, files = /^/, isDeep = false } = place;
  const found: EngineFile[] = [];
  const drives = [...mountPoints()];
  /** The folders in each real folder. Each is read only once, as many links can lead there. */
  const inside = new Map<string, Subfolder[]>();
  const look = async ({ path, real }: Subfolder): Promise<void> => {
    if (inside.has(real)) return;
    const folders: Subfolder[] = [];
    inside.set(real, folders);
    const entries = await entriesOf(join(root, path));
    if (!entries) found.push({ kind, path });
    // In installed packages, nearly all files mean nothing. To wait for each would take most of the time.
    const meant = entries?.filter((entry) => !entry.isFile() || files.test(entry.name)) ?? [];
    const take = async (entry: Dirent): Promise<void> => {
      if (!withPackages && PACKAGES.has(entry.name)) return;
      const [name, there] = [`${path}/${entry.name}`, join(real, entry.name)];
      const isLink = entry.isSymbolicLink();
      if (isLink) await assertAnswers(there, drives);
      if (isLink ? await isFolderAt(there) : entry.isDirectory()) {
        if (isDeep) folders.push({ path: name, real: isLink ? await canonicalPath(there) : there, isLink });
      } else if (files.test(entry.name) && (await assertReadable(root, name, kind))) {
        found.push({ kind, path: name });
      }
    };
    await Promise.all(meant.map(take));
  };

  await assertAnswers(join(root, start), drives);
  const top = { path: start, real: await canonicalPath(join(root, start)), isLink: false };
  // Behind each link, the engine looks again into folders that it has seen, until the system follows no more links. It
  // comes through one circle, but two that meet would keep it for years. So count its looks, level by level.
  let level = [{ folder: top, links: 0 }];
  for (let looks = 0; level.length > 0; ) {
    const unread = level.filter(({ folder }) => !inside.has(folder.real));
    await mapWithConcurrency(unread, FOLDERS_AT_A_TIME, ({ folder }) => look(folder));
    const next: typeof level = [];
    for (const { folder, links } of level) {
      for (const below of inside.get(folder.real) ?? []) {
        if (below.isLink && links === MAX_LINKS) continue;
        looks += 1;
        if (looks > MAX_LOOKS) throw holdsTooMuch(join(root, start));
        next.push({ folder: below, links: links + Number(below.isLink) });
      }
    }
    level = next;
  }
  return found.sort((one, other) => (one.path < other.path ? -1 : 1));
}

/** Throws for a link to a drive that doesn't answer. The engine would wait there until the drive is back. */
async function assertAnswers(link: string, drives: readonly string[]): Promise<void> {
  if (await leadsToSilence(link, drives))
    throw new SilentLink(
      `${plainLine(link)} leads to a drive that doesn't answer. Connect the drive, or remove the link.`,
    );
}

/**
 * Whether a link leads to a drive that doesn't answer. Ask before any look there: it would last until the drive is back,
 * and a few such looks take all threads with which this process reads.
 */
export async function leadsToSilence(link: string, drives: readonly string[]): Promise<boolean> {
  const target = resolve(dirname(link), await readlink(link).catch(() => ""));
  // Ask about the drive as a whole, so that one question does for all links that lead there.
  return (await askFolder(innermostHolding(drives, target) || dirname(target))).isSilent;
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
  return new NeverToOpen(
    `${plainLine(folder)} holds more than can be looked at, with all that its links lead to. Remove such a link, or the folder, first.`,
  );
}
