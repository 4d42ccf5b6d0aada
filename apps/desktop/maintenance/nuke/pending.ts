// What a fresh start could not finish while the app ran is written down, and done by whoever comes next: the clean-up
// process once the app has ended, else the app itself at its start.
import { rm } from "node:fs/promises";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, nonBlank, parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";
import type { NukeError } from "@tidewell/types";
import { type NukePlan, pendingNukePath, resolveNukePlan } from "./plan.ts";
import { removePlace, removePlaces } from "./removal.ts";
import type { NukeInput } from "./surroundings.ts";

export interface PendingNukeCleanupResult {
  /** Something was to be done. */
  ran: boolean;
  /** The file could not be understood, and is gone. */
  invalid: boolean;
  deleted: string[];
  pendingRetry: string[];
  errors: NukeError[];
}

interface PendingNuke {
  paths: string[];
  preserveBootstrap: boolean;
  /** The list of workspaces is gone by then, and what lies in them must stay. */
  workspacePaths: string[];
  createdAt: string;
  attemptedAt: string;
}

export interface PendingNukeOptions {
  /** Written down as the time of this attempt. */
  nowIso?: string;
  /** Spares what was touched since this time, or since the reset: the app may have been in use. */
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

  // The places are worked out anew: a changed file can choose among them, but add none.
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

/** Empty for a file that can't be read. */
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
 * A clock that was set back makes all that is old look new. Right after the reset nothing can come from the future; once
 * an attempt has left something behind, people may have worked by either time, and what could be theirs stays.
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
