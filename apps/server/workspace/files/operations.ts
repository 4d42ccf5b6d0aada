// Runs the changes of a file browser one after another: folders made, entries removed and renamed.
import { lstat, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import { invalidPath, resolveClientPath, resolveSafeChildPath } from "./paths.ts";
import { requireEntryWithin, requireRealPathWithin } from "./real-place.ts";

/**
 * Applies to one array of operations: 64 pass, 65 are refused before any path is resolved.
 */
const FILE_SESSION_MAX_BATCH_ITEMS = 64;

/** A path of an operation. It is resolved only once, so that exactly the approved place is changed. */
interface Place {
  path: string;
  target: string;
}

/**
 * Which paths are present is not checked against the type here. A rename without `to` gets through
 * parsing and fails only when it runs.
 */
export interface FileOperation {
  type: string;
  recursive: boolean;
  path?: Place;
  from?: Place;
  to?: Place;
}

export type OperationResult = { ok: boolean; type: string } & Record<string, unknown>;

/** Reads the operations and resolves their paths. Throws at the first path that is refused. */
export async function parseFileOperations(root: string, operations: unknown): Promise<FileOperation[]> {
  if (!Array.isArray(operations) || operations.length === 0) {
    throw new ApiError(400, "invalid_payload", "operations must be a non-empty array");
  }
  if (operations.length > FILE_SESSION_MAX_BATCH_ITEMS) {
    const message = `operations must include <= ${FILE_SESSION_MAX_BATCH_ITEMS} items`;
    throw new ApiError(400, "invalid_payload", message);
  }
  const parsed: FileOperation[] = [];
  for (const operation of operations) {
    const { type, path, from, to, recursive } = ensurePlainObject(operation);
    // Only a literal true makes a delete recursive; "true" or 1 counts as false. A missing type
    // becomes "", which the runner answers with "invalid_operation".
    parsed.push({
      type: nonBlank(type) ?? "",
      recursive: recursive === true,
      path: await findPlace(root, path),
      from: await findPlace(root, from),
      to: await findPlace(root, to),
    });
  }
  return parsed;
}

/** Returns the absolute paths in the operations, in their order. */
export function pathsOf(operations: readonly FileOperation[]): string[] {
  // A rename with both ends gives two paths, source first, and an operation without places gives
  // none.
  return operations.flatMap(({ path, from, to }) =>
    [path, from, to].flatMap((place) => (place ? [place.target] : [])),
  );
}

/** Runs one operation. Never throws: the result tells what went wrong. */
export async function runFileOperation(root: string, operation: FileOperation): Promise<OperationResult> {
  const { type } = operation;
  try {
    switch (type) {
      case "mkdir":
        // The `await` matters in these cases: with a bare `return`, a rejection would bypass the
        // `catch` below and reach the caller.
        return await makeFolder(root, operation);
      case "delete":
        return await remove(root, operation);
      case "rename":
        return await move(root, operation);
      default:
        return failed(type, "invalid_operation", `Unsupported operation type: ${type}`);
    }
  } catch (error) {
    // Refused paths end up here too, so an ApiError thrown by a step keeps its message but loses
    // its own code and status.
    return failed(type, "operation_failed", errorMessage(error) || "Operation failed");
  }
}

async function makeFolder(root: string, { type, path: place }: FileOperation): Promise<OperationResult> {
  const { path, target } = required(place);
  await ensureDir(await requireRealPathWithin(root, target));
  return { ok: true, type, path };
}

async function remove(
  root: string,
  { type, path: place, recursive }: FileOperation,
): Promise<OperationResult> {
  const { path, target } = required(place);
  // The entry itself is meant, not what it may link to: `lstat` and `rm` don't follow a link in
  // the last part, so a link whose target is gone can still be deleted.
  const entry = await requireEntryWithin(root, target);
  if (!(await lstat(entry).catch(ifMissing))) {
    return { ...failed(type, "file_not_found", "Path not found"), path };
  }
  // Without `recursive`, `rm` rejects a folder, even an empty one, and the runner reports that as
  // "operation_failed".
  await rm(entry, { recursive });
  return { ok: true, type, path };
}

async function move(root: string, { type, from, to }: FileOperation): Promise<OperationResult> {
  const source = required(from);
  const destination = required(to);
  const paths = { from: source.path, to: destination.path };
  // Both ends are checked before anything changes, so a refused destination leaves no new folders
  // behind.
  const oldEntry = await requireEntryWithin(root, source.target);
  const newEntry = await requireEntryWithin(root, destination.target);
  // Has to come before `ensureDir`, or a rename of a missing source would still create the
  // destination's parent folders.
  if (!(await lstat(oldEntry).catch(ifMissing))) {
    return { ...failed(type, "file_not_found", "Source path not found"), ...paths };
  }
  await ensureDir(dirname(newEntry));
  // A file that already exists at the destination is replaced.
  await rename(oldEntry, newEntry);
  return { ok: true, type, ...paths };
}

/** Resolves a path. Any value but a text counts as left out. */
async function findPlace(root: string, given: unknown): Promise<Place | undefined> {
  if (nonBlank(given) === undefined) return undefined;
  const path = await resolveClientPath(root, given);
  return { path, target: resolveSafeChildPath(root, path) };
}

/**
 * Throws inside the runner's `try`, so a missing path becomes a failed result for that one
 * operation.
 */
function required(place: Place | undefined): Place {
  if (!place) throw invalidPath("Path is required");
  return place;
}

function failed(type: string, code: string, message: string): OperationResult {
  return { ok: false, type, code, message };
}
