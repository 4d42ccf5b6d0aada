// Launches and owns a server's engine: ends engines of earlier runs, starts the first process, and hands it to the
// pool.
import { randomUUID } from "node:crypto";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { envText } from "@tidewell/base/env.ts";
import { loopbackServerUrl } from "@tidewell/base/http-url.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { nonBlank } from "@tidewell/base/values.ts";
import { globalOpencodeConfigFiles, tidewellServerDataDir } from "@tidewell/paths";
import {
  keepTidewellRuntimeConfigFileFresh,
  writeTidewellRuntimeConfigFile,
} from "./engine/configuration/runtime-config-file.ts";
import { expectEngine } from "./engine/process/expected-engine.ts";
import type { EngineSpawnTemplate, EngineVariables, ManagedEngineHandle } from "./engine/process/launcher.ts";
import { resolveOpencodeModelsUrl } from "./engine/process/models-url.ts";
import { reapOrphanEngineInstances } from "./engine/process/orphans.ts";
import type { EnginePool } from "./engine/process/pool/engine-pool.ts";
import {
  computeEngineConfigFingerprint,
  computeProcessFingerprint,
} from "./engine/process/pool/fingerprint.ts";
import { clearEnginePoolForConfig } from "./engine/process/pool/for-config.ts";
import { standbyPrepareTimeoutMs } from "./engine/process/pool/tunables.ts";
import { type RecordedEngine, startRecordedEngine } from "./engine/process/recorded-start.ts";
import { portOf, removeEngineInstance } from "./engine/process/registry.ts";
import { startOnWorkingSettings } from "./engine/process/working-settings.ts";
import { noteEnginesEnded } from "./engine/recovery/index.ts";
import { seedCredentials } from "./engine/sync/credential-delivery.ts";
import { createEnginePoolForConfig } from "./engine/sync/pool-wiring.ts";
import { whyNoCommandRuns } from "./engine-plugins/ground-rules/mark-shell.ts";
import type { ServerLogger } from "./platform/log/logger.ts";
import { agentToken } from "./platform/model/agent-token.ts";
import { START_WAIT_MS } from "./platform/model/silent-drive.ts";
import type { ServerConfig, WorkspaceInfo } from "./platform/model/types.ts";
import { hasNewCode } from "./workspace/resources/changed-code.ts";

export interface ManagedEngineOptions {
  /** The workspace whose folder the engine starts in, unless `cwd` names another. */
  workspace: WorkspaceInfo;
  bin?: string;
  /**
   * A blank text counts as not given. Then TIDEWELL_MANAGED_OPENCODE_CWD decides, and after it the
   * workspace's folder.
   */
  cwd?: string;
  variables?: EngineVariables;
  /** Reports the engines that earlier servers left behind. */
  logger?: ServerLogger;
  /** Ends a launch that is not finished yet. */
  signal: AbortSignal;
}

/**
 * One instance covers one launch and its end. `launch()` fills `#first` as soon as a process runs
 * and `#pool` only as its last step but one, so `release()` can tell from these two fields how far
 * a launch came and what it has to end. The refreshing of the configuration file has its own end,
 * `stopFileRefresh()`, which `release()` doesn't call.
 */
export class ManagedEngine {
  readonly #config: ServerConfig;
  readonly #options: ManagedEngineOptions;
  /**
   * Set while the template is prepared, thus before any process exists. A launch that fails later
   * leaves it set.
   */
  #stopFileRefresh: (() => void) | undefined;
  #first: RecordedEngine | undefined;
  #pool: EnginePool | undefined;

  constructor(config: ServerConfig, options: ManagedEngineOptions) {
    this.#config = config;
    this.#options = options;
  }

  /** The first process. The pool may have replaced it since. */
  get handle(): ManagedEngineHandle | undefined {
    return this.#first?.handle;
  }

  /**
   * Undefined until `launch()` is nearly through, and again after `release()`.
   */
  get pool(): EnginePool | undefined {
    return this.#pool;
  }

  /** Starts the engine. The server's listener must be bound before, as the engine is told its address. */
  async launch(): Promise<void> {
    const { workspace, signal } = this.#options;
    const config = this.#config;
    // Comes before the template and the new process, so that only engines of earlier runs can be
    // found here.
    await this.#endOrphans();
    const template = await this.#prepareTemplate();
    const identity = randomUUID();
    // The random part is the same for the whole launch, and the process id goes in front: 4321
    // gives "4321:" and the UUID, a missing id gives "unknown:" and the UUID.
    const identityOf = (pid: number | null) => `${pid ?? "unknown"}:${identity}`;
    const { bin, cwd, env, variables } = template;
    const settings = { files: template.globalFiles, isNeeded: true };
    const first = await startOnWorkingSettings(config, settings, async () => {
      const processFingerprint = await computeProcessFingerprint(template);
      // Computing the fingerprint takes time. Without this check, a stop during it would still be
      // followed by a new process.
      signal.throwIfAborted();
      // Stored in the field before anything else can fail, as `release()` finds the process there
      // if a later step throws.
      this.#first = await startRecordedEngine(
        config,
        { bin, cwd, env, variables, excludedPorts: [config.port], signal },
        { role: "primary", serverRunId: identityOf, bin },
      );
      return { ...this.#first, processFingerprint };
    });
    signal.throwIfAborted();
    const { handle } = first;
    const { url: baseUrl, username, password } = handle;
    const generationId = identityOf(handle.pid);
    const served = { workspace, generationId, baseUrl, username, password };
    const deliver = () => seedCredentials(config, served);
    // The engine counts as started only with its credentials, so a failure or a timeout here fails
    // the launch. After a stop, the signal's own reason is thrown instead of the message about the
    // delivery.
    await withDeadline(standbyPrepareTimeoutMs(), deliver, { signal }).catch((cause: unknown) => {
      signal.throwIfAborted();
      throw new Error("Managed provider auth delivery failed during startup", { cause });
    });
    const fingerprint = await computeEngineConfigFingerprint(template);
    signal.throwIfAborted();
    const engine = { ...first, fingerprint, trustedIdentity: generationId };
    // From here on `release()` ends the engines through the pool and no longer closes the first
    // process itself.
    this.#pool = createEnginePoolForConfig({ config, template, ...engine });
    expectEngine(config, false);
  }

