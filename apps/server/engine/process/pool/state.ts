// Holds the state that all parts of the pool share: the engine processes, and which of them owns which session.
//
// Every engine process is a "generation". All generations share the stored sessions, so only a running turn and its
// questions are bound to one process. The ownership maps hold these bindings.
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { RefusedSettings } from "@tidewell/types/refused-settings.ts";
import type { LogAttributes } from "../../../platform/log/redaction.ts";
import type { ServerConfig } from "../../../platform/model/types.ts";
import type { EngineSpawnTemplate, ManagedEngineHandle } from "../launcher.ts";
import { computeProcessFingerprint } from "./fingerprint.ts";
import type { EngineConnection, EngineEventLease, EnginePoolHooks } from "./types.ts";

export interface EngineGeneration {
  readonly id: string;
  readonly handle: ManagedEngineHandle;
  status: "starting" | "primary" | "draining" | "dead";
  readonly spawnedAt: number;
  /** The digest of the configuration with which the process was started. */
  readonly fingerprint: string;
  /** The digest of the settings that the process reads only once, taken before its start. */
  readonly processFingerprint: string;
  /** Never set back to false: the process may have read a change that was undone since. */
  outdated: boolean;
  /**
   * The settings with which the process's replacement did not start. Another attempt would fail as well, as long as the
   * fingerprint is the same.
   */
  successorRefused?: { refused: RefusedSettings; processFingerprint: string };
  /** Folders that were rebuilt since the start, each with the digest of the settings of that moment. */
  readonly reloadedDirectories: Map<string, string>;
  /** The digest of the settings whose keys were delivered while the process could not be replaced. */
  preparedFor?: string;
  registryId: string | null;
  trustedIdentity: string | null;
  /** The time when a draining engine that stays silent is ended. */
  drainDeadline: number | null;
  /** True if the last answer about running sessions was unreadable, and the log says so already. */
  activityUnclear: boolean;
  /** Requests that the engine has not answered yet. Event streams don't count. */
  readonly requests: Set<EngineRequestUnderWay>;
  /** Sessions whose prompts the engine has recently answered, with the time of the answer. */
  readonly promptAnswers: Map<string, number>;
  /** All sessions that ran on the engine since it began to drain. Their last events always reach the clients. */
  readonly drainedSessions: Set<string>;
  /** Set once the process is being ended. Resolves with the failure if it would not end. */
  closing?: Promise<Error | undefined>;
}

export interface EngineRequestUnderWay {
  /** The session in which the request begins a turn, if it does. */
  promptedSession: string | undefined;
  onAnswered?: () => void;
}

export interface PoolState {
  readonly config: ServerConfig;
  readonly template: EngineSpawnTemplate;
  readonly hooks: EnginePoolHooks;
  /** Fires when the pool is disposed. Code that has waited for something checks this before it continues. */
  readonly disposal: AbortController;
  /**
   * Lets only one replacement of the primary run at a time, either for a new configuration or because the old engine is
   * dead. So there is never a second primary.
   */
  readonly replacement: KeyedChain<"primary">;
  /** The engines in the order of their starts. At most one is the primary. */
  readonly generations: EngineGeneration[];
  readonly sessionOwners: Map<string, string>;
  /** The engines that own waiting permission and question requests, by request. */
  readonly requestOwners: Map<string, string>;
  /** The running sessions of a draining engine, as last seen. */
  readonly activeSessions: Map<string, Set<string>>;
  /** The event streams of clients. */
  readonly eventLeases: Map<AbortController, EngineEventLease>;
  /** The time when the last engine was started for a new configuration. */
  lastSpawnAt: number;
}

export class PoolDisposedError extends Error {
  constructor() {
    super("The engine pool is disposed");
    this.name = "PoolDisposedError";
  }
}

