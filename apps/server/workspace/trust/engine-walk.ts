// Lists what the engine reads in a folder. Links as well: the engine follows them.
import { type Dirent, type Stats, statSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { devNull } from "node:os";
import { join } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { ENGINE_PLACES, type EnginePlace, type FindKind, isUnknown } from "./engine-places.ts";

export interface EngineFile {
  kind: FindKind;
  /** From the folder. One that nobody can look into stands for what is in it. */
  path: string;
}

/** Why an engine must never load a folder, whatever anybody agrees to. */
export class NeverToOpen extends Error {}

/** Far above any text that a model could take in. */
const MAX_TEXT_BYTES = 10 * 1024 * 1024;
const CODE: readonly FindKind[] = ["plugin", "tool"];
/** A link can lead to a whole disk. */
const MAX_FOLDERS = 100_000;
/** Read by the engine in any case, or by its install. */
const ALWAYS_READ = [".git", ".git/HEAD", ".git/config", ".opencode/.gitignore"];

/** They can hold thousands of folders. The engine finds agents and skills there as well. */
const PACKAGES = new Set(["node_modules", ".venv"]);

/**
 * Fails with `NeverToOpen` for what would hold up the engine, and with it all other workspaces. Where the person trusts
 * the folder's makers nobody looks among installed packages.
 */
export async function listEngineFiles(root: string, isTrusted = false): Promise<EngineFile[]> {
  await Promise.all(ALWAYS_READ.map((path) => assertReadable(root, path)));
  const own = await stat(join(root, ".opencode")).catch(() => undefined);
  if (own && !own.isDirectory()) throw cannotBeRead(join(root, ".opencode"));
  const known = ENGINE_PLACES.flatMap((place) =>
    place.paths.map((path) =>
      place.files ? filesBelow(root, path, place, isTrusted) : fileAt(root, path, place),
    ),
  );
  return (await Promise.all([...known, unknownFiles(root)])).flat();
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

async function filesBelow(
  root: string,
  start: string,
  place: EnginePlace,
  isTrusted: boolean,
): Promise<EngineFile[]> {
  const { kind, files = /^/, isDeep = false } = place;
  const found: EngineFile[] = [];
  /** By real path: links may lead in a circle. */
  const seen = new Set<string>();
  const look = async (path: string, real: string): Promise<void> => {
    if (seen.has(real)) return;
    if (seen.size === MAX_FOLDERS) throw holdsTooMuch(join(root, start));
    seen.add(real);
    const entries = await entriesOf(join(root, path));
    if (!entries) found.push({ kind, path });
    await Promise.all(
      entries?.map((entry) => take(entry, `${path}/${entry.name}`, join(real, entry.name))) ?? [],
    );
  };
  const take = async (entry: Dirent, path: string, real: string): Promise<void> => {
    if (isTrusted && PACKAGES.has(entry.name)) return;
    const isLink = entry.isSymbolicLink();
    const isFolder = isLink ? await isFolderAt(join(root, path)) : entry.isDirectory();
    if (isFolder) return isDeep ? look(path, isLink ? await canonicalPath(real) : real) : undefined;
    if (files.test(entry.name) && (await assertReadable(root, path, kind))) found.push({ kind, path });
  };
  await look(start, await canonicalPath(join(root, start)));
  return found.sort((one, other) => (one.path < other.path ? -1 : 1));
}

async function isFolderAt(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined))?.isDirectory() ?? false;
}

/** Empty where there is no folder, and undefined for one that nobody can look into. */
async function entriesOf(folder: string): Promise<Dirent[] | undefined> {
  return readdir(folder, { withFileTypes: true }).catch((error) =>
    ["ENOENT", "ENOTDIR", "ELOOP"].includes(errorCode(error) ?? "") ? [] : undefined,
  );
}

/** What is there, if anything: a link may lead nowhere. */
async function assertReadable(root: string, path: string, kind?: FindKind): Promise<Stats | undefined> {
  const found = await stat(join(root, path)).catch(() => undefined);
  const isText = kind !== undefined && !CODE.includes(kind);
  const isFine = !found || (isOrdinary(found) && !(isText && found.size > MAX_TEXT_BYTES));
  if (!isFine) throw cannotBeRead(join(root, path));
  return found;
}

/** A pipe may never end, nor does many a device. With a link to the empty one people switch a file off. */
function isOrdinary(found: Stats): boolean {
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
