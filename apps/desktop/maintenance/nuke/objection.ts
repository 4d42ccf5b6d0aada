// What speaks against deleting a place, as the disk is now. Asked when a plan is made, and again right before the deletion.
import {
  closeSync,
  existsSync,
  fstatSync,
  lstatSync,
  openSync,
  readSync,
  realpathSync,
  type Stats,
  statSync,
} from "node:fs";
import { mountPoints } from "@tidewell/base/mount-points.ts";
import { isInProject, type Place } from "./places.ts";
import { isWithin, platformOf, type Surroundings } from "./surroundings.ts";

/** How much of a file to search for a sign. A database describes its tables near the beginning. */
const SIGN_BYTES = 1024 * 1024;
const MOUNTED = "Another folder is mounted there";
const VERSIONED = "Somebody keeps its versions with Git";

/** Returns why the place must stay, or undefined if it may go or nothing is there. */
export function objectionTo(place: Place, surroundings: Surroundings): string | undefined {
  const { home, realHome, path } = surroundings;
  const engine = path.join(home, ".opencode");
  if (isWithin(surroundings, realHome, place.path)) return "The home folder lies there";
  if (isWithin(surroundings, place.path, path.join(engine, "bin")) || place.path === engine) {
    return "The engine's program lies there";
  }
  if (place.isCommonName && !isProgramsOwn(place.path, surroundings)) return "It may be a folder of your own";
  // A plan for another system is only read, never carried out.
  return surroundings.platform === platformOf(process.platform)
    ? objectionOnDisk(place, surroundings)
    : undefined;
}

/**
 * Whether a place looks like a program's own folder, hidden from people. The environment can move the product's files
 * into a project or among documents, where a file with our name may be somebody's work.
 */
function isProgramsOwn(place: string, surroundings: Surroundings): boolean {
  const { env, realHome, platform, path } = surroundings;
  if (isInProject(surroundings, place) || isWithin(surroundings, realHome, path.dirname(place))) return false;
  const { APPDATA, LOCALAPPDATA } = env;
  const ofSystem =
    platform === "win32"
      ? [APPDATA, LOCALAPPDATA, path.join(realHome, "AppData")]
      : [path.join(realHome, "Library")];
  const start = isWithin(surroundings, place, realHome) ? realHome : path.parse(place).root;
  const names = path.relative(start, path.dirname(place)).split(path.sep);
  // A hidden folder around the whole home doesn't count: everything would be hidden.
  const isHidden = (name: string, depth: number) =>
    name.startsWith(".") && !isWithin(surroundings, realHome, path.join(start, ...names.slice(0, depth + 1)));
  return names.some(isHidden) || ofSystem.some((folder) => folder && isWithin(surroundings, place, folder));
}

function objectionOnDisk(place: Place, surroundings: Surroundings): string | undefined {
  const link = linkOnTheWay(place.path, surroundings);
  if (link) return `It is reached through the link ${link}`;
  const facts = factsOf(place.path, statSync);
  if (!facts) return undefined;
  if (!place.isFolder) {
    if (!facts.isFile()) return "It is no file";
    const foreign =
      place.isInProjects && objectionToFolder(surroundings.path.dirname(place.path), surroundings);
    if (foreign) return foreign;
    return isSigned(place) ? undefined : "The app has not written this file";
  }
  // Only the link itself is deleted, never its target.
  if (factsOf(place.path)?.isSymbolicLink()) return undefined;
  if (mountPoints().has(realpathSync(place.path))) return MOUNTED;
  return existsSync(surroundings.path.join(place.path, ".git")) ? VERSIONED : undefined;
}

/**
 * Returns what speaks against deleting a file with a name that files of projects bear, too (`isInProjects`). In a
 * folder under version control, it counts as the project's.
 */
function objectionToFolder(folder: string, { path }: Surroundings): string | undefined {
  if (mountPoints().has(realpathSync(folder))) return MOUNTED;
  for (let around = folder; ; around = path.dirname(around)) {
    if (existsSync(path.join(around, ".git"))) return VERSIONED;
    if (around === path.dirname(around)) return undefined;
  }
}

/**
 * Finds a link above the place. Links to the home, and those at the top such as "/tmp", belong to the system and don't
 * count.
 */
function linkOnTheWay(place: string, surroundings: Surroundings): string | undefined {
  const { realHome, path } = surroundings;
  const { root } = path.parse(place);
  const [top = ""] = path.relative(root, place).split(path.sep);
  const start = isWithin(surroundings, place, realHome) ? realHome : path.join(root, top);
  const names = path.relative(start, path.dirname(place)).split(path.sep);
  let folder = start;
  for (const name of names) {
    folder = path.join(folder, name);
    if (folder !== start && factsOf(folder)?.isSymbolicLink()) return folder;
  }
  return undefined;
}

function isSigned({ path, sign, database }: Place): boolean {
  if (sign && !sign.test(readStart(path))) return false;
  return !database || !factsOf(database.path) || isSigned(database);
}

function readStart(path: string): string {
  try {
    const file = openSync(path, "r");
    try {
      const bytes = Buffer.alloc(Math.min(SIGN_BYTES, fstatSync(file).size));
      return bytes.toString("latin1", 0, readSync(file, bytes, 0, bytes.length, 0));
    } finally {
      closeSync(file);
    }
  } catch {
    return "";
  }
}

export function factsOf(path: string, look = lstatSync): Stats | undefined {
  try {
    return look(path, { throwIfNoEntry: false });
  } catch {
    // A file stands where a folder was expected, or the folder can't be read.
    return undefined;
  }
}
