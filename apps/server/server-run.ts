// The whole server with its engine, from the configuration to the last release: what the program and the
// in-process start have in common.

import { stopTaskRecovery } from "./engine/recovery/index.ts";
import { syncAllWorkspacesRuntimeMcpToEngine } from "./engine/sync/mcp/mcp-refresh-queue.ts";
import { ManagedEngine } from "./managed-engine.ts";
import { registerBuiltinMcp } from "./mcp/entries/builtin-mcp.ts";
import { errorMessage } from "./platform/base/errors.ts";
import type { ServerLogger } from "./platform/log/logger.ts";
import type { ServerConfig } from "./platform/model/types.ts";
import { findManagedEngineWorkspace } from "./platform/model/workspace-records.ts";
import { migrateWorkspaceRuntimeConfigToEngineGlobal } from "./platform/store/engine-config.ts";
import { type ServerHandle, startServer } from "./start-server.ts";
import { ensureLocalWorkspaceFiles } from "./workspace/records/files.ts";

export interface ServerRunOptions {
  logger: ServerLogger;
  /** Launch and own an engine, unless the configuration names one that runs already. */
  manageEngine: boolean;
  opencodeBin?: string | undefined;
  opencodeCwd?: string | undefined;
  /** Said when a failed start could not be cleaned up either. */
  incompleteCleanupMessage: string;
}

export class ServerRun {
  readonly #config: ServerConfig;
  readonly #options: ServerRunOptions;
  readonly #stopRequested = new AbortController();
  #starting: Promise<void> | undefined;
  #stopping: Promise<void> | undefined;
  #server: ServerHandle | undefined;
  #engine: ManagedEngine | undefined;

  constructor(config: ServerConfig, options: ServerRunOptions) {
    this.#config = config;
    this.#options = options;
  }

  get engine(): ManagedEngine | undefined {
    return this.#engine;
  }

  /** Resolves when the server is ready. A start that fails, or is stopped, leaves nothing behind. */
  async start(): Promise<void> {
    this.#starting = this.#start();
    try {
      await this.#starting;
    } catch (failure) {
      try {
        await this.stop();
      } catch (stopFailure) {
        throw new AggregateError([failure, stopFailure], this.#options.incompleteCleanupMessage);
      }
      throw failure;
    }
  }

  /** One release, however often it is asked for; also in the middle of a start. */
  stop(): Promise<void> {
    this.#stopping ??= this.#release();
    return this.#stopping;
  }

  async #start(): Promise<void> {
    const config = this.#config;
    const { logger, manageEngine, opencodeBin: bin, opencodeCwd: cwd } = this.#options;
    if (!config.readOnly) {
      await ensureLocalWorkspaceFiles(config.workspaces);
      await migrateWorkspaceRuntimeConfigToEngineGlobal(config);
      await registerBuiltinMcp(config);
    }
    const { signal } = this.#stopRequested;
    signal.throwIfAborted();
    const launches = manageEngine && !config.opencodeBaseUrl;
    const workspace = launches ? findManagedEngineWorkspace(config.workspaces) : undefined;
    this.#server = await startServer(config, { deferManagedEngineStartup: workspace !== undefined });
    signal.throwIfAborted();
    if (!workspace) return;

    this.#engine = new ManagedEngine(config, { workspace, bin, cwd, logger, signal });
    await this.#engine.launch();
    await this.#server.completeManagedEngineStartup();
    signal.throwIfAborted();
    syncAllWorkspacesRuntimeMcpToEngine(config).catch((error) => {
      logger.log("error", "Startup MCP synchronization crashed.", {
        "mcp.trigger": "startup",
        "mcp.failure.message": errorMessage(error),
      });
    });
  }

  async #release(): Promise<void> {
    this.#stopRequested.abort(new Error("The server was stopped while it started"));
    await this.#starting?.catch(() => {});
    const failures: unknown[] = [];
    const attempt = async (step: () => unknown) => {
      try {
        await step();
      } catch (error) {
        failures.push(error);
      }
    };
    // First, while the engine still runs: recovery notes which conversations are under way.
    await attempt(() => stopTaskRecovery(this.#config));
    failures.push(...((await this.#engine?.release()) ?? []));
    await attempt(() => this.#server?.stop());
    await attempt(() => this.#engine?.stopFileRefresh());
    if (failures.length === 1) throw failures[0];
    if (failures.length > 1) throw new AggregateError(failures, "Failed to stop embedded TideWell server");
  }
}
