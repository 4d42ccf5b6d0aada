// Where in a workspace the engine finds programs, settings and what it tells its agent. A host that decides on writes
// has to be able to read what goes there.
import { relative } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { ENGINE_FILES, ENGINE_FOLDERS, OWN_FOLDER, ROOT_TEXTS } from "../trust/engine-places.ts";
import { isBinaryPath } from "./file-types.ts";
import type { FileOperation } from "./operations.ts";
import { entryPlaces } from "./real-place.ts";

const FOLDERS = anyOf(ENGINE_FOLDERS);
/** What the agent runs there obeys the last one. */
const FILES = anyOf([...ENGINE_FILES, ...ROOT_TEXTS, ".npmrc"]);
/** The agent's boxes lie below ".opencode" as well. */
const NOT_OWN = `(?!${OWN_FOLDER}(?:[\\\\/]|$))`;
/** At any depth: a folder inside may become a workspace of its own. */
const LOADED = new RegExp(`(?:^|[\\\\/])(?:${FOLDERS}(?:[\\\\/]${NOT_OWN}|$)|${FILES}$)`, "i");
/** What lies in one of these may be moved within it. A name alone proves nothing: anybody fills the boxes. */
const LOADED_FOLDER = new RegExp(`^${FOLDERS}[\\\\/]${NOT_OWN}`, "i");

/** Whether the engine may load what is written at this absolute path, by the names on the way or by where they lead. */
export async function isLoadedPlace(root: string, target: string): Promise<boolean> {
  const places = [target, ...(await entryPlaces(root, [target]))];
  return places.some((place) => isLoaded(relative(root, place)));
}

/** Of a file that is moved the host sees only the name. */
export async function assertNothingUnread(root: string, operations: readonly FileOperation[]): Promise<void> {
  for (const { type, from, to } of operations) {
    if (type !== "rename" || !from || !to) continue;
    const places = await entryPlaces(root, [from.target, to.target]);
    const [source = "", destination = ""] = places.map((place) => relative(root, place));
    const [folder] = LOADED_FOLDER.exec(source) ?? [];
    const staysWithin = folder !== undefined && destination.startsWith(folder);
    // Nobody has read what came as a picture.
    const changesKind = isBinaryPath(source) && !isBinaryPath(destination);
    if ((staysWithin && !changesKind) || !isLoaded(destination)) continue;
    const message = `Write ${to.path} instead of moving a file there: the host has to read what the engine loads`;
    throw new ApiError(403, "unread_content", message);
  }
}

function isLoaded(path: string): boolean {
  return LOADED.test(path);
}

function anyOf(names: readonly string[]): string {
  return `(?:${names.map((name) => name.replaceAll(".", "\\.")).join("|")})`;
}