export function createPoolState(input: Pick<PoolState, "config" | "template" | "hooks">): PoolState {
  return {
    ...input,
    disposal: new AbortController(),
    replacement: new KeyedChain(),
    generations: [],
    sessionOwners: new Map(),
    requestOwners: new Map(),
    activeSessions: new Map(),
    eventLeases: new Map(),
    lastSpawnAt: 0,
  };
}

export function newGeneration(
  input: Pick<
    EngineGeneration,
    "id" | "handle" | "status" | "fingerprint" | "processFingerprint" | "registryId" | "trustedIdentity"
  >,
): EngineGeneration {
  return {
    ...input,
    spawnedAt: Date.now(),
    outdated: false,
    reloadedDirectories: new Map(),
    drainDeadline: null,
    activityUnclear: false,
    requests: new Set(),
    promptAnswers: new Map(),
    drainedSessions: new Set(),
  };
}

export function primaryOf(pool: PoolState): EngineGeneration | undefined {
  return pool.generations.find(({ status }) => status === "primary");
}

/** Returns the old engines that still finish their work. */
export function drainingOf(pool: PoolState): EngineGeneration[] {
  return pool.generations.filter(({ status }) => status === "draining");
}

/** Returns the engines that serve requests, the primary first. */
export function servingOf(pool: PoolState): EngineGeneration[] {
  const primary = primaryOf(pool);
  return primary ? [primary, ...drainingOf(pool)] : drainingOf(pool);
}

/** Whether the user's settings have changed since the process read them, so that only a new process would use them. */
export async function isOutdated(pool: PoolState, generation: EngineGeneration): Promise<boolean> {
  const current = await computeProcessFingerprint(pool.template);
  generation.outdated ||= generation.processFingerprint !== current;
  return generation.outdated;
}

/** Finds the generation with this id, if it serves requests. */
export function servingGeneration(pool: PoolState, id: string | undefined): EngineGeneration | undefined {
  return servingOf(pool).find((generation) => generation.id === id);
}

export function connectionFor(generation: EngineGeneration): EngineConnection {
  const { url, username, password } = generation.handle;
  const role = generation.status === "draining" ? "draining" : "primary";
  return { generationId: generation.id, role, baseUrl: url, username, password };
}

/** Sets the running sessions of a generation. From now on it owns these sessions and no others. */
export function setActiveSessions(
  pool: PoolState,
  generation: EngineGeneration,
  ids: Iterable<string>,
): void {
  const active = new Set(ids);
  pool.activeSessions.set(generation.id, active);
  forgetOwned(pool.sessionOwners, generation);
  for (const session of active) {
    pool.sessionOwners.set(session, generation.id);
    generation.drainedSessions.add(session);
  }
}

/** Forgets what a generation owns. Requests for its sessions then go to the primary. */
export function forgetOwnership(pool: PoolState, generation: EngineGeneration): void {
  pool.activeSessions.delete(generation.id);
  forgetOwned(pool.sessionOwners, generation);
  forgetOwned(pool.requestOwners, generation);
}

function forgetOwned(owners: Map<string, string>, generation: EngineGeneration): void {
  for (const [id, owner] of owners) if (owner === generation.id) owners.delete(id);
}

/** The most requests and sessions to remember, as the lists are read for as long as the server runs. */
const MAX_REMEMBERED_OWNERS = 200;

export function rememberOwner(owners: Map<string, string>, id: string, generationId: string): void {
  owners.delete(id);
  owners.set(id, generationId);
  if (owners.size <= MAX_REMEMBERED_OWNERS) return;
  // Remove only this engine's oldest entry. Those of another engine say what still runs there.
  const oldest = [...owners].find(([, owner]) => owner === generationId)?.[0];
  if (oldest !== undefined) owners.delete(oldest);
}

export function log(
  pool: PoolState,
  level: "info" | "warn" | "error",
  message: string,
  attributes?: LogAttributes,
): void {
  pool.hooks.logger?.log(level, message, attributes);
}
