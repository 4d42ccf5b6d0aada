// Runs the second-generation engine once, from the search for its program to the end of its process.
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "@tidewell/base/errors.ts";
import { serverUrl } from "@tidewell/base/http-url.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  isEngineGlobalRuntimeConfigId,
  onRuntimeOpencodeConfigWrite,
  readGlobalRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import { runtimeStorageDir } from "../../platform/store/runtime-db.ts";
import { guardEngine } from "../calls/folder-gate.ts";
import { executionRules } from "../configuration/execution-rules.ts";
import { EngineRecord } from "../process/engine-record.ts";
import { findFreePort } from "../process/free-port.ts";
import { resolveOpencodeModelsUrl } from "../process/models-url.ts";
import { reapOrphanEngineInstances } from "../process/orphans.ts";
import { Silence, type SilenceLimits } from "../process/silence.ts";
import { noteEnginesEnded } from "../recovery/index.ts";
import { type CloudNativeSkillSync, engineV2StateFolder } from "./cloud-skills.ts";
import { engineV2ConfigFolder, removeLeftConfigurations } from "./config-folder.ts";
import { type EngineV2BinarySource, findEngineV2Binary } from "./find-binary.ts";
import {
  createManagedOpencodeV2Server,
  type EngineV2StartOptions,
  type ManagedEngineV2Handle,
} from "./launcher.ts";
import { McpRegistrations } from "./mcp-registrations.ts";
import { type MirrorReport, ProviderMirror } from "./provider-mirror.ts";

/** The part of the status that stays after the run has ended. */
export interface EngineV2Report extends MirrorReport {
  binSource?: EngineV2BinarySource;
}

export interface EngineV2RunOptions {
  config: ServerConfig;
  env?: EnvService;
  cloudSkills?: CloudNativeSkillSync;
  silenceLimits?: SilenceLimits;
  report: EngineV2Report;
  /** Writes to the server's log. */
  warn: (message: string) => void;
  /** Called when an engine that served has ended by itself. */
  onLost: () => void;
}

/** The engine while it serves. */
export interface ServingEngineV2 {
  handle: ManagedEngineV2Handle;
  version: string;
  pid: number;
  mirror: ProviderMirror;
  mcp: McpRegistrations;
  silence: Silence;
}

/** Ends engines that killed servers have left running. The new engine resumes their tasks. */
export async function endLeftEngines(config: ServerConfig): Promise<void> {
  const reaped = await reapOrphanEngineInstances(config, { engine: "v2" }).catch(() => undefined);
  if (reaped && reaped.killed.length > 0) noteEnginesEnded(config, "v2");
  await removeLeftConfigurations(config).catch(() => {});
}

export class EngineV2Run {
  /** Settles when the engine serves or has failed to start. If the run was stopped meanwhile, it resolves. */
  readonly started: Promise<void>;
  readonly #options: EngineV2RunOptions;
  /** Ends every wait of this run. */
  readonly #life = new AbortController();
  #engine: ServingEngineV2 | undefined;
  #stopping: Promise<void> | undefined;

  /** Starts the run. It first waits until `previous`, which uses the same files, has stopped. */
  constructor(options: EngineV2RunOptions, previous?: EngineV2Run) {
    this.#options = options;
    this.started = this.#start(previous);
  }

  /** True if the process has ended, or is about to. */
  get hasEnded(): boolean {
    return this.#life.signal.aborted;
  }

  get engine(): ServingEngineV2 | undefined {
    return this.hasEnded ? undefined : this.#engine;
  }

  stop(): Promise<void> {
    this.#life.abort(new Error("OpenCode v2 is not running"));
    this.#stopping ??= this.#finish();
    return this.#stopping;
  }

  async #start(previous: EngineV2Run | undefined): Promise<void> {
    const { signal } = this.#life;
    try {
      await previous?.stop();
      await endLeftEngines(this.#options.config);
      signal.throwIfAborted();
      const handle = await this.#launch();
      try {
        await this.#serve(handle);
      } catch (error) {
        await handle.close();
        throw error;
      }
    } catch (error) {
      if (signal.aborted) return;
      this.#life.abort(error);
      throw error;
    }
  }

