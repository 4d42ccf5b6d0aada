// Counts sign-outs, which concern all servers of one user, as these share the organisation's settings. Work that began
// under an older count writes nothing any more.
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { withFileLock } from "../../platform/store/file-lock.ts";
import { runtimeStorageDir } from "../../platform/store/runtime-db.ts";
import {
  readTidewellWorkspaceConfig,
  writeTidewellWorkspaceConfig,
} from "../../platform/store/workspace-config.ts";

/**
 * The sign-outs that one server knows. Each step waits for the one before, so sessions begin and end in the order of
 * the calls.
 */
export class KnownSignOuts {
  readonly #config: ServerConfig;
  #count: Promise<number> = Promise.resolve(0);

  constructor(config: ServerConfig) {
    this.#config = config;
  }

  /** Notes all earlier sign-outs when a session begins, as they don't concern it. */
  takeAll(): Promise<number> {
    return this.#next(async () => (await readSignOuts(this.#config)).count);
  }

  /** Counts a sign-out at this server. */
  add(): Promise<number> {
    return this.#next(() => countSignOut(this.#config));
  }

  /** Whether the user has signed out at another server. */
  async areOutdated(): Promise<boolean> {
    // Read the count now if the earlier attempt failed.
    const known = await this.#count.catch(() => this.takeAll());
    return (await readSignOuts(this.#config)).count !== known;
  }

  /** Runs `work`, during which nobody can sign out. Returns undefined, without running it, after a sign-out. */
  unlessOutdated<T>(work: () => Promise<T>): Promise<T | undefined> {
    return changeOrganisationSettings(this.#config, async () =>
      (await this.areOutdated()) ? undefined : work(),
    );
  }

  #next(count: () => Promise<number>): Promise<number> {
    const next = this.#count.then(count, count);
    next.catch(() => {});
    this.#count = next;
    return next;
  }
}

export interface SignOuts {
  count: number;
  /** True if the organisation's settings may still be stored. */
  isUnfinished: boolean;
}

/** The record's id among the documents of workspaces. No workspace has this id. */
const RECORD_ID = "__organisation_sign_outs__";

/** Runs a change of the organisation's settings, which takes several steps. Other servers wait meanwhile. */
export function changeOrganisationSettings<T>(config: ServerConfig, work: () => Promise<T>): Promise<T> {
  return withFileLock(join(runtimeStorageDir(config), "organisation"), work);
}

export async function readSignOuts(config: ServerConfig): Promise<SignOuts> {
  return signOutsIn(await readTidewellWorkspaceConfig(config, RECORD_ID));
}

/** Counts a sign-out, and returns the new count. */
async function countSignOut(config: ServerConfig): Promise<number> {
  const change = (record: JsonRecord) => ({ ...record, count: signOutsIn(record).count + 1 });
  return signOutsIn(await writeTidewellWorkspaceConfig(config, RECORD_ID, change)).count;
}

/** Notes that all settings from before this count are removed. */
export async function finishSignOuts(config: ServerConfig, count: number): Promise<void> {
  await writeTidewellWorkspaceConfig(config, RECORD_ID, (record) => ({ ...record, finished: count }));
}

/**
 * Returns the id that marks the organisation's variables in the env file. Servers with other settings use that file as
 * well.
 */
export async function lenderId(config: ServerConfig): Promise<string> {
  const stored = nonBlank((await readTidewellWorkspaceConfig(config, RECORD_ID)).lender);
  if (stored) return stored;
  const change = (record: JsonRecord) => ({ ...record, lender: nonBlank(record.lender) ?? randomUUID() });
  return String((await writeTidewellWorkspaceConfig(config, RECORD_ID, change)).lender);
}

function signOutsIn({ count, finished }: JsonRecord): SignOuts {
  const counted = typeof count === "number" ? count : 0;
  return { count: counted, isUnfinished: counted > (typeof finished === "number" ? finished : 0) };
}
