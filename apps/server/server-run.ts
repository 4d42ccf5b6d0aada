// Runs the whole server with its engine, from the configuration to the last release. Both the program and the
// in-process start use it.

import { join } from "node:path";
import { sleep } from "@tidewell/base/deadline.ts";
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { removeLeftOverFiles } from "@tidewell/base/left-over-files.ts";
import { describeStartFailure } from "./core/start-failure.ts";
import { startWarnings } from "./core/start-warnings.ts";
import { expectEngine, noteLaunchFailure } from "./engine/process/expected-engine.ts";
import type { EngineVariables } from "./engine/process/launcher.ts";
import { minSpawnIntervalMs } from "./engine/process/pool/tunables.ts";
import { noteEnginesEnded, stopTaskRecovery } from "./engine/recovery/index.ts";
import { syncAllWorkspacesRuntimeMcpToEngine } from "./engine/sync/mcp/mcp-refresh-queue.ts";
import { engineV2StateFolder } from "./engine/v2/cloud-skills.ts";
import { undoInterruptedInstallations } from "./extensions/plugins/install.ts";
import { ManagedEngine } from "./managed-engine.ts";
import { registerBuiltinMcp } from "./mcp/entries/builtin-mcp.ts";
import { tokenExchanges } from "./mcp/managed/token-exchanges.ts";
import { migrateTidewellCloudMcpRuntimeConfig } from "./organisation/cloud/stored-entry.ts";
import type { ServerLogger } from "./platform/log/logger.ts";
import type { ServerConfig, WorkspaceInfo } from "./platform/model/types.ts";
import { findManagedEngineWorkspace } from "./platform/model/workspace-records.ts";
import { migrateWorkspaceRuntimeConfigToEngineGlobal } from "./platform/store/engine-config.ts";
import { stateFolders } from "./platform/store/left-over-files.ts";
import { type ServerHandle, startServer } from "./start-server.ts";
import { removeLeftOversInWorkspaces } from "./workspace/files/left-over-files.ts";
import { prepareLocalWorkspaceFolders } from "./workspace/records/folder.ts";

export interface ServerRunOptions {
  logger: ServerLogger;
  /** True if the server launches and owns an engine. An engine that the configuration names is used instead. */
  manageEngine: boolean;
  opencodeBin?: string;
  opencodeCwd?: string;
  engineVariables?: EngineVariables;
  /** True if the caller has ended engines that an earlier run had left behind. */
  endedLeftEngines?: boolean;
  /** The error message when a failed start could not be cleaned up either. */
  incompleteCleanupMessage: string;
}

const LEAST_RETRY_MS = 1000;

export class ServerRun {
  readonly #config: ServerConfig;
  readonly #options: ServerRunOptions;
  readonly #stopRequested = new AbortController();
  #starting: Promise<void> | undefined;
  #stopping: Promise<void> | undefined;
  #server: ServerHandle | undefined;
  #engine: ManagedEngine | undefined;
  #lateLaunch: Promise<void> | undefined;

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
      // Clean up only now: nothing depends on it, and the start has enough to do.
      if (!this.#config.readOnly) void this.#cleanWorkspaces();
    } catch (failure) {
      try {
        await this.stop();
      } catch (stopFailure) {
        throw new AggregateError([failure, stopFailure], this.#options.incompleteCleanupMessage);
      }
      throw failure;
    }
  }

  /** Stops the server, also in the middle of a start. All calls share one release. */
  stop(): Promise<void> {
    this.#stopping ??= this.#release();
    return this.#stopping;
  }

  async #start(): Promise<void> {
    const config = this.#config;
    for (const warning of await startWarnings(config)) this.#options.logger.log("warn", warning);
    if (!config.readOnly) {
      // Include the second generation's folder: it holds the settings of its providers, with their keys.
      await removeLeftOverFiles([...stateFolders(config), join(engineV2StateFolder(config), "config")]);
      await prepareLocalWorkspaceFolders(config);
      await this.#migrateCloudEntry();
      await migrateWorkspaceRuntimeConfigToEngineGlobal(config);
      await registerBuiltinMcp(config);
      await undoInterruptedInstallations(config);
    }
    const { signal } = this.#stopRequested;
    signal.throwIfAborted();
    const launches = this.#options.manageEngine && !config.opencodeBaseUrl;
    const workspace = launches ? findManagedEngineWorkspace(config.workspaces) : undefined;
    expectEngine(config, workspace !== undefined);
    this.#server = await startServer(config, {
      deferManagedEngineStartup: workspace !== undefined,
      ...(launches && !workspace && { onWorkspacesChanged: () => this.#launchWithFirstWorkspace() }),
    });
    if (this.#options.endedLeftEngines)
      for (const engine of ["v1", "v2"] as const) noteEnginesEnded(config, engine);
    signal.throwIfAborted();
    if (!workspace) return;

    await this.#launch(workspace);
    await this.#server.completeManagedEngineStartup();
    signal.throwIfAborted();
    this.#syncMcp();
  }

