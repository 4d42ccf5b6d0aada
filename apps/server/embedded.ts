// The whole server, with its engine, inside another program's process.

import { loopbackServerUrl } from "@tidewell/base/http-url.ts";
import type { CliArgs } from "./core/cli.ts";
import { resolveServerConfig } from "./core/config.ts";
import type { EngineVariables, ManagedEngineExecution } from "./engine/process/launcher.ts";
import type { EnginePoolSnapshot } from "./engine/process/pool/types.ts";
import { createServerLogger } from "./platform/log/logger.ts";
import type { AskAboutSettings, FolderGuard, OnFolderChange, ServerConfig } from "./platform/model/types.ts";
import { ServerRun } from "./server-run.ts";

/** The settings of the command line, and what only a program can give. */
export interface EmbeddedServerOptions extends CliArgs {
  /** Launch and own the engine, unless one is configured. */
  manageOpencode?: boolean;
  opencodeBin?: string;
  opencodeCwd?: string;
  /** What a program that was not started from a shell lacks: the engine gets it beside the program's own environment. */
  engineVariables?: EngineVariables;
  /** The program's own MCP servers, by name. */
  builtinMcp?: Record<string, unknown>;
  /** Gives the 32 bytes that seal stored MCP sign-ins. */
  localManagedMcpVaultKey?: () => Promise<Uint8Array>;
  /** Go on with conversations that a crash or restart interrupted. */
  resumeInterruptedTasks?: boolean;
  /** The program has ended engines that its last run left behind: nobody had stopped their conversations on purpose. */
  endedLeftEngines?: boolean;
  /** Without it the host decides on settings that a workspace's folder brings, as on the writes of clients. */
  askAboutSettings?: AskAboutSettings;
  /** Without one, only what nobody can want keeps a folder closed. */
  folderGuard?: FolderGuard;
  onFolderChange?: OnFolderChange;
  /** Ends a start that is under way. */
  signal?: AbortSignal;
}

export interface EmbeddedServerHandle {
  port: number;
  url: string;
  config: ServerConfig;
  /** How the first engine was started; null when somebody else runs it. */
  readonly managedOpencodeExecution: ManagedEngineExecution | null;
  /** The engine that serves now. */
  readonly managedOpencode: { readonly pid: number | null; isAlive(): boolean } | null;
  managedOpencodePool(): EnginePoolSnapshot | null;
  stop(): Promise<void>;
}

/** Resolves when the server answers and its engine serves; a failed start leaves nothing behind. */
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
    // The engine of a server that started without a workspace comes later.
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
