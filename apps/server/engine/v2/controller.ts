// The server's second-generation engine: whether it runs, what it says of itself, and when a workspace can use it.
import { errorMessage } from "../../platform/base/errors.ts";
import { KeyedChain } from "../../platform/base/keyed-chain.ts";
import { createServerLogger, type ServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import { type EngineV2Report, EngineV2Run, type ServingEngineV2 } from "./engine-run.ts";
import {
  type EngineV2PreviewState,
  resolveInitialEngineV2PreviewState,
  writeEngineV2PreviewState,
} from "./preview-state.ts";

const OVERRIDE_ADVICE = "Set TIDEWELL_OPENCODE2_BIN to a working opencode2 binary to override resolution.";

export interface EngineV2PreviewOptions {
  config: ServerConfig;
  /** Without it there are no stored credentials. */
  env?: EnvService;
  /** Wait for `start`. */
  deferStart?: boolean;
  logger?: ServerLogger;
}

export interface EngineV2PreviewStatus extends EngineV2PreviewState, EngineV2Report {
  running: boolean;
  version?: string;
  pid?: number;
}

export interface EngineV2Connection {
  url: string;
  username: string;
  password: string;
}

export function createEngineV2Preview(options: EngineV2PreviewOptions): EngineV2Preview {
  const preview = new EngineV2Preview(options);
  if (!options.deferStart) preview.start();
  return preview;
}

export class EngineV2Preview {
  readonly #options: EngineV2PreviewOptions;
  /** The members stand in the order in which the status shows them. */
  readonly #report: EngineV2Report = {
    binSource: undefined,
    mirroredProviderIds: [],
    skippedProviderIds: [],
    catalogModelIds: [],
    lastMirroredAt: undefined,
    lastError: undefined,
  };
  readonly #choices = new KeyedChain();
  #state: EngineV2PreviewState;
  #run: EngineV2Run | undefined;
  #isStopped = false;

  constructor(options: EngineV2PreviewOptions) {
    this.#options = options;
    this.#state = resolveInitialEngineV2PreviewState(options.config);
  }

  /** Starts in the background; the status tells what became of it. */
  start(): void {
    if (!this.#state.enabled || this.#isStopped || (this.#run && !this.#run.hasEnded)) return;
    this.#run = new EngineV2Run({ ...this.#options, report: this.#report }, this.#run);
    this.#run.started.catch((error) => this.#recordStartError(error));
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

  /** Switching on does not wait for the engine: it may have to be downloaded first. */
  async setEnabled(enabled: boolean): Promise<EngineV2PreviewStatus> {
    if (enabled && this.#state.enabled && this.#run?.engine) return this.status();
    await this.#choose({ enabled });
    if (enabled) {
      this.#isStopped = false;
      this.#report.lastError = undefined;
      this.start();
    } else {
      await this.stop();
    }
    return this.status();
  }

  async setChatRouting(chatRouting: boolean): Promise<EngineV2PreviewStatus> {
    await this.#choose({ chatRouting });
    return this.status();
  }

  /** Nothing while the engine does not serve. */
  connection(): EngineV2Connection | undefined {
    const handle = this.#run?.engine?.handle;
    return handle && { url: handle.url, username: handle.username, password: handle.password };
  }

  /** Completes when the engine knows the model providers in this folder. */
  async ensureWorkspaceReady(directory: string): Promise<void> {
    await this.#engine().mirror.waitForLocation(directory);
  }

  /** Completes when the engine has the workspace's MCP connections. */
  async syncWorkspaceMcp(workspaceId: string, directory: string): Promise<void> {
    await this.#engine().mcp.sync(workspaceId, directory);
  }

  /** For good, unless it is switched on again. The choice stays. */
  async stop(): Promise<void> {
    this.#isStopped = true;
    await this.#run?.stop();
  }

  #engine(): ServingEngineV2 {
    const engine = this.#run?.engine;
    if (!engine) throw new Error("OpenCode v2 is not running");
    return engine;
  }

  #choose(change: Partial<EngineV2PreviewState>): Promise<void> {
    return this.#choices.run("state", async () => {
      const state = { ...this.#state, ...change };
      await writeEngineV2PreviewState(this.#options.config, state);
      this.#state = state;
    });
  }

  #recordStartError(error: unknown): void {
    const message = errorMessage(error);
    this.#report.lastError = `${message} ${OVERRIDE_ADVICE}`;
    const { config, logger = createServerLogger(config) } = this.#options;
    // What the engine printed follows in further lines; the status has it.
    const [reason] = message.split("\n");
    logger.log("warn", `The second-generation engine is not available, everything else is served: ${reason}`);
  }
}
