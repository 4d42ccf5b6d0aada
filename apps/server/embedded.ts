// Runs the whole server, with its engine, inside another program's process.

import { loopbackServerUrl } from "@tidewell/base/http-url.ts";
import type { CliArgs } from "./core/cli.ts";
import { resolveServerConfig } from "./core/config.ts";
import type { EngineVariables, ManagedEngineExecution } from "./engine/process/launcher.ts";
import type { EnginePoolSnapshot } from "./engine/process/pool/types.ts";
import { createServerLogger } from "./platform/log/logger.ts";
import type { AskAboutSettings, FolderGuard, OnFolderChange, ServerConfig } from "./platform/model/types.ts";
import { ServerRun } from "./server-run.ts";

/** The options of the command line, and others that only a program can give. */
export interface EmbeddedServerOptions extends CliArgs {
  /** True if this server launches and owns an engine. A configured engine is used instead. */
  manageOpencode?: boolean;
  opencodeBin?: string;
  opencodeCwd?: string;
  /**
   * Variables for the engine beside the program's own environment, which lacks some if no shell has started the
   * program.
   */
  engineVariables?: EngineVariables;
  /** The program's own MCP servers, by name. */
  builtinMcp?: Record<string, unknown>;
  /** Gives the 32 bytes of the key that seals stored MCP sign-ins. */
  localManagedMcpVaultKey?: () => Promise<Uint8Array>;
  /** True if the server should go on with conversations that a crash or restart interrupted. */
  resumeInterruptedTasks?: boolean;
  /**
   * True if the program has ended engines that its last run left behind. Their conversations count as interrupted, not
   * as stopped by a person.
   */
  endedLeftEngines?: boolean;
  /**
   * Asks a person about settings that a workspace's folder brings. Without this function, the host decides, as on the
   * writes of clients.
   */
  askAboutSettings?: AskAboutSettings;
  /**
   * Decides whether a folder may be opened. Without a guard, only content that nobody can want keeps a folder closed.
   */
  folderGuard?: FolderGuard;
  onFolderChange?: OnFolderChange;
  /** Ends a start that is not finished yet. */
  signal?: AbortSignal;
}

export interface EmbeddedServerHandle {
  port: number;
  url: string;
  config: ServerConfig;
  /** How the first engine was started; null when another program runs the engine. */
  readonly managedOpencodeExecution: ManagedEngineExecution | null;
  /** The engine that currently serves. */
  readonly managedOpencode: { readonly pid: number | null; isAlive(): boolean } | null;
  managedOpencodePool(): EnginePoolSnapshot | null;
  stop(): Promise<void>;
}

/** Starts the server, and resolves when both server and engine answer. A failed start leaves nothing behind. */
export async function startEmbeddedServer(options: EmbeddedServerOptions): Promise<EmbeddedServerHandle> {
  const config = await resolveServerConfig(options);
  const manageEngine = options.manageOpencode === true;
  config.localManagedMcpVaultKey = options.localManagedMcpVaultKey;
  config.builtinMcp = options.builtinMcp;
  config.askAboutSettings = options.askAboutSettings;
  config.folderGuard = options.folderGuard;
  config.onFolderChange = options.onFolderChange;
  config.resumeInterruptedTasks =
    options.resumeInterruptedTasks === true && manageEngine && !config.opencodeBaseUrl;
  const run = new ServerRun(config, {
    logger: createServerLogger(config),
    manageEngine,
    opencodeBin: options.opencodeBin,
    opencodeCwd: options.opencodeCwd,
    engineVariables: options.engineVariables,
    endedLeftEngines: options.endedLeftEngines,
    incompleteCleanupMessage: "Embedded TideWell server startup failed and cleanup was incomplete",
  });
  const { signal } = options;
  signal?.throwIfAborted();
  const onAbort = () => void run.stop().catch(() => {});
  signal?.addEventListener("abort", onAbort, { once: true });
  await run.start().finally(() => signal?.removeEventListener("abort", onAbort));

  const current = () => run.engine?.pool?.primaryProcess() ?? run.engine?.handle;
  const managedOpencode = {
    get pid() {
      return current()?.pid ?? null;
    },
    isAlive: () => current()?.isAlive() ?? false,
  };
  return {
    port: config.port,
    url: loopbackServerUrl(config.host, config.port),
    config,
    // A server without a workspace starts its engine later, so both getters look again each time.
    get managedOpencodeExecution() {
      return run.engine?.handle?.execution ?? null;
    },
    get managedOpencode() {
      return run.engine?.handle ? managedOpencode : null;
    },
    managedOpencodePool: () => run.engine?.pool?.snapshot() ?? null,
    stop: () => run.stop(),
  };
}
