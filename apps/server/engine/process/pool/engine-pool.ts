// Runs the engine processes of one server. There is usually a single one. After a change of configuration an old one
// stays beside it until its running sessions have ended, after several changes a few of them.
import { randomUUID } from "node:crypto";
import type { RefusedSettings } from "@tidewell/types/refused-settings.ts";
import { resolveOpencodeDirectory } from "../../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import type { EngineRequestFacts } from "../../calls/path.ts";
import type { EngineSpawnTemplate } from "../launcher.ts";
import { portOf } from "../registry.ts";
import { Drains, extendDrain } from "./drain.ts";
import {
  endEventLeases,
  eventForwardMode,
  observePendingRequests,
  openEventLease,
  shouldForwardEvent,
} from "./events.ts";
import { announce } from "./processes.ts";
import { Recovery } from "./recovery.ts";
import { RefusedFolders } from "./refused-folders.ts";
import { Renewal } from "./renewal.ts";
import { beginRequest } from "./requests.ts";
import { MAX_DRAINING, Rollovers } from "./rollover.ts";
import { letGoOfEndedTurn, routeRequest } from "./routing.ts";
import {
  connectionFor,
  createPoolState,
  drainingOf,
  newGeneration,
  PoolDisposedError,
  type PoolState,
  primaryOf,
  servingGeneration,
  servingOf,
} from "./state.ts";
import type {
  AdoptedEngine,
  EngineConnection,
  EngineEventForwardMode,
  EngineEventLease,
  EnginePoolHooks,
  EnginePoolSnapshot,
  EngineRoute,
  RolloverInput,
  RolloverOutcome,
} from "./types.ts";

export class EnginePool {
  readonly #pool: PoolState;
  readonly #drains: Drains;
  readonly #rollovers: Rollovers;
  readonly #renewal: Renewal;
  readonly #refusedFolders: RefusedFolders;
  readonly #recovery: Recovery;
  #disposing: Promise<void> | undefined;

  constructor(input: { config: ServerConfig; template: EngineSpawnTemplate; hooks: EnginePoolHooks }) {
    this.#pool = createPoolState(input);
    this.#drains = new Drains(this.#pool, () => this.#rollovers.retryParked());
    this.#rollovers = new Rollovers(this.#pool, this.#drains);
    this.#renewal = new Renewal(this.#pool, this.#rollovers);
    this.#refusedFolders = new RefusedFolders(this.#pool, this.#renewal);
    this.#recovery = new Recovery(this.#pool);
  }

