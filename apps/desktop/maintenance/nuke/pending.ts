// Work that a fresh start could not finish while the app ran. It is written to a file, and done by the clean-up process
// once the app has ended, else by the app's next start.
import { rm } from "node:fs/promises";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, nonBlank, parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";
import type { NukeError } from "@tidewell/types";
import { type NukePlan, pendingNukePath, resolveNukePlan } from "./plan.ts";
import { removePlace, removePlaces } from "./removal.ts";
import type { NukeInput } from "./surroundings.ts";

export interface PendingNukeCleanupResult {
  /** True if there was something to do. */
  ran: boolean;
  /** True if the file made no sense and was deleted. */
  invalid: boolean;
  deleted: string[];
  pendingRetry: string[];
  errors: NukeError[];
}

interface PendingNuke {
  paths: string[];
  preserveBootstrap: boolean;
  /** Folders of workspaces, whose contents must stay. The app's own list of them is deleted by then. */
  workspacePaths: string[];
  createdAt: string;
  attemptedAt: string;
}

export interface PendingNukeOptions {
  /** The time of this attempt, as it is written down. */
  nowIso?: string;
  /** Spares files that were touched since this time, or since the reset: the app may have been in use. */
  since?: number | "reset";
  remove?: typeof removePlace;
}

const MAX_BYTES = 8 * 1024 * 1024;

export async function runPendingNukeCleanup(
  input: NukeInput,
  options: PendingNukeOptions = {},
): Promise<PendingNukeCleanupResult> {
  const { remove = removePlace } = options;
  const pendingPath = pendingNukePath(input);
  const nothing = { ran: false, invalid: false, deleted: [], pendingRetry: [], errors: [] };
  const text = await readText(pendingPath);
  if (text === undefined) return nothing;
  const pending = parsePending(text);
  if (!pending) {
    await rm(pendingPath, { force: true });
    return { ...nothing, invalid: true };
  }

  // The places are worked out anew. A changed file can choose among them, but add none.
  const plan = resolveNukePlan({
    ...input,
    preserveBootstrap: pending.preserveBootstrap,
    workspacePaths: [...(input.workspacePaths ?? []), ...pending.workspacePaths],
  });
  const places = plan.places.filter(({ path }) => pending.paths.includes(path));
  const removal = { isLater: laterThan(pending, options.since), spared: [pendingPath] };
  const { deleted, pendingRetry, errors } = await removePlaces(places, (place) =>
    remove(plan, place, removal),
  );
  if (pendingRetry.length > 0) {
    const attemptedAt = nonBlank(options.nowIso) ?? new Date().toISOString();
    await write(pendingPath, { ...pending, paths: pendingRetry, attemptedAt });
  } else {
    await rm(pendingPath, { force: true });
  }
  return { ran: places.length > 0, invalid: false, deleted, pendingRetry, errors };
}

export function writePendingNukeFile(plan: NukePlan): Promise<void> {
  const { manifest, pendingPath, surroundings } = plan;
  const now = new Date().toISOString();
  return write(pendingPath, {
    paths: manifest.deletePaths,
    preserveBootstrap: manifest.preserveBootstrapPath !== null,
    workspacePaths: surroundings.workspaces,
    createdAt: now,
    attemptedAt: now,
  });
}

async function write(path: string, pending: PendingNuke): Promise<void> {
  await writeFileAtomic(path, jsonFileText(pending), { mode: 0o600, dirMode: 0o700, replaceLink: true });
}

/** Returns undefined for a file that can't be read. */
async function readText(path: string): Promise<string | undefined> {
  return readBoundedRegularTextFile(path, { maxBytes: MAX_BYTES })
    .catch(ifMissing)
    .catch(() => "");
}

function parsePending(text: string): PendingNuke | undefined {
  const value = parseJsonOrNothing(text);
  if (!isRecord(value)) return undefined;
  const attemptedAt = nonBlank(value.attemptedAt) ?? new Date().toISOString();
  const createdAt = nonBlank(value.createdAt);
  return {
    paths: textsIn(value.paths),
    preserveBootstrap: value.preserveBootstrap !== false,
    workspacePaths: textsIn(value.workspacePaths),
    createdAt: createdAt && !Number.isNaN(Date.parse(createdAt)) ? createdAt : attemptedAt,
    attemptedAt,
  };
}

/**
 * Returns the function that tells by a file's time whether the file is newer than the reset, and must stay. The clock
 * may have been set back before the reset: old files then bear times in the future, and still go at the first attempt.
 * Before a later attempt the person may have used the app again, so every file that could be newer stays.
 */
function laterThan(
  { createdAt, attemptedAt }: PendingNuke,
  since: PendingNukeOptions["since"],
): (time: number) => boolean {
  if (since === undefined) return () => false;
  const start = since === "reset" ? Date.parse(createdAt) : since;
  const isFirst = since !== "reset" || createdAt === attemptedAt;
  if (isFirst) return (time) => time >= start && time <= Date.now();
  return (time) => time >= start || start > Date.now();
}