  async #launch(): Promise<ManagedEngineV2Handle> {
    const { config, cloudSkills, report } = this.#options;
    const { signal } = this.#life;
    const storage = runtimeStorageDir(config);
    const binary = await findEngineV2Binary(join(storage, "opencode-v2-verified"), signal);
    report.binSource = binary.source;
    const record = new EngineRecord(config, {
      engine: "v2",
      role: "primary",
      serverRunId: String,
      bin: binary.path,
    });
    await cloudSkills?.reset(record.id);
    return startRecordedEngineV2(config, record, {
      bin: binary.path,
      rootDir: engineV2StateFolder(config),
      env: { OPENCODE_MODELS_URL: await resolveOpencodeModelsUrl() },
      permissions: async () => {
        const { managedPolicy } = await readGlobalRuntimeOpencodeConfig(config);
        return executionRules(managedPolicy?.execution);
      },
      signal,
    });
  }

  async #serve(handle: ManagedEngineV2Handle): Promise<void> {
    const { signal } = this.#life;
    const directory = join(engineV2StateFolder(this.#options.config), "workspace");
    await mkdir(directory, { recursive: true, mode: 0o700 });
    const { version, pid } = await handle.health();
    signal.throwIfAborted();
    const shared = { ...this.#options, engine: handle, signal };
    const mirror = new ProviderMirror({ ...shared, directory });
    const mcp = new McpRegistrations({ ...shared, warn: (message) => this.#warnOfMcp(message) });
    const silence = new Silence({
      isWell: (patienceMs) => handle.isWell(patienceMs),
      // Only close the engine: `#noteExit` starts another one.
      onHung: () => void handle.close().catch((error) => this.#report(errorMessage(error))),
      limits: this.#options.silenceLimits,
    });
    this.#engine = { handle, version, pid, mirror, mcp, silence };
    void handle.exited.then(() => this.#noteExit(handle));
    this.#followChanges(mirror, mcp);
    mirror.request();
  }

  #followChanges(mirror: ProviderMirror, mcp: McpRegistrations): void {
    const { env, cloudSkills } = this.#options;
    const { signal } = this.#life;
    const subscriptions = [
      env?.onChange(() => mirror.request()),
      onRuntimeOpencodeConfigWrite((_config, workspaceId) => {
        if (isEngineGlobalRuntimeConfigId(workspaceId)) {
          mirror.request();
          cloudSkills
            ?.reconcileScope()
            .catch((error) => this.#report(`Cloud skills: ${errorMessage(error)}`));
        }
        mcp.syncChanged(workspaceId).catch((error) => this.#warnOfMcp(errorMessage(error)));
      }),
    ];
    const unsubscribe = () => {
      for (const end of subscriptions) end?.();
    };
    signal.addEventListener("abort", unsubscribe, { once: true });
  }

  #noteExit(handle: ManagedEngineV2Handle): void {
    if (this.hasEnded) return;
    this.#report(`OpenCode v2 server exited with code ${handle.exitCode}`);
    this.#life.abort(new Error("OpenCode v2 is not running"));
    noteEnginesEnded(this.#options.config, "v2");
    this.#options.onLost();
  }

  async #finish(): Promise<void> {
    const { report } = this.#options;
    await this.started.catch(() => {});
    // Wait for the last change of the configuration file, which the next run writes, too.
    await this.#engine?.mirror.settled();
    await this.#engine?.handle.close().catch((error) => {
      report.lastError = errorMessage(error);
    });
  }

  #warnOfMcp(message: string): void {
    if (this.hasEnded) return;
    this.#report(`MCP: ${message}`);
    this.#options.warn(`The second-generation engine can't use all MCP connections: ${message}`);
  }

  #report(failure: string): void {
    if (!this.hasEnded) this.#options.report.lastError = failure;
  }
}

/** Starts and records the engine. The port is chosen here, as the record must name it before the engine can tell. */
async function startRecordedEngineV2(
  config: ServerConfig,
  record: EngineRecord,
  options: EngineV2StartOptions,
): Promise<ManagedEngineV2Handle> {
  const start = async () => {
    const port = await findFreePort("127.0.0.1", [config.port]);
    record.expect(serverUrl("127.0.0.1", port), "");
    const configDirectory = await engineV2ConfigFolder(config, record.id);
    return createManagedOpencodeV2Server({ ...options, configDirectory, port, record });
  };
  try {
    const handle = await start().catch((error) => {
      // Try once more with a new port, as another program has taken the first one since it was chosen.
      if (errorMessage(error).includes("EADDRINUSE")) return start();
      throw error;
    });
    void handle.exited.then(() => record.remove());
    void handle.exited.then(guardEngine(config, handle.url, { isSecond: true }));
    return handle;
  } catch (error) {
    await record.removeIfEnded();
    throw error;
  }
}