  /** Ends every engine and forgets it. A failure doesn't keep the other engines running; all failures are returned. */
  async release(): Promise<unknown[]> {
    const config = this.#config;
    const failures: unknown[] = [];
    // Collects a failure instead of throwing it, so the steps after it still run.
    const end = (closing: Promise<void> | undefined) =>
      closing?.catch((error) => {
        failures.push(error);
      });
    // Either the pool or the first process is ended, never both, as the pool has received the
    // first process at its creation.
    if (this.#pool) {
      clearEnginePoolForConfig(config);
      await end(this.#pool.disposeAll());
    } else if (this.#first) {
      const { handle, registryId } = this.#first;
      await end(handle.close());
      // Keep the record of an engine that could not be ended, so that the next start finds it.
      if (!handle.isAlive()) await removeEngineInstance(config, registryId).catch(() => {});
    }
    this.#pool = undefined;
    return failures;
  }

  /**
   * May be called at any time and more than once: without a running refresh it does nothing.
   */
  stopFileRefresh(): void {
    this.#stopFileRefresh?.();
    this.#stopFileRefresh = undefined;
  }

  async #endOrphans(): Promise<void> {
    const { logger } = this.#options;
    // A failed search counts like one without a result, so it can't prevent the launch.
    const reaped = await reapOrphanEngineInstances(this.#config, { logger }).catch(() => undefined);
    if (reaped && reaped.killed.length > 0) noteEnginesEnded(this.#config, "v1");
  }

  async #prepareTemplate(): Promise<EngineSpawnTemplate> {
    const config = this.#config;
    const { workspace, bin, cwd, variables } = this.#options;
    // Must come first, as the check for the warning, the refresh and the engine's environment all
    // build on this file.
    const { path: runtimeConfigPath } = await writeTidewellRuntimeConfigFile(config);
    const warning = whyNoCommandRuns(runtimeConfigPath);
    if (warning) this.#options.logger?.log("warn", warning);
    this.#stopFileRefresh = keepTidewellRuntimeConfigFileFresh(config);
    // Start elsewhere if the workspace's folder is missing or doesn't answer. Every call names its own folder anyway.
    const { realPath } = await askFolder(workspace.path, START_WAIT_MS);
    // The real path only shows that the folder answers. The engine gets the path as the workspace
    // states it.
    const start = realPath === undefined ? tidewellServerDataDir() : workspace.path;
    const folder = nonBlank(cwd) ?? envText("TIDEWELL_MANAGED_OPENCODE_CWD") ?? start;
    await ensureDir(folder);
    return {
      bin: bin || process.env.TIDEWELL_OPENCODE_BIN || undefined,
      cwd: folder,
      runtimeConfigPath,
      variables,
      globalFiles: globalOpencodeConfigFiles(),
      hasNewCode,
      env: {
        ...passedOn("TIDEWELL_DEV_MODE", "TIDEWELL_UI_CONTROL_DISCOVERY"),
        TIDEWELL_SERVER_URL: loopbackServerUrl(config.host, config.port),
        TIDEWELL_SERVER_TOKEN: agentToken(config),
        OPENCODE_CONFIG: runtimeConfigPath,
        OPENCODE_MODELS_URL: await resolveOpencodeModelsUrl(),
      },
      // A function, because the pool doesn't exist yet when the template is made. Each call reads
      // the ports of that moment.
      reservedPorts: () => this.#reservedPorts(),
    };
  }

  #reservedPorts(): number[] {
    const urls = [
      ...(this.#pool?.connections().map(({ baseUrl }) => baseUrl) ?? []),
      this.#first?.handle.url ?? "",
    ];
    const ports = [this.#config.port, ...urls.flatMap((url) => portOf(url) ?? [])];
    // The first process is usually in the pool too, so its port would appear twice. With the
    // server on 8787 and one engine on 5001, the result is [8787, 5001]. A port of 0 names no real
    // port and is dropped.
    return [...new Set(ports)].filter((port) => port > 0);
  }
}

/**
 * Leaves out variables that are unset or empty. If only the first of two names is set, to "1", the
 * result has that single entry.
 */
function passedOn(...names: string[]): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : [])));
}
