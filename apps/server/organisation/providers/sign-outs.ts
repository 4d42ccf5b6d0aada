// Several servers of one user share the settings that an organisation brings. A sign-out holds for all of them: it is
// counted, and what was begun under an older count writes nothing any more.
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

/** The sign-outs that one server knows of. Each step waits for the one before: sessions begin and end in that order. */
export class KnownSignOuts {
  readonly #config: ServerConfig;
  #count: Promise<number> = Promise.resolve(0);

  constructor(config: ServerConfig) {
    this.#config = config;
  }

  /** A session begins: what came before does not concern it. */
  takeAll(): Promise<number> {
    return this.#next(async () => (await readSignOuts(this.#config)).count);
  }

  /** Somebody signs out here. */
  add(): Promise<number> {
    return this.#next(() => countSignOut(this.#config));
  }

  /** Whether somebody has signed out elsewhere. */
  async areOutdated(): Promise<boolean> {
    // A look that has failed is made up for.
    const known = await this.#count.catch(() => this.takeAll());
    return (await readSignOuts(this.#config)).count !== known;
  }

  /** Nobody can sign out while the work goes on. Undefined if somebody has before. */
  unlessOutdated<T>(work: () => Promise<T>): Promise<T | undefined> {
    return changeBroughtSettings(this.#config, async () => ((await this.areOutdated()) ? undefined : work()));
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
  /** What the organisation has brought may still be stored. */
  isUnfinished: boolean;
}

/** Beside the documents of workspaces, under an id that no workspace has. */
const RECORD_ID = "__organisation_sign_outs__";

/** Changes of what the organisation brings take several steps; those of other servers wait. */
export function changeBroughtSettings<T>(config: ServerConfig, work: () => Promise<T>): Promise<T> {
  return withFileLock(join(runtimeStorageDir(config), "organisation"), work);
}

export async function readSignOuts(config: ServerConfig): Promise<SignOuts> {
  return signOutsIn(await readTidewellWorkspaceConfig(config, RECORD_ID));
}

/** Gives the new count. */
async function countSignOut(config: ServerConfig): Promise<number> {
  const change = (record: JsonRecord) => ({ ...record, count: signOutsIn(record).count + 1 });
  return signOutsIn(await writeTidewellWorkspaceConfig(config, RECORD_ID, change)).count;
}

/** Everything that was there at this count is gone. */
export async function finishSignOuts(config: ServerConfig, count: number): Promise<void> {
  await writeTidewellWorkspaceConfig(config, RECORD_ID, (record) => ({ ...record, finished: count }));
}

/** Under which the organisation's variables stand in the file that servers with other settings use as well. */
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
