// The engine that a server launches and owns: from the clean-up of earlier ones to the pool that takes it over.
import { randomUUID } from "node:crypto";
import {
  keepTidewellRuntimeConfigFileFresh,
  writeTidewellRuntimeConfigFile,
} from "./engine/configuration/runtime-config-file.ts";
import {
  createManagedOpencodeServer,
  type EngineSpawnTemplate,
  type ManagedEngineHandle,
} from "./engine/process/launcher.ts";
import { resolveOpencodeModelsUrl } from "./engine/process/models-url.ts";
import { reapOrphanEngineInstances } from "./engine/process/orphans.ts";
import type { EnginePool } from "./engine/process/pool/engine-pool.ts";
import { computeEngineConfigFingerprint } from "./engine/process/pool/fingerprint.ts";
import { clearEnginePoolForConfig } from "./engine/process/pool/for-config.ts";
import {
  buildEngineAuthProbeHeader,
  registerEngineInstance,
  removeEngineInstance,
} from "./engine/process/registry.ts";
import { clearTrustedOpencodeProcess, registerTrustedOpencodeProcess } from "./engine/sync/mcp/mcp-state.ts";
import { createEnginePoolForConfig } from "./engine/sync/pool-wiring.ts";
import { envText } from "./platform/base/env.ts";
import { loopbackServerUrl } from "./platform/base/http-url.ts";
import { ensureDir, nonBlank } from "./platform/base/util.ts";
import type { ServerLogger } from "./platform/log/logger.ts";
import type { ServerConfig, WorkspaceInfo } from "./platform/model/types.ts";

export interface ManagedEngineOptions {
  /** Where the engine starts unless a folder is named. */
  workspace: WorkspaceInfo;
  bin?: string | undefined;
  cwd?: string | undefined;
  /** For the report on engines that earlier servers left behind. */
  logger?: ServerLogger | undefined;
  /** Ends a launch that is under way. */
  signal: AbortSignal;
}

export class ManagedEngine {
  readonly #config: ServerConfig;
  readonly #options: ManagedEngineOptions;
  #stopFileRefresh: (() => void) | undefined;
  #handle: ManagedEngineHandle | undefined;
  #identity: string | undefined;
  #registryId: string | undefined;
  #pool: EnginePool | undefined;

  constructor(config: ServerConfig, options: ManagedEngineOptions) {
    this.#config = config;
    this.#options = options;
  }

  get handle(): ManagedEngineHandle | undefined {
    return this.#handle;
  }

  get pool(): EnginePool | undefined {
    return this.#pool;
  }

  /** The listener must be bound: the engine is told the server's address. */
  async launch(): Promise<void> {
    const { logger, signal } = this.#options;
    const config = this.#config;
    await reapOrphanEngineInstances(config, { logger }).catch(() => {});
    const template = await this.#prepareTemplate();
    signal.throwIfAborted();
    const handle = await createManagedOpencodeServer({
      bin: template.bin,
      cwd: template.cwd,
      excludedPorts: [config.port],
      env: template.env,
      signal,
    });
    this.#handle = handle;
    signal.throwIfAborted();
    this.#connect(handle);
    this.#identity = `${handle.pid ?? "unknown"}:${randomUUID()}`;
    registerTrustedOpencodeProcess(config, {
      baseUrl: handle.url,
      identity: this.#identity,
      isAlive: handle.isAlive,
    });
    await this.#record(handle, this.#identity);
    this.#pool = createEnginePoolForConfig({
      config,
      template,
      handle,
      fingerprint: await computeEngineConfigFingerprint(template),
      registryId: this.#registryId ?? null,
      trustedIdentity: this.#identity,
    });
  }

  /** Ends every engine and forgets it. All of it is tried; what failed comes back. */
  async release(): Promise<unknown[]> {
    const config = this.#config;
    const failures: unknown[] = [];
    const attempt = async (step: () => unknown) => {
      try {
        await step();
      } catch (error) {
        failures.push(error);
      }
    };
    const pool = this.#pool;
    const handle = this.#handle;
    if (pool) {
      clearEnginePoolForConfig(config);
      await attempt(() => pool.disposeAll());
    } else {
      if (this.#identity) await attempt(() => clearTrustedOpencodeProcess(config, this.#identity));
      if (handle) await attempt(() => handle.close());
      // An engine that could not be ended stays on record, so that the next start finds it.
      if (this.#registryId && !handle?.isAlive()) {
        await removeEngineInstance(config, this.#registryId).catch(() => {});
      }
    }
    this.#pool = undefined;
    return failures;
  }

  stopFileRefresh(): void {
    this.#stopFileRefresh?.();
    this.#stopFileRefresh = undefined;
  }

  async #prepareTemplate(): Promise<EngineSpawnTemplate> {
    const config = this.#config;
    const { workspace, bin, cwd } = this.#options;
    const { path: runtimeConfigPath } = await writeTidewellRuntimeConfigFile(config);
    this.#stopFileRefresh = keepTidewellRuntimeConfigFileFresh(config);
    const folder = nonBlank(cwd) ?? envText("TIDEWELL_MANAGED_OPENCODE_CWD") ?? workspace.path;
    await ensureDir(folder);
    return {
      bin: bin || process.env.TIDEWELL_OPENCODE_BIN || undefined,
      cwd: folder,
      runtimeConfigPath,
      env: {
        ...passedOn("TIDEWELL_DEV_MODE", "TIDEWELL_UI_CONTROL_DISCOVERY"),
        TIDEWELL_SERVER_URL: loopbackServerUrl(config.host, config.port),
        TIDEWELL_SERVER_TOKEN: config.token,
        OPENCODE_CONFIG: runtimeConfigPath,
        OPENCODE_MODELS_URL: await resolveOpencodeModelsUrl(),
      },
      reservedPorts: () => this.#reservedPorts(),
    };
  }

  #reservedPorts(): number[] {
    const urls = [
      ...(this.#pool?.connections().map(({ baseUrl }) => baseUrl) ?? []),
      this.#handle?.url ?? "",
    ];
    const ports = [this.#config.port, ...urls.map(portOf)];
    return [...new Set(ports)].filter((port) => port > 0);
  }

  /** Remote workspaces are served elsewhere: they get neither this engine's address nor its password. */
  #connect({ url, username, password }: ManagedEngineHandle): void {
    const connection = { opencodeUsername: username, opencodePassword: password };
    Object.assign(this.#config, { opencodeBaseUrl: url, ...connection });
    for (const workspace of this.#config.workspaces) {
      if (workspace.workspaceType === "remote") continue;
      Object.assign(workspace, { baseUrl: url, directory: workspace.path, ...connection });
    }
  }

  /** So that a later server finds the engine, should this one die. */
  async #record({ pid, url, username, password }: ManagedEngineHandle, identity: string): Promise<void> {
    if (pid === null) return;
    this.#registryId = randomUUID();
    await registerEngineInstance(this.#config, {
      id: this.#registryId,
      pid,
      port: portOf(url),
      url,
      startedAt: Date.now(),
      role: "primary",
      serverRunId: identity,
      ownerPid: process.pid,
      authProbe: buildEngineAuthProbeHeader(username, password),
      bin: nonBlank(this.#options.bin) ?? envText("TIDEWELL_OPENCODE_BIN") ?? "opencode",
    }).catch(() => {});
  }
}

function passedOn(...names: string[]): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : [])));
}

function portOf(url: string): number {
  return Number(URL.parse(url)?.port ?? 0);
}
