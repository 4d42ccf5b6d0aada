// Types that the engine pool shares with the rest of the server.

import type { Transport } from "@tidewell/base/transports.ts";
import type { ServerLogger } from "../../../platform/log/logger.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import type { EngineSpawnTemplate, ManagedEngineHandle } from "../launcher.ts";

/** How to reach one live engine process. Each process has its own credentials, so read them again for every use. */
export interface EngineConnection {
  generationId: string;
  role: "primary" | "draining";
  baseUrl: string;
  username: string;
  password: string;
}

export interface EngineRoute {
  target: EngineConnection;
  /** The engines that get the request next, one after another, as long as the answer is 404. */
  fallbacks: EngineConnection[];
}

/** Connects a client's event stream with the engines that were live when it was opened. */
export interface EngineEventLease {
  signal: AbortSignal;
  release(): void;
  /**
   * Called when another engine has become the primary. Without this function the stream ends, and the client opens a
   * new one.
   */
  onPromotion?: () => void;
}

/** How to treat an engine's events: pass all of them unread, choose by content, or pass none. */
export type EngineEventForwardMode = "forward" | "filter" | "drop";

export interface EnginePoolSnapshot {
  generations: {
    role: "starting" | "primary" | "draining";
    pid: number | null;
    port: number | null;
    spawnedAt: number;
    drainRemainingMs: number | null;
  }[];
}

export interface RolloverInput {
  /** A short name of the reason, for the log. */
  reason: string;
  workspace: WorkspaceInfo;
  /**
   * True if a person asked for it. The request is then neither skipped as unchanged nor delayed after a recent start.
   */
  manual?: boolean;
  /** Whether a reload in place waits for the MCP entries to be registered again; default true. */
  awaitPostRefreshSync?: boolean;
  /**
   * True if only a new process will do, as the configuration file doesn't show the change. While too many old engines
   * finish their work, none can be started. The outcome is "coalesced" then, and the caller asks again.
   */
  forceStandby?: boolean;
  /** True if settings should be tried with which no process has started. A file that they name may exist by now. */
  triesRefused?: boolean;
}

export type RolloverOutcome =
  | { action: "skipped"; reason: "disposed" | "unchanged" }
  | { action: "reloaded_in_place" }
  | { action: "coalesced" }
  | { action: "rolled_over"; generationId: string; drainingSessions: number };

/** Whether the engine now uses the requested change. Otherwise the change is still to be made. */
export function rolloverOutcomeApplied(outcome: RolloverOutcome): boolean {
  return outcome.action === "reloaded_in_place" || outcome.action === "rolled_over";
}

/** An engine that is about to serve, or has just begun to. */
export interface EngineStandbyTarget {
  workspace: WorkspaceInfo;
  generationId: string;
  baseUrl: string;
  username: string;
  password: string;
}

export interface TrustedEngine {
  baseUrl: string;
  identity: string;
  isAlive: () => boolean;
}

/** The engine from the server's start, which is recorded and registered as trusted. */
export interface AdoptedEngine {
  handle: ManagedEngineHandle;
  fingerprint: string;
  /** Taken before the engine's start. */
  processFingerprint?: string;
  registryId: string | null;
  trustedIdentity: string | null;
}

export interface EnginePoolHooks {
  writeRuntimeConfigFile(config: ServerConfig): Promise<unknown>;
  /** Whether turns run in the workspace's folder. A failure counts as busy. */
  engineBusy(config: ServerConfig, workspace: WorkspaceInfo): Promise<boolean>;
  /** Resolves once the engine has disposed of the workspace's instance, to build a new one. */
  reloadInPlace(
    config: ServerConfig,
    workspace: WorkspaceInfo,
    options: { awaitPostRefreshSync: boolean },
  ): Promise<unknown>;
  postRefreshSync(config: ServerConfig, workspace: WorkspaceInfo): Promise<unknown>;
  /**
   * Delivers the managed provider credentials. A standby must have them before it serves. The replacement of a dead
   * engine serves at once, and gets them a little later.
   */
  prepareStandby?(config: ServerConfig, standby: EngineStandbyTarget): Promise<unknown>;
  registerTrusted(config: ServerConfig, engine: TrustedEngine): void;
  clearTrusted(config: ServerConfig, identity: string): void;
  /** Called when a serving process has ended unexpectedly, or hung and was ended. Its turns were interrupted. */
  onLost?(): void;
  onDisposed?(): void;
  logger?: ServerLogger;

  // Replaced in tests. The defaults use real processes, clocks and connections.
  spawn?(template: EngineSpawnTemplate): Promise<ManagedEngineHandle>;
  waitForHealthy?(handle: ManagedEngineHandle): Promise<unknown>;
  /** The clock of the recovery of dead engines, in milliseconds. */
  now?(): number;
  schedule?(operation: () => void, delayMs: number): NodeJS.Timeout;
  fetch?: Transport;
}