  /**
   * Updates the cloud's entry. If another server was stopped in the midst of a change, the file is busy. The start goes
   * on then, as refreshes migrate the entry too.
   */
  async #migrateCloudEntry(): Promise<void> {
    try {
      await migrateTidewellCloudMcpRuntimeConfig(this.#config);
    } catch (error) {
      if (errorCode(error) !== "file_busy") throw error;
      this.#options.logger.log("warn", errorMessage(error));
    }
  }

  async #cleanWorkspaces(): Promise<void> {
    await removeLeftOversInWorkspaces(this.#config, this.#stopRequested.signal).catch((error) =>
      this.#options.logger.log(
        "warn",
        `Interrupted writes could not be cleared away: ${errorMessage(error)}`,
      ),
    );
  }

  async #launch(workspace: WorkspaceInfo): Promise<void> {
    const { logger, opencodeBin: bin, opencodeCwd: cwd, engineVariables: variables } = this.#options;
    const { signal } = this.#stopRequested;
    this.#engine = new ManagedEngine(this.#config, { workspace, bin, cwd, variables, logger, signal });
    await this.#engine.launch();
  }

  #syncMcp(): void {
    syncAllWorkspacesRuntimeMcpToEngine(this.#config).catch((error) => {
      this.#options.logger.log("error", "Startup MCP synchronization crashed.", {
        "mcp.trigger": "startup",
        "mcp.failure.message": errorMessage(error),
      });
    });
  }

  /**
   * Launches the engine once a server that started without a folder for it has one. The server counts as ready already.
   */
  #launchWithFirstWorkspace(): void {
    if (!findManagedEngineWorkspace(this.#config.workspaces)) return;
    this.#lateLaunch ??= this.#launchUntilItServes().finally(() => {
      if (!this.#engine?.pool) this.#lateLaunch = undefined;
    });
  }

  async #launchUntilItServes(): Promise<void> {
    const config = this.#config;
    const { signal } = this.#stopRequested;
    while (!signal.aborted) {
      const workspace = findManagedEngineWorkspace(config.workspaces);
      expectEngine(config, workspace !== undefined);
      if (!workspace) return;
      try {
        await this.#launch(workspace);
        this.#syncMcp();
        return;
      } catch (error) {
        if (signal.aborted) return;
        noteLaunchFailure(config, describeStartFailure(error, config));
        await this.#engine?.release();
        this.#engine?.stopFileRefresh();
        this.#options.logger.log("error", "The engine could not be started; it will be tried again.", {
          "engine.start.failure": errorMessage(error),
        });
        await sleep(Math.max(LEAST_RETRY_MS, minSpawnIntervalMs()), signal);
      }
    }
  }

  async #release(): Promise<void> {
    this.#stopRequested.abort(new Error("The server was stopped while it started"));
    await this.#starting?.catch(() => {});
    await this.#lateLaunch;
    // Don't wait here: the exchanges end beside all other steps, and the server's own stop waits for them.
    void tokenExchanges(this.#config).stop();
    const failures = [
      // Stop recovery first, while the engine still runs, as recovery notes which conversations are running.
      ...(await failureOf(() => stopTaskRecovery(this.#config))),
      // Stop engine and server at the same time, as either may take seconds.
      ...(await Promise.all([this.#engine?.release() ?? [], failureOf(() => this.#server?.stop())])).flat(),
    ];
    this.#engine?.stopFileRefresh();
    if (failures.length === 1) throw failures[0];
    if (failures.length > 1) throw new AggregateError(failures, "Failed to stop embedded TideWell server");
  }
}

async function failureOf(step: () => unknown): Promise<unknown[]> {
  try {
    await step();
    return [];
  } catch (error) {
    return [error];
  }
}
