// Deletes places, and nothing that can only be reached through them: no target of a link, no other disk, no folder that
// must stay.
import type { BigIntStats } from "node:fs";
import { lstat, readdir, realpath, rmdir, stat, unlink } from "node:fs/promises";
import { dirname, join, sep } from "node:path";
import { setTimeout } from "node:timers/promises";
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { mountPoints } from "@tidewell/base/mount-points.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import type { NukeError } from "@tidewell/types";
import { objectionTo } from "./objection.ts";
import type { Place } from "./places.ts";
import type { NukePlan } from "./plan.ts";

export interface RemovalOptions {
  /** Whether a file last touched at this time, in milliseconds since 1970, was made after the reset and must stay. */
  isLater?: (time: number) => boolean;
  /** Places to spare, besides those that the plan spares. */
  spared?: readonly string[];
}

/** Errors that pass, on Windows: another program has the file open, or is just looking at it. */
const PASSING_ERRORS = new Set(["EBUSY", "EPERM", "ENOTEMPTY"]);
/** Names that mark a folder as a project, in which somebody works. */
const PROJECT_SIGNS = new Set([".opencode", ".git"]);
const ATTEMPTS = 4;
const TRY_AGAIN_MS = 250;

/**
 * Deletes a place. Returns undefined when all is gone that should go. An entry that can't be deleted doesn't stop the
 * rest.
 */
export async function removePlace(
  plan: NukePlan,
  place: Place,
  options: RemovalOptions = {},
): Promise<NukeError | undefined> {
  for (let attempt = 1; ; attempt++) {
    const failure = await tryToRemove(plan, place, options);
    const mayPass = process.platform === "win32" && PASSING_ERRORS.has(errorCode(failure) ?? "");
    if (failure === undefined) return undefined;
    if (!mayPass || attempt === ATTEMPTS) return nukeError(place.path, failure);
    await setTimeout(TRY_AGAIN_MS);
  }
}

/** Deletes one place after another. A failure is noted, and the rest goes on. */
export async function removePlaces(
  places: Place[],
  remove: (place: Place) => Promise<NukeError | undefined>,
) {
  const deleted: string[] = [];
  const errors: NukeError[] = [];
  for (const place of places) {
    const error = await remove(place);
    if (error) errors.push(error);
    else deleted.push(place.path);
  }
  return { deleted, errors, pendingRetry: errors.map(({ path }) => path) };
}

export function nukeError(path: string, error: unknown): NukeError {
  return { path, message: errorMessage(error), code: errorCode(error) };
}

/** Returns the first failure, or undefined. */
async function tryToRemove(plan: NukePlan, place: Place, options: RemovalOptions): Promise<unknown> {
  try {
    if (!(await lstat(place.path).catch(ifMissing))) return undefined;
    const objection = objectionTo(place, plan.surroundings);
    if (objection) throw new Error(objection);
    const walk = new Walk(await sparedIds(plan, options), options);
    await walk.remove(place.path);
    return walk.failure;
  } catch (error) {
    return error;
  }
}

class Walk {
  /** The first failure that did not end the walk. */
  failure: unknown;
  readonly #spared: ReadonlySet<string>;
  readonly #isLater: (time: number) => boolean;
  readonly #mountPoints = mountPoints();
  #device: bigint | undefined;

  constructor(spared: ReadonlySet<string>, { isLater = () => false }: RemovalOptions) {
    this.#spared = spared;
    this.#isLater = isLater;
  }

  async remove(path: string): Promise<void> {
    await this.#visit(path, await realpath(dirname(path)), true);
  }

  /** Deletes what lies at `path`, and returns whether something stays there. `parent` is the real folder around it. */
  async #visit(path: string, parent: string, isPlace = false): Promise<boolean> {
    const facts = await lstat(path, { bigint: true }).catch(ifMissing);
    if (!facts) return false;
    if (this.#spared.has(idOf(facts)) || this.#mountPoints.has(path)) return true;
    if (!facts.isDirectory()) {
      // Programs can't set the change time, unlike the modification time.
      if (this.#isLater(Number(facts.ctimeMs))) return true;
      await unlink(path).catch(ifMissing);
      return false;
    }
    this.#device ??= facts.dev;
    if (facts.dev !== this.#device) return true;
    // Since the check above, a link may have taken the folder's place.
    const folder = await realpath(path);
    if (dirname(folder) !== parent) throw new Error("A link has taken the place of a folder");
    const names = await readdir(folder);
    // A project stays, also one that the app no longer knows as a workspace.
    if (!isPlace && names.some((name) => PROJECT_SIGNS.has(name))) return true;
    let holdsSomething = false;
    for (const name of names) {
      holdsSomething = (await this.#visitNext(join(folder, name), folder)) || holdsSomething;
    }
    if (holdsSomething || this.#isLater(Number(facts.birthtimeMs))) return true;
    await rmdir(folder).catch(ifMissing);
    return false;
  }

  async #visitNext(path: string, parent: string): Promise<boolean> {
    try {
      return await this.#visit(path, parent);
    } catch (error) {
      this.failure ??= error;
      return true;
    }
  }
}

/** Identifies the spared places by device and inode: a folder can be reached under several names. */
async function sparedIds(
  { manifest, surroundings }: NukePlan,
  { spared = [] }: RemovalOptions,
): Promise<Set<string>> {
  // The home is spared too, with all folders around it.
  const home = await realpath(surroundings.realHome).catch(() => surroundings.realHome);
  const around = home.split(sep).map((_, depth, names) => join(names.slice(0, depth + 1).join(sep), sep));
  const ids = [...manifest.preservePaths, ...spared, ...around].flatMap((path) =>
    // Spares a link as well as its target. A place that can't be read here can't be deleted either.
    [lstat, stat].map((look) => look(path, { bigint: true }).then(idOf, () => "")),
  );
  return new Set(await Promise.all(ids));
}

function idOf({ dev, ino }: BigIntStats): string {
  return `${dev}:${ino}`;
}
