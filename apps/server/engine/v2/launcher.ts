// Starts one process of the second-generation engine in a state folder of its own. The process is returned once it has
// answered and proved that it is the started one.
import { randomBytes } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { sleep } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { serverUrl } from "@tidewell/base/http-url.ts";
import { isRecord, parseJsonOrNothing, withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { callEngine } from "../calls/call.ts";
import { tidewellGatewayQuotaV2PluginPath } from "../configuration/plugin-paths.ts";
import { EngineProcess, type EngineProcessOptions } from "../process/engine-process.ts";
import type { EngineRecord } from "../process/engine-record.ts";
import { buildEngineAuthProbeHeader } from "../process/registry.ts";
import { temporaryFolder } from "../process/temporary-folder.ts";
import { ENGINE_V2_ANSWER_BYTES, engineV2Address } from "./address.ts";
import { makePrivateDirectory } from "./binary.ts";
import { EngineV2ConfigFile, type EngineV2PermissionSource } from "./config-file.ts";
import { engineV2Environment } from "./environment.ts";
import type { EngineV2ProviderSpec } from "./providers.ts";

export { installOpencodeV2Binary } from "./binary.ts";

const BOOT_TIMEOUT_MS = 60_000;
const HEALTH_TIMEOUT_MS = 5000;
const HEALTH_INTERVAL_MS = 250;
const SHOWN_OUTPUT_CHARS = 4000;
const ANNOUNCEMENT = /server listening on (http:\/\/\S+)/;
const USERNAME = "opencode";

export interface EngineV2StartOptions {
  bin: string;
  /** The engine's state folder. */
  rootDir: string;
  /** A folder for the configuration alone. By default it lies in `rootDir`. */
  configDirectory?: string;
  hostname?: string;
  /**
   * The port. With 0 the engine chooses one, so that no program can find the engine before it has announced its
   * address.
   */
  port?: number;
  record?: EngineRecord;
  bootTimeoutMs?: number;
  env?: Record<string, string>;
  /** Gives the rules of permission whenever the configuration is written. */
  permissions?: EngineV2PermissionSource;
  /** Ends the start, and with it the process. */
  signal?: AbortSignal;
}

export interface EngineV2Request {
  method?: string;
  body?: unknown;
  /** Limits the request to one workspace's folder. */
  directory?: string;
  timeoutMs?: number;
  signal?: AbortSignal;
}

export interface EngineV2Answer {
  status: number;
  /** The parsed body, or its text if it is no JSON. */
  json: unknown;
}

export interface EngineV2Health {
  healthy: true;
  version: string;
  pid: number;
}

export type ManagedEngineV2Handle = ManagedEngineV2;

export async function createManagedOpencodeV2Server(
  options: EngineV2StartOptions,
): Promise<ManagedEngineV2Handle> {
  const { bin: command, rootDir, hostname = "127.0.0.1", port = 0, env, record, signal } = options;
  const { configDirectory = join(rootDir, "config") } = options;
  const password = randomBytes(24).toString("base64url");
  const configFile = await prepareStateFolder(rootDir, configDirectory, options.permissions);
  signal?.throwIfAborted();
  const given = childEnvironment(env);
  const process = {
    command,
    args: ["serve", "--hostname", hostname, "--port", String(port)],
    env: {
      ...given,
      TMPDIR: await temporaryFolder(given),
      OPENCODE_PASSWORD: password,
      OPENCODE_DB: join(rootDir, "opencode.db"),
      OPENCODE_CONFIG_DIR: configDirectory,
    },
    url: serverUrl(hostname, port),
    authProbe: buildEngineAuthProbeHeader(USERNAME, password),
    record,
    announcement: ANNOUNCEMENT,
    termTimeoutMs: 2000,
    killTimeoutMs: 2000,
  };
  const engine = new ManagedEngineV2(process, password, configFile);
  await engine.getReady({ hostname, port, timeoutMs: options.bootTimeoutMs ?? BOOT_TIMEOUT_MS, signal });
  return engine;
}

class ManagedEngineV2 extends EngineProcess {
  readonly username = USERNAME;
  readonly password: string;
  readonly #configFile: EngineV2ConfigFile;
  #url = "";

  constructor(process: EngineProcessOptions, password: string, configFile: EngineV2ConfigFile) {
    super(process);
    this.password = password;
    this.#configFile = configFile;
  }

  /** The engine's origin, which the engine has announced. */
  get url(): string {
    return this.#url;
  }

  get childPid(): number | undefined {
    return this.pid;
  }

  injectProvider(spec: EngineV2ProviderSpec): Promise<void> {
    return this.#configFile.injectProvider(spec);
  }

  setProviders(specs: readonly EngineV2ProviderSpec[]): Promise<void> {
    return this.#configFile.setProviders(specs);
  }

  setSkills(directories: readonly string[]): Promise<void> {
    return this.#configFile.setSkills(directories);
  }

  /** Asks the engine for its health. Also throws when a different process answers at the engine's address. */
  async health(timeoutMs = HEALTH_TIMEOUT_MS): Promise<EngineV2Health> {
    const { status, json } = await this.fetchJson("/api/info", { timeoutMs });
    if (status !== 200 || !isRecord(json)) throw new Error(`OpenCode v2 info returned HTTP ${status}`);
    const { version, pid } = json;
    if (typeof version !== "string" || typeof pid !== "number") {
      throw new Error("OpenCode v2 info returned an invalid payload");
    }
    if (pid !== this.childPid) throw new Error("OpenCode v2 info did not match the spawned child");
    return { healthy: true, version, pid };
  }

  isWell(timeoutMs?: number): Promise<boolean> {
    return this.health(timeoutMs).then(
      () => true,
      () => false,
    );
  }

  /** Sends a request, and returns the answer whatever its status is. */
  async fetchJson(path: string, request: EngineV2Request = {}): Promise<EngineV2Answer> {
    if (!this.#url) throw new Error("OpenCode v2 has not announced its listener");
    const { directory, ...call } = request;
    const { status, text } = await callEngine(engineV2Address(this, directory), path, {
      ...call,
      maxBytes: ENGINE_V2_ANSWER_BYTES,
    });
    if (text === null) throw new Error(`OpenCode v2 did not finish its answer to ${path}`);
    const json = parseJsonOrNothing(text);
    return { status, json: json === undefined ? text : json };
  }

  /** Resolves when the engine answers. */
  async getReady(options: { hostname: string; port: number; timeoutMs: number; signal?: AbortSignal }) {
    const { hostname, port, timeoutMs, signal } = options;
    try {
      await this.boot({
        timeoutMs,
        signal,
        whenAnnounced: async (line, limit) => {
          // Check the announced address, as no other process must get the password. Only this child can write to its
          // output, so the line is genuine.
          this.#url = expectedOrigin(ANNOUNCEMENT.exec(line)?.[1] ?? "", hostname, port);
          while (!limit.aborted && this.isAlive() && !(await this.isWell()))
            await sleep(HEALTH_INTERVAL_MS, limit);
        },
        timedOut: () => this.#failure(`Timed out waiting ${timeoutMs}ms for OpenCode v2 health`),
        ended: () => this.#failure(`OpenCode v2 server exited with code ${this.exitCode}`),
      });
    } catch (error) {
      if (this.childPid !== undefined) throw error;
      throw this.#failure(`Failed to start OpenCode v2 server: ${errorMessage(error)}`);
    }
  }

  #failure(message: string): Error {
    const shown = (text: string) => text.slice(-SHOWN_OUTPUT_CHARS);
    return new Error(`${message}\nstdout:\n${shown(this.stdout)}\nstderr:\n${shown(this.stderr)}`);
  }
}

async function prepareStateFolder(
  rootDir: string,
  configDirectory: string,
  permissions: EngineV2PermissionSource | undefined,
): Promise<EngineV2ConfigFile> {
  const pluginDirectory = join(rootDir, "gateway-quota-plugin");
  for (const path of [rootDir, configDirectory]) await makePrivateDirectory(path);
  await mkdir(pluginDirectory, { recursive: true, mode: 0o700 });
  const plugin = JSON.stringify(pathToFileURL(tidewellGatewayQuotaV2PluginPath()).href);
  const pluginFiles = {
    "package.json": JSON.stringify({ type: "module" }),
    "server.js": `export { default } from ${plugin};\n`,
  };
  for (const [name, text] of Object.entries(pluginFiles)) {
    await writeFileAtomic(join(pluginDirectory, name), text, { mode: 0o600 });
  }
  const configFile = new EngineV2ConfigFile(configDirectory, pluginDirectory, permissions);
  // Write the file anew, as the settings of an earlier run no longer hold.
  await configFile.write();
  return configFile;
}

function childEnvironment(env: Record<string, string> = {}): NodeJS.ProcessEnv {
  const modelsUrl = withoutTrailingSlashes(env.OPENCODE_MODELS_URL || process.env.OPENCODE_MODELS_URL || "");
  return {
    ...engineV2Environment(env),
    ...(env.OPENCODE_CONFIG && { OPENCODE_CONFIG: env.OPENCODE_CONFIG }),
    ...(modelsUrl && { OPENCODE_MODELS_URL: modelsUrl }),
  };
}

function expectedOrigin(announced: string, hostname: string, port: number): string {
  const url = new URL(announced);
  const isExpected =
    url.hostname === hostname &&
    url.port !== "" &&
    url.port !== "0" &&
    (port === 0 || url.port === String(port)) &&
    // Refuse an address with credentials, or with anything behind the port.
    url.href === `${url.origin}/`;
  if (!isExpected) throw new Error("OpenCode v2 announced an unexpected listener");
  return url.origin;
}