  /** Makes the engine from the server's start the primary. That engine is recorded already. */
  adoptPrimary(engine: AdoptedEngine): void {
    const primary = newGeneration({ processFingerprint: "", ...engine, id: randomUUID(), status: "primary" });
    this.#pool.generations.push(primary);
    this.#pool.lastSpawnAt = primary.spawnedAt;
    announce(this.#pool, primary);
    this.#renewal.start();
  }

  primaryUrl(): string | null {
    return primaryOf(this.#pool)?.handle.url ?? null;
  }

  primaryProcess(): { pid: number | null; isAlive: () => boolean } | null {
    const handle = primaryOf(this.#pool)?.handle;
    return handle ? { pid: handle.pid, isAlive: () => handle.isAlive() } : null;
  }

  /** Returns the engines that serve requests, the primary first. */
  connections(): EngineConnection[] {
    return servingOf(this.#pool).map(connectionFor);
  }

  /** Whether so many old engines finish their work that the primary can't be replaced. */
  isFull(): boolean {
    return drainingOf(this.#pool).length >= MAX_DRAINING;
  }

  snapshot(): EnginePoolSnapshot {
    const generations = this.#pool.generations.flatMap(({ status, handle, spawnedAt, drainDeadline }) => {
      if (status === "dead") return [];
      const drainRemainingMs = drainDeadline === null ? null : Math.max(0, drainDeadline - Date.now());
      return [{ role: status, pid: handle.pid, port: portOf(handle.url), spawnedAt, drainRemainingMs }];
    });
    return { generations };
  }

  /** Chooses the engine for a proxied request. Returns null without a primary. */
  routeRequest(facts: EngineRequestFacts): EngineRoute | null {
    return routeRequest(this.#pool, facts);
  }

  /**
   * Notes a request that was just routed to an engine. Returns a function to call once the request is answered. Until
   * then its session counts as running, and the engine is not closed.
   */
  beginRequest({ generationId }: EngineConnection, { turn }: EngineRequestFacts): () => void {
    const generation = servingGeneration(this.#pool, generationId);
    if (!generation) return () => {};
    this.#recovery.noteRequest(generation);
    if (turn) extendDrain(generation);
    return beginRequest(generation, turn?.sessionId);
  }

  /** Prepares the engines for a turn. Called before a prompt is routed. */
  async prepareTurn(sessionId: string): Promise<void> {
    await this.#renewal.beforeTurn();
    await letGoOfEndedTurn(this.#pool, sessionId);
  }

  /** Reports that an engine has answered, whatever the status. */
  reportRequestSuccess(baseUrl: string): void {
    this.#recovery.reportSuccess(baseUrl);
  }

  /** Reports an answer with status 400, which may mean that the engine refuses the whole folder. */
  reportBadRequest(workspace: WorkspaceInfo): void {
    const directory = workspace.workspaceType === "remote" ? null : resolveOpencodeDirectory(workspace);
    if (directory) void this.#refusedFolders.examine(directory);
  }

  reportRequestFailure(baseUrl: string, error: unknown, workspace: WorkspaceInfo): void {
    this.#recovery.reportFailure(baseUrl, error, workspace);
  }

  openEventProxy(clientSignal?: AbortSignal | null): EngineEventLease {
    return openEventLease(this.#pool, clientSignal);
  }

  eventProxyCount(): number {
    return this.#pool.eventLeases.size;
  }

  eventForwardMode(generationId: string): EngineEventForwardMode {
    return eventForwardMode(this.#pool, generationId);
  }

  shouldForwardEvent(generationId: string, payload: unknown): boolean {
    return shouldForwardEvent(this.#pool, generationId, payload);
  }

  observePendingRequests(generationId: string, payload: unknown): string[] {
    return observePendingRequests(this.#pool, generationId, payload);
  }

  /** Brings the engine onto the current configuration, without interrupting running sessions. */
  requestRollover(input: RolloverInput): Promise<RolloverOutcome> {
    return this.#rollovers.request(input);
  }

  /** Whether all work in a workspace uses the user's current global file and variables. */
  isCurrentIn(workspace: WorkspaceInfo): Promise<boolean> {
    return this.#renewal.isCurrentIn(resolveOpencodeDirectory(workspace));
  }

  /** Returns the settings that prevent the replacement of an outdated or dead primary. */
  refusedSettings(): RefusedSettings | undefined {
    const primary = primaryOf(this.#pool);
    return primary ? primary.successorRefused?.refused : this.#recovery.refusedSettings;
  }

  /**
   * Replaces the primary if it is outdated. Never throws. Returns false if it is still outdated; the pool then tries
   * again.
   */
  renew(reason: string): Promise<boolean> {
    return this.#renewal.renew(reason);
  }

  /** Renews the primary in a moment, and before the next turn at the latest. */
  renewSoon(reason: string): void {
    this.#renewal.renewSoon(reason);
  }

  /** Closes every engine, including those that are just being started. */
  disposeAll(): Promise<void> {
    this.#disposing ??= this.#dispose();
    return this.#disposing;
  }

  async #dispose(): Promise<void> {
    const failures: unknown[] = [];
    this.#pool.disposal.abort(new PoolDisposedError());
    try {
      this.#pool.hooks.onDisposed?.();
    } catch (error) {
      failures.push(error);
    }
    this.#refusedFolders.dispose();
    this.#renewal.dispose();
    this.#rollovers.dispose();
    endEventLeases(this.#pool);
    failures.push(...(await this.#closeEngines()));
    // Wait for a start that is not finished: the code that started the engine closes it.
    await this.#pool.replacement.settled("primary");
    failures.push(await this.#recovery.dispose());

    const [failure, ...more] = failures.filter((entry) => entry !== undefined);
    if (more.length > 0) throw new AggregateError([failure, ...more], "Failed to close managed engines");
    if (failure !== undefined) throw failure;
  }

  async #closeEngines(): Promise<(Error | undefined)[]> {
    // Close them at the same time. An engine that hangs takes long, and a server that stops has little time.
    return Promise.all([...this.#pool.generations].map((one) => this.#drains.retire(one, "shutdown")));
  }
}
