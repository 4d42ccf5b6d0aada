// Controls the server's second-generation engine: starts and stops it, reports its state, and prepares it for
// workspaces.
import { errorMessage } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { createServerLogger, type ServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import type { SilenceLimits } from "../process/silence.ts";
import { keepTemporaryFolder } from "../process/temporary-folder.ts";
import type { EngineV2Connection } from "./address.ts";
import {
  type CloudNativeSkillSync,
  CloudNativeSkillSyncError,
  type CloudSkillSyncResult,
  type CreateCloudNativeSkillSync,
  cloudSkillsFolder,
  emptyCloudNativeSkillState,
} from "./cloud-skills.ts";
import { type EngineV2Report, EngineV2Run, endLeftEngines, type ServingEngineV2 } from "./engine-run.ts";
import {
  type EngineV2PreviewState,
  resolveInitialEngineV2PreviewState,
  writeEngineV2PreviewState,
} from "./preview-state.ts";
import { endTurnsIn } from "./turns.ts";

/**
 * The pause before an engine that has ended by itself is started again. It doubles each time the engine soon ends
 * again.
 */
const FIRST_RESTART_MS = 1000;
const LAST_RESTART_MS = 5 * 60_000;

const OVERRIDE_ADVICE = "Set TIDEWELL_OPENCODE2_BIN to a working opencode2 binary to override resolution.";

export interface EngineV2PreviewOptions {
  config: ServerConfig;
  /** Gives the stored credentials. Without it there are none. */
  env?: EnvService;
  /** Makes the code that loads an organisation's skills. Without it there are none. */
  createCloudSkills?: CreateCloudNativeSkillSync;
  silenceLimits?: SilenceLimits;
  /** True if the engine should not start before `start` is called. */
  deferStart?: boolean;
  logger?: ServerLogger;
}

export interface EngineV2PreviewStatus extends EngineV2PreviewState, EngineV2Report {
  running: boolean;
  version?: string;
  pid?: number;
}

export function createEngineV2Preview(options: EngineV2PreviewOptions): EngineV2Preview {
  const preview = new EngineV2Preview(options);
  if (!options.deferStart) preview.start();
  return preview;
}

export class EngineV2Preview {
  readonly #options: EngineV2PreviewOptions;
  /** What the status shows about the engine. The members are in the order in which the status shows them. */
  readonly #report: EngineV2Report = {
    binSource: undefined,
    mirroredProviderIds: [],
    skippedProviderIds: [],
    catalogModelIds: [],
    lastMirroredAt: undefined,
    lastError: undefined,
  };
  readonly #choices = new KeyedChain();
  readonly #cloudSkills: CloudNativeSkillSync | undefined;
  #state: EngineV2PreviewState;
  #run: EngineV2Run | undefined;
  #isStopped = false;
  #restart: NodeJS.Timeout | undefined;
  #restartMs = FIRST_RESTART_MS;
  /** The last time when a serving engine ended by itself. An engine that never served is not started again. */
  #lostAt: number | undefined;

  constructor(options: EngineV2PreviewOptions) {
    this.#options = options;
    this.#cloudSkills = options.createCloudSkills?.({
      root: cloudSkillsFolder(options.config),
      register: (directory) => this.#registerCloudSkills(directory),
    });
    this.#state = resolveInitialEngineV2PreviewState(options.config);
  }

  /** Starts the engine in the background. The status shows the result. */
  start(): void {
    clearTimeout(this.#restart);
    if (this.#isStopped || (this.#run && !this.#run.hasEnded)) return;
    if (!this.#state.enabled) {
      void endLeftEngines(this.#options.config);
      return;
    }
    const warn = (message: string) => this.#warn(message);
    this.#run = new EngineV2Run(
      {
        ...this.#options,
        cloudSkills: this.#cloudSkills,
        report: this.#report,
        warn,
        onLost: () => this.#startAgainLater(),
      },
      this.#run,
    );
    this.#run.started.catch((error) => {
      this.#recordStartError(error);
      if (this.#lostAt !== undefined) this.#startAgainLater();
    });
  }

  status(): EngineV2PreviewStatus {
    const engine = this.#run?.engine;
    return {
      ...this.#state,
      running: engine !== undefined,
      ...(engine && { version: engine.version, pid: engine.pid }),
      ...structuredClone(this.#report),
    };
  }

  /**
   * Stores the choice, and starts or stops the engine. Starting doesn't wait for the engine, which may have to be
   * downloaded first.
   */
  async setEnabled(enabled: boolean): Promise<EngineV2PreviewStatus> {
    // Handle one choice after another, so that the last one wins.
    const { stopping } = await this.#choices.run("state", async () => {
      if (enabled && this.#state.enabled && this.#run?.engine) return {};
      await this.#store({ enabled });
      if (!enabled) return { stopping: this.stop() };
      this.#isStopped = false;
      this.#report.lastError = undefined;
      this.#lostAt = undefined;
      this.start();
      return {};
    });
    await stopping;
    return this.status();
  }

  async setChatRouting(chatRouting: boolean): Promise<EngineV2PreviewStatus> {
    await this.#choices.run("state", () => this.#store({ chatRouting }));
    return this.status();
  }

  /** Returns how to reach the engine, or undefined while it does not serve. */
  connection(): EngineV2Connection | undefined {
    const handle = this.#run?.engine?.handle;
    return handle && { url: handle.url, username: handle.username, password: handle.password };
  }

  /** Notes a client's request. An engine that answers no request for long is replaced. */
  noteRequest(): void {
    this.#run?.engine?.silence.noteRequest();
  }

  noteAnswer(): void {
    this.#run?.engine?.silence.noteAnswer();
  }

  /** Resolves when the engine knows the model providers in this folder. */
  async ensureWorkspaceReady(directory: string): Promise<void> {
    await this.#engine().mirror.waitForLocation(directory);
  }

  /**
   * Ends the turns in a folder whose workspace was removed, as nobody can see or stop the agent there any more. Never
   * throws.
   */
  async endWorkIn(directory: string): Promise<void> {
    const connection = this.connection();
    if (connection) await endTurnsIn(connection, directory).catch(() => {});
  }

  /**
   * Resolves when the engine has a place for temporary files, and the workspace's MCP connections, as far as it can use
   * them.
   */
  async syncWorkspaceMcp(workspaceId: string, directory: string): Promise<void> {
    const { handle, mcp } = this.#engine();
    await keepTemporaryFolder(handle.env);
    await mcp.sync(workspaceId, directory);
  }

  /**
   * Lets the engine connect to a folder's MCP servers in the background, so that the first prompt finds their tools
   * ready. Does nothing if the engine knows the folder.
   */
  beginWorkspaceMcp(workspaceId: string, directory: string): void {
    const mcp = this.#run?.engine?.mcp;
    // Ignore a failure: the next prompt tries again, and reports it.
    if (mcp && !mcp.knows(directory)) mcp.sync(workspaceId, directory).catch(() => {});
  }

  /** Updates the organisation's skills from the cloud. If the cloud can't be read, the turn has none. */
  async syncCloudSkills(): Promise<CloudSkillSyncResult> {
    if (!this.#run?.engine) throw engineUnavailable();
    const root = cloudSkillsFolder(this.#options.config);
    try {
      return { root, state: (await this.#cloudSkills?.sync()) ?? emptyCloudNativeSkillState() };
    } catch (error) {
      if (!(error instanceof CloudNativeSkillSyncError)) throw error;
      return { root, state: emptyCloudNativeSkillState(), failure: error.code };
    }
  }

  /** Stops the engine until it is switched on again. The stored choice stays. */
  async stop(): Promise<void> {
    this.#isStopped = true;
    clearTimeout(this.#restart);
    await this.#run?.stop();
  }

  #startAgainLater(): void {
    const now = performance.now();
    const isSoon = this.#lostAt !== undefined && now - this.#lostAt < 2 * LAST_RESTART_MS;
    this.#restartMs = isSoon ? Math.min(2 * this.#restartMs, LAST_RESTART_MS) : FIRST_RESTART_MS;
    this.#lostAt = now;
    this.#restart = setTimeout(() => this.start(), this.#restartMs).unref();
    const seconds = this.#restartMs / 1000;
    this.#warn(
      `The second-generation engine is started again in ${seconds} s: ${this.#report.lastError?.split("\n")[0]}`,
    );
  }

  #engine(): ServingEngineV2 {
    const engine = this.#run?.engine;
    if (!engine) throw new Error("OpenCode v2 is not running");
    return engine;
  }

  async #registerCloudSkills(directory: string | null): Promise<void> {
    const engine = this.#run?.engine;
    if (!engine) throw engineUnavailable();
    await engine.handle.setSkills(directory === null ? [] : [directory]);
  }

  async #store(change: Partial<EngineV2PreviewState>): Promise<void> {
    const state = { ...this.#state, ...change };
    await writeEngineV2PreviewState(this.#options.config, state);
    this.#state = state;
  }

  #recordStartError(error: unknown): void {
    const message = errorMessage(error);
    this.#report.lastError = `${message} ${OVERRIDE_ADVICE}`;
    // Log only the first line. The engine's own output follows in further lines, which the status shows.
    const [reason] = message.split("\n");
    this.#warn(`The second-generation engine is not available, everything else is served: ${reason}`);
  }

  #warn(message: string): void {
    const { config, logger = createServerLogger(config) } = this.#options;
    logger.log("warn", message);
  }
}

function engineUnavailable(): CloudNativeSkillSyncError {
  return new CloudNativeSkillSyncError("cloud_skill_engine_unavailable", "OpenCode v2 is not running");
}
