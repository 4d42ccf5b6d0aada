// Trouble with a disk that the person can do something about, told in plain words: it is no fault of the server.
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
  // SQLITE_READONLY_DIRECTORY, which the library has no name for.
  ["UNKNOWN_SQLITE_ERROR_1544", fixedDatabase],
  ["SQLITE_READONLY_DBMOVED", movedDatabase],
  ["ENOSPC", fullDisk],
  ["EDQUOT", fullDisk],
  ["SQLITE_FULL", fullDisk],
  ["SQLITE_BUSY", lockedDatabase],
]);
/** Programs and connections are refused with the same codes as files. */
const NO_FILE_CALL = /^(spawn|connect|listen|bind|kill)/;

/** Nothing for any other failure. */
export function diskFailure(failure: unknown): ApiError | undefined {
  const { syscall, path } = ensurePlainObject(failure);
  if (typeof syscall === "string" && NO_FILE_CALL.test(syscall)) return undefined;
  return REFUSALS.get(errorCode(failure) ?? "")?.(placeOf(nonBlank(path)));
}

/** New content is written beside its file first, under a name that nobody knows. */
function placeOf(path: string | undefined): string {
  if (path === undefined) return "the file";
  return nearestThere(path.endsWith(".tmp") ? dirname(path) : path);
}

/** Of a file or folder that can't be made, what stands in its way is above it. */
export function nearestThere(path: string): string {
  return existsSync(path) || dirname(path) === path ? path : nearestThere(dirname(path));
}
