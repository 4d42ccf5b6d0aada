// Explains trouble with a disk in plain words. The person can do something about it, and it is no fault of the server.
import { existsSync } from "node:fs";
import { dirname } from "node:path";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";

type Refusal = (place: string) => ApiError;

const notPermitted: Refusal = (place) =>
  new ApiError(403, "file_not_permitted", `The permissions of ${place} don't allow this.`);
const readOnlyDisk: Refusal = (place) =>
  new ApiError(403, "disk_read_only", `This can't be saved: the disk of ${place} can only be read.`);
const fullDisk: Refusal = () =>
  new ApiError(507, "disk_full", "This can't be saved: the disk is full. Make room and try again.");
const fixedDatabase: Refusal = () =>
  new ApiError(403, "disk_read_only", "Settings can't be saved: their file or folder can only be read.");
const movedDatabase: Refusal = () =>
  new ApiError(503, "file_moved", "The settings' file was moved or replaced. Start the server again.");
const lockedDatabase: Refusal = () =>
  new ApiError(503, "file_busy", "Another program has locked the server's settings. End it or try again.");

const REFUSALS = new Map<string, Refusal>([
  ["EACCES", notPermitted],
  ["EPERM", notPermitted],
  ["SQLITE_CANTOPEN", notPermitted],
  ["EROFS", readOnlyDisk],
  ["SQLITE_READONLY", fixedDatabase],
  // The library's name for SQLITE_READONLY_DIRECTORY, which it doesn't know.
  ["UNKNOWN_SQLITE_ERROR_1544", fixedDatabase],
  ["SQLITE_READONLY_DBMOVED", movedDatabase],
  ["ENOSPC", fullDisk],
  ["EDQUOT", fullDisk],
  ["SQLITE_FULL", fullDisk],
  ["SQLITE_BUSY", lockedDatabase],
]);
/** System calls that don't concern files. Programs and connections are refused with the same codes. */
const NO_FILE_CALL = /^(spawn|connect|listen|bind|kill)/;

/** Returns undefined for any other failure. */
export function diskFailure(failure: unknown): ApiError | undefined {
  const { syscall, path } = ensurePlainObject(failure);
  if (typeof syscall === "string" && NO_FILE_CALL.test(syscall)) return undefined;
  return REFUSALS.get(errorCode(failure) ?? "")?.(placeOf(nonBlank(path)));
}

/**
 * Names the file or folder with the trouble. A new text is first written to a ".tmp" file beside the real one, whose
 * name means nothing to people.
 */
function placeOf(path: string | undefined): string {
  if (path === undefined) return "the file";
  return nearestThere(path.endsWith(".tmp") ? dirname(path) : path);
}

/**
 * Returns the path, or the nearest folder above it that exists. That folder is the obstacle if the path can't be made.
 */
export function nearestThere(path: string): string {
  return existsSync(path) || dirname(path) === path ? path : nearestThere(dirname(path));
}
