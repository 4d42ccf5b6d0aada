// What the rest of the server and the engine pool agree on.

import type { Transport } from "@tidewell/base/transports.ts";
import type { ServerLogger } from "../../../platform/log/logger.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import type { EngineSpawnTemplate, ManagedEngineHandle } from "../launcher.ts";

/** How to reach one live engine process. Each has its own credentials: read them again for every use. */
export interface EngineConnection {
  generationId: string;
  role: "primary" | "draining";
  baseUrl: string;
  username: string;
  password: string;
}

export interface EngineRoute {
  target: EngineConnection;
  /** Where the request is repeated once when the target answers 404. */
  fallback: EngineConnection | null;
}

/** Ties one client's event stream to the engines that were live when it was opened. */
export interface EngineEventLease {
  signal: AbortSignal;
  release(): void;
  /** Called when another engine has become the primary. Who doesn't listen loses the stream, and opens a new one. */
  onPromotion?: () => void;
}

/** What a client sees of an engine's events: all of them unread, a choice by content, or none. */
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
  /** Short tag of the trigger, for the log. */
  reason: string;
  workspace: WorkspaceInfo;
  /** Somebody asked for it: neither skipped as unchanged nor held back after a recent start. */
  manual?: boolean;
  /** Whether a reload in place waits for the MCP entries to be registered again; default true. */
  awaitPostRefreshSync?: boolean;
  /**
   * Something changed that the configuration file does not show: only a new process will do. There is none while an
   * old engine finishes its work; the answer is "coalesced" then, and the caller asks again.
   */
  forceStandby?: boolean;
  /** Also tries settings on which no process has started: a file that they name may be there by now. */
  triesRefused?: boolean;
}

export type RolloverOutcome =
  | { action: "skipped"; reason: "disposed" | "unchanged" }
  | { action: "reloaded_in_place" }
  | { action: "coalesced" }
  | { action: "rolled_over"; generationId: string; drainingSessions: number };

/** Whether the engine now reads what the request was about; otherwise that is still to be done. */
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

/** The engine that the server's start has launched, recorded and registered as trusted. */
export interface AdoptedEngine {
  handle: ManagedEngineHandle;
  fingerprint: string;
  /** Taken before its start. */
  processFingerprint?: string;
  registryId: string | null;
  trustedIdentity: string | null;
}

export interface EnginePoolHooks {
  writeRuntimeConfigFile(config: ServerConfig): Promise<unknown>;
  /** A failure counts as busy. */
  engineBusy(config: ServerConfig, workspace: WorkspaceInfo): Promise<boolean>;
  /** Resolves once the workspace's part of the engine has been torn down, to be rebuilt. */
  reloadInPlace(
    config: ServerConfig,
    workspace: WorkspaceInfo,
    options: { awaitPostRefreshSync: boolean },
  ): Promise<unknown>;
  postRefreshSync(config: ServerConfig, workspace: WorkspaceInfo): Promise<unknown>;
  /**
   * Delivers the managed provider credentials. A standby that did not get them never serves; the replacement
   * of a dead engine gets them while it serves already.
   */
  prepareStandby?(config: ServerConfig, standby: EngineStandbyTarget): Promise<unknown>;
  registerTrusted(config: ServerConfig, engine: TrustedEngine): void;
  clearTrusted(config: ServerConfig, identity: string): void;
  /** A process that served has ended without the pool's doing, or hung and was ended: its turns are cut. */
  onLost?(): void;
  onDisposed?(): void;
  logger?: ServerLogger;

  // The world outside; the defaults are the real one.
  spawn?(template: EngineSpawnTemplate): Promise<ManagedEngineHandle>;
  waitForHealthy?(handle: ManagedEngineHandle): Promise<unknown>;
  /** The clock of the recovery of dead engines, in milliseconds. */
  now?(): number;
  schedule?(operation: () => void, delayMs: number): NodeJS.Timeout;
  fetch?: Transport;
}
