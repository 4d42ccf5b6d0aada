// Records the provider sync's own entries and values, so that it can remove exactly these, even after the server was
// killed. It holds ids and digests only. Everything is recorded before it is written.
import { hashToken } from "@tidewell/base/digests.ts";
import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  readGlobalRuntimeOpencodeConfig,
  readRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import { runtimeProviderMap } from "../../platform/store/engine-config-merge.ts";
import {
  readTidewellWorkspaceConfig,
  writeTidewellWorkspaceConfig,
} from "../../platform/store/workspace-config.ts";
import { readProviderEnvNames, readStringList } from "./connection.ts";
import { ownPrefix } from "./provider-variables.ts";

/** The record's id among the documents of workspaces. No workspace has this id. */
export const OWNERSHIP_RECORD_ID = "__cloud_provider_ownership__";

interface OwnedValue {
  hash: string;
  /** The digest of the earlier value, which stays in place until the new one is stored. */
  replacedHash?: string;
}

type StoredValues = ReadonlyMap<string, string>;

export class OwnershipLedger {
  /** Keys of the engine's map of providers. */
  readonly providerIds = new Set<string>();
  /** The digest of the session under which the providers were written; null while that is uncertain. */
  contextHash: string | null = null;
  readonly #config: ServerConfig;
  readonly #values = new Map<string, OwnedValue>();

  constructor(config: ServerConfig) {
    this.#config = config;
  }

  get isEmpty(): boolean {
    return this.providerIds.size === 0 && this.#values.size === 0;
  }

  /** The names of variables that the sync has written. The user may have changed their values since. */
  get valueNames(): string[] {
    return [...this.#values.keys()];
  }

  /** Reads the records of earlier runs, and finds entries of releases that kept no record. */
  async restore(): Promise<void> {
    const record = await readTidewellWorkspaceConfig(this.#config, OWNERSHIP_RECORD_ID);
    const replaced = textsOf(record.replacedEnvHashes);
    for (const [key, hash] of textsOf(record.envHashes)) {
      const replacedHash = replaced.get(key);
      this.#values.set(key, { hash, replacedHash });
    }
    const context = record.materializationContextHash;
    this.contextHash = typeof context === "string" && /^[0-9a-f]{64}$/.test(context) ? context : null;
    for (const id of readStringList(record.providerIds)) this.providerIds.add(id);
    for (const id of await this.#unrecordedIds()) this.providerIds.add(id);
    await this.persist();
  }

  async persist(): Promise<void> {
    await writeTidewellWorkspaceConfig(this.#config, OWNERSHIP_RECORD_ID, () => this.#record());
  }

  /** Whether the sync has written this value under this name. */
  proves(key: string, value: string): boolean {
    const owned = this.#values.get(key);
    if (!owned) return false;
    const hash = hashToken(value);
    return hash === owned.hash || hash === owned.replacedHash;
  }

  claimValue(key: string, value: string, stored: StoredValues): void {
    const current = stored.get(key);
    const isReplaced = current !== undefined && current !== value && this.proves(key, current);
    this.#values.set(key, {
      hash: hashToken(value),
      ...(isReplaced && { replacedHash: hashToken(current) }),
    });
  }

  /** Notes that every claimed value is stored. */
  settleValues(): void {
    for (const owned of this.#values.values()) delete owned.replacedHash;
  }

  disownValue(key: string): void {
    this.#values.delete(key);
  }

  /** Clears the record after everything was removed. */
  async clear(): Promise<void> {
    await writeTidewellWorkspaceConfig(this.#config, OWNERSHIP_RECORD_ID, () => ({
      envHashes: {},
      providerIds: [],
    }));
    this.forget();
  }

  /** Clears the record in memory only. */
  forget(): void {
    this.providerIds.clear();
    this.#values.clear();
    this.contextHash = null;
  }

  #record(): JsonRecord {
    const values = [...this.#values];
    const replaced = values.flatMap(([key, { replacedHash }]) => (replacedHash ? [[key, replacedHash]] : []));
    return {
      envHashes: Object.fromEntries(values.map(([key, { hash }]) => [key, hash])),
      providerIds: [...this.providerIds],
      ...(this.providerIds.size > 0 && this.contextHash && { materializationContextHash: this.contextHash }),
      ...(replaced.length > 0 && { replacedEnvHashes: Object.fromEntries(replaced) }),
    };
  }

  async #unrecordedIds(): Promise<string[]> {
    const { workspaces } = this.#config;
    const rows = [
      await readGlobalRuntimeOpencodeConfig(this.#config),
      ...(await Promise.all(workspaces.map(({ id }) => readRuntimeOpencodeConfig(this.#config, id)))),
    ];
    const entries = rows.flatMap((row) => Object.entries(runtimeProviderMap(row)));
    return entries.filter(([id, entry]) => isOfOwnMaking(id, entry)).map(([id]) => id);
  }
}

/**
 * Whether the sync has written an entry. Its variables show that, as their names contain the end of the provider's id.
 */
function isOfOwnMaking(id: string, entry: JsonRecord): boolean {
  if (!/^lpr_[a-z0-9]{26}$/.test(id) || typeof entry.npm !== "string" || typeof entry.id !== "string") {
    return false;
  }
  const names = readProviderEnvNames(entry);
  const scope = ownPrefix({ id });
  return names.length > 0 && names.every((name) => name.startsWith(scope));
}

function textsOf(value: unknown): Map<string, string> {
  const entries = Object.entries(isRecord(value) ? value : {});
  return new Map(entries.filter((entry): entry is [string, string] => nonBlank(entry[1]) !== undefined));
}
