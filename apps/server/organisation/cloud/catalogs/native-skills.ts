// Updates the second-generation engine's copy of the organisation's skills. There are none without a signed-in member
// or after a failed read, and never those of an earlier account.
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { hashToken } from "@tidewell/base/digests.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { isRecord, nonBlank } from "@tidewell/base/values.ts";
import {
  type CloudNativeSkillState,
  type CloudNativeSkillSync,
  CloudNativeSkillSyncError,
  cloudSkillsFolder,
  emptyCloudNativeSkillState,
} from "../../../engine/v2/cloud-skills.ts";
import type { ServerConfig } from "../../../platform/model/types.ts";
import { readGlobalRuntimeMcpConfig } from "../../../platform/store/engine-config.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "../contracts.ts";
import { authorizationHeader } from "../entry/desired-config.ts";
import { materializeCloudNativeSkills } from "./native-skill-files.ts";
import { fetchCloudNativeSkills } from "./native-skill-source.ts";
import { SkillBodies } from "./skill-bodies.ts";

export interface CloudNativeSkillSyncOptions {
  /** The folder with a subfolder for each engine, which is removed with its whole content. */
  root: string;
  readCloudConfig: () => Promise<unknown>;
  register: (directory: string | null) => Promise<void>;
  fetcher?: Transport;
}

const MAX_ATTEMPTS = 3;

export function createCloudNativeSkillSync(options: CloudNativeSkillSyncOptions): CloudSkillSynchronizer {
  return new CloudSkillSynchronizer(options);
}

/** Makes the synchronisation for a server, with the cloud's entry that all workspaces share. */
export function createServerCloudSkillSync(
  config: ServerConfig,
  options: Pick<CloudNativeSkillSyncOptions, "root" | "register">,
): CloudNativeSkillSync {
  const readCloudConfig = () => readGlobalRuntimeMcpConfig(config, TIDEWELL_CLOUD_MCP_NAME);
  return createCloudNativeSkillSync({ ...options, readCloudConfig });
}

/**
 * Removes all skills at a sign-out. The engine that would remove them may be off, and another server's engine may still
 * get some.
 */
export async function removeCloudSkills(config: ServerConfig): Promise<void> {
  await rm(cloudSkillsFolder(config), { recursive: true, force: true, maxRetries: 3 });
}

/** Returns a digest of endpoint and credential, or null when one of them is missing. */
export function cloudNativeSkillScopeKey(config: unknown): string | null {
  if (!isRecord(config) || config.enabled === false) return null;
  const { url } = config;
  const authorization = authorizationHeader(config);
  if (typeof url !== "string" || !/^https?:\/\//.test(url) || !nonBlank(authorization)) return null;
  return hashToken(`${url}\n${authorization}`).slice(0, 16);
}

class CloudSkillSynchronizer implements CloudNativeSkillSync {
  readonly #options: CloudNativeSkillSyncOptions;
  readonly #tasks = new KeyedChain();
  /** Increased with every change of account or engine. Work that began before the change has no effect. */
  #generation = 0;
  #registered: string | null = null;
  /** The folder of the present engine. */
  #folder: string;
  #activeScope: string | null = null;
  #state = emptyCloudNativeSkillState();
  /** The texts of the account that was last used. */
  #bodies: { scope: string | null; read: SkillBodies } | undefined;

  constructor(options: CloudNativeSkillSyncOptions) {
    this.#options = options;
    this.#folder = join(options.root, "none");
  }

  current(): CloudNativeSkillState {
    return this.#state;
  }

  generation(): number {
    return this.#generation;
  }

  async sync(): Promise<CloudNativeSkillState> {
    for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
      const state = await this.#enqueue(() => this.#attempt());
      if (state) return state;
    }
    throw new CloudNativeSkillSyncError(
      "cloud_skill_sync_stale",
      "TideWell Cloud configuration kept changing during skill synchronization",
    );
  }

  invalidate(): Promise<void> {
    this.#generation += 1;
    return this.#enqueue(() => this.#clear());
  }

  async reconcileScope(): Promise<void> {
    const scope = cloudNativeSkillScopeKey(await this.#options.readCloudConfig());
    if (scope !== this.#activeScope) await this.invalidate();
  }

  reset(engineId: string): Promise<void> {
    this.#generation += 1;
    return this.#enqueue(async () => {
      this.#registered = null;
      await this.#clear();
      this.#folder = join(this.#options.root, engineId);
    });
  }

  #enqueue<T>(task: () => Promise<T>): Promise<T> {
    return this.#tasks.run("skills", task);
  }

  /** Updates the skills. Returns undefined if the account or the engine changed meanwhile. */
  async #attempt(): Promise<CloudNativeSkillState | undefined> {
    const generation = this.#generation;
    const isStale = () => generation !== this.#generation;
    const cloud = await this.#options.readCloudConfig();
    if (isStale()) return undefined;
    const scope = cloudNativeSkillScopeKey(cloud);
    this.#activeScope = scope;
    if (!isRecord(cloud) || scope === null) {
      this.#bodies = undefined;
      await this.#clear();
      return this.#state;
    }

    if (this.#bodies?.scope !== scope) this.#bodies = { scope, read: new SkillBodies() };
    const reading = fetchCloudNativeSkills(cloud, this.#options.fetcher, this.#bodies.read);
    const bodies = await reading.catch(async (error) => {
      if (isStale()) return undefined;
      await this.#clear();
      throw error instanceof CloudNativeSkillSyncError ? error : transportUnavailable();
    });
    if (!bodies || isStale()) return undefined;
    const state = await materializeCloudNativeSkills(this.#folder, scope, bodies);
    if (isStale()) return undefined;
    await this.#register(state.root);
    if (isStale()) return undefined;
    this.#state = state;
    return state;
  }

  async #register(directory: string | null): Promise<void> {
    if (directory === this.#registered) return;
    await this.#options.register(directory);
    this.#registered = directory;
  }

  /** Removes the skills. The files are removed even if the engine can't be told. */
  async #clear(): Promise<void> {
    this.#state = emptyCloudNativeSkillState();
    this.#activeScope = null;
    try {
      await this.#register(null);
    } finally {
      await rm(this.#folder, { recursive: true, force: true });
    }
  }
}

/** Makes the error. Its cause is left out, as the cause's text may quote what was sent. */
function transportUnavailable(): CloudNativeSkillSyncError {
  return new CloudNativeSkillSyncError(
    "cloud_skill_session_failed",
    "TideWell Cloud skill transport is unavailable",
  );
}
