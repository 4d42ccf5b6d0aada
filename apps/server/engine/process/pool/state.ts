// The record that all parts of the pool work on: the engine processes, and who owns which session.
//
// Every engine process is a "generation". All of them share the stored sessions, so only a running turn and
// the questions it asks are bound to one process. That binding is what the ownership maps hold.
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { RefusedSettings } from "@tidewell/types/refused-settings.ts";
import type { LogAttributes } from "../../../platform/log/redaction.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import type { EngineSpawnTemplate, ManagedEngineHandle } from "../launcher.ts";
import { computeProcessFingerprint } from "./fingerprint.ts";
import type { EngineConnection, EngineEventLease, EnginePoolHooks } from "./types.ts";

export interface EngineGeneration {
  readonly id: string;
  readonly handle: ManagedEngineHandle;
  status: "starting" | "primary" | "draining" | "dead";
  readonly spawnedAt: number;
  /** The configuration that the process was started on. */
  readonly fingerprint: string;
  /** What it reads only once, as that was before its start. */
  readonly processFingerprint: string;
  /** For good: it may have read a change that was taken back since. */
  outdated: boolean;
  /** On these the process that was to replace it did not start, and the next one won't. */
  successorRefused?: { refused: RefusedSettings; processFingerprint: string };
  /** Directories that were rebuilt since, and on which configuration. */
  readonly reloadedDirectories: Map<string, string>;
  registryId: string | null;
  trustedIdentity: string | null;
  /** When a draining engine that stays silent is given up. */
  drainDeadline: number | null;
  /** Its last answer about running sessions could not be read, which is in the log already. */
  activityUnclear: boolean;
  /** Sent to it and not answered yet; event streams don't count. */
  readonly requests: Set<EngineRequestUnderWay>;
  /** Sessions whose prompts it has answered recently, and when. */
  readonly promptAnswers: Map<string, number>;
  /** All sessions that ran on it since it began to drain: their last events reach the clients in any case. */
  readonly drainedSessions: Set<string>;
  /** Set once the process is being ended; yields the failure when it would not end. */
  closing?: Promise<Error | undefined>;
}

export interface EngineRequestUnderWay {
  /** The session in which the request begins a turn. */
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
   * Replacing the primary is done by one at a time, be it for a new configuration or because the old one is
   * dead: there is never a second primary.
   */
  readonly replacement: KeyedChain<"primary">;
  /** In the order in which they came. At most one is primary and one draining. */
  readonly generations: EngineGeneration[];
  readonly sessionOwners: Map<string, string>;
  /** The owners of waiting permission and question requests. */
  readonly requestOwners: Map<string, string>;
  /** What runs on a draining generation, as last seen. */
  readonly activeSessions: Map<string, Set<string>>;
  /** One for each client that follows events. */
  readonly eventLeases: Map<AbortController, EngineEventLease>;
  /** When the last engine was started for a configuration. */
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

export function drainingOf(pool: PoolState): EngineGeneration | undefined {
  return pool.generations.find(({ status }) => status === "draining");
}

/** Whether only a new process would work by what the user has set. */
export async function isOutdated(pool: PoolState, generation: EngineGeneration): Promise<boolean> {
  const current = await computeProcessFingerprint(pool.template);
  generation.outdated ||= generation.processFingerprint !== current;
  return generation.outdated;
}

/** The generation of that id, if it serves requests. */
export function servingGeneration(pool: PoolState, id: string | undefined): EngineGeneration | undefined {
  return [primaryOf(pool), drainingOf(pool)].find((generation) => generation && generation.id === id);
}

export function connectionFor(generation: EngineGeneration): EngineConnection {
  const { url, username, password } = generation.handle;
  const role = generation.status === "draining" ? "draining" : "primary";
  return { generationId: generation.id, role, baseUrl: url, username, password };
}

/** Requests carry copies of the workspace, which name the engine that was the primary when they were made. */
export function currentRecord({ config }: PoolState, workspace: WorkspaceInfo): WorkspaceInfo {
  return config.workspaces.find(({ id }) => id === workspace.id) ?? workspace;
}

/** Takes down what runs on a generation; its sessions belong to it from now on, and no others. */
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

/** From now on the sessions and requests of a generation go to the primary. */
export function forgetOwnership(pool: PoolState, generation: EngineGeneration): void {
  pool.activeSessions.delete(generation.id);
  forgetOwned(pool.sessionOwners, generation);
  forgetOwned(pool.requestOwners, generation);
}

function forgetOwned(owners: Map<string, string>, generation: EngineGeneration): void {
  for (const [id, owner] of owners) if (owner === generation.id) owners.delete(id);
}

/** Of what was once seen to wait on an engine, the latest: the lists are read for as long as the server runs. */
const MAX_REMEMBERED_OWNERS = 200;

export function rememberOwner(owners: Map<string, string>, id: string, generationId: string): void {
  owners.delete(id);
  owners.set(id, generationId);
  if (owners.size <= MAX_REMEMBERED_OWNERS) return;
  // Another engine's entries are not in the way: they say what still runs there.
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
