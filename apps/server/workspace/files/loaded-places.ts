// Knows the places in a workspace where the engine finds programs, settings, and texts for its agent. A host that
// decides on writes must be able to read what is written there.
import { relative } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { ENGINE_FILES, ENGINE_FOLDERS, OWN_FOLDER, ROOT_TEXTS } from "../trust/engine-places.ts";
import { isBinaryPath } from "./file-types.ts";
import type { FileOperation } from "./operations.ts";
import { entryPlaces } from "./real-place.ts";

const FOLDERS = anyOf(ENGINE_FOLDERS);
/** Besides the engine's own files, ".npmrc": package managers that the agent runs obey it. */
const FILES = anyOf([...ENGINE_FILES, ...ROOT_TEXTS, ".npmrc"]);
/** Excludes the agent's boxes, which lie below ".opencode" as well. */
const NOT_OWN = `(?!${OWN_FOLDER}(?:[\\\\/]|$))`;
/** Matches at any depth, as an inner folder may become a workspace of its own. */
const LOADED = new RegExp(`(?:^|[\\\\/])(?:${FOLDERS}(?:[\\\\/]${NOT_OWN}|$)|${FILES}$)`, "i");
/**
 * Matches the workspace's own folders for the engine. Files may be moved within one of them. Boxes don't count, as
 * anybody can fill them.
 */
const LOADED_FOLDER = new RegExp(`^${FOLDERS}[\\\\/]${NOT_OWN}`, "i");

/** Whether the engine may load what is written at this absolute path. Checks the given path and its real place. */
export async function isLoadedPlace(root: string, target: string): Promise<boolean> {
  const places = [target, ...(await entryPlaces(root, [target]))];
  return places.some((place) => isLoaded(relative(root, place)));
}

/** Refuses to move a file to a place from which the engine loads, as the host would see only the file's name. */
export async function assertNothingUnread(root: string, operations: readonly FileOperation[]): Promise<void> {
  for (const { type, from, to } of operations) {
    if (type !== "rename" || !from || !to) continue;
    const places = await entryPlaces(root, [from.target, to.target]);
    const [source = "", destination = ""] = places.map((place) => relative(root, place));
    const [folder] = LOADED_FOLDER.exec(source) ?? [];
    const staysWithin = folder !== undefined && destination.startsWith(folder);
    // A file that came as a picture has not been read by anybody.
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
