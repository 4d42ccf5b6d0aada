// Starts one process of the second-generation engine in a state folder of its own, and hands it over when it
// has answered as this very process.
import { type ChildProcess, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { sleep, withDeadline } from "../../platform/base/deadline.ts";
import { writeFileAtomic } from "../../platform/base/files.ts";
import { isRecord, parseJsonOrNothing, withoutTrailingSlashes } from "../../platform/base/util.ts";
import { callEngine } from "../calls/call.ts";
import { tidewellGatewayQuotaV2PluginPath } from "../configuration/plugin-paths.ts";
import { createManagedProcessClose, type ManagedProcessClose } from "../process/process-close.ts";
import { buildEngineAuthProbeHeader } from "../process/registry.ts";
import { ENGINE_V2_ANSWER_BYTES, engineV2Address } from "./address.ts";
import { makePrivateDirectory } from "./binary.ts";
import { EngineV2ConfigFile, type EngineV2PermissionSource } from "./config-file.ts";
import { engineV2Environment } from "./environment.ts";
import { traceEngineV2 } from "./left-engines.ts";
import { EngineV2Output } from "./output.ts";
import type { EngineV2ProviderSpec } from "./providers.ts";

export { installOpencodeV2Binary } from "./binary.ts";

const BOOT_TIMEOUT_MS = 60_000;
const HEALTH_TIMEOUT_MS = 5000;
const HEALTH_INTERVAL_MS = 250;
/** A program that the engine started may hold its output pipes open after its end. */
const LAST_OUTPUT_MS = 1000;
const USERNAME = "opencode";

export interface EngineV2StartOptions {
  bin: string;
  /** The engine's state folder. */
  rootDir: string;
  hostname?: string;
  /** 0 lets the engine choose. */
  port?: number;
  bootTimeoutMs?: number;
  env?: Record<string, string>;
  /** Asked at every write of the configuration. */
  permissions?: EngineV2PermissionSource;
  /** Ends the start, and with it the process. */
  signal?: AbortSignal;
}

export interface EngineV2Request {
  method?: string;
  body?: unknown;
  /** Scopes the request to one workspace's folder. */
  directory?: string;
  timeoutMs?: number;
  signal?: AbortSignal;
}

export interface EngineV2Answer {
  status: number;
  /** The parsed body, or its text when it is no JSON. */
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
  const { bin, rootDir, hostname = "127.0.0.1", port = 0, env, signal } = options;
  const password = randomBytes(24).toString("base64url");
  const configFile = await prepareStateFolder(rootDir, options.permissions);
  signal?.throwIfAborted();
  const child = spawn(bin, ["serve", "--hostname", hostname, "--port", String(port)], {
    env: childEnvironment(rootDir, password, env),
    stdio: ["ignore", "pipe", "pipe"],
    windowsHide: true,
  });
  const authProbe = buildEngineAuthProbeHeader(USERNAME, password);
  const addAddress = traceEngineV2(rootDir, child, { bin, authProbe });
  const engine = new ManagedEngineV2(child, password, configFile);
  try {
    await engine.boot({ hostname, port, timeoutMs: options.bootTimeoutMs ?? BOOT_TIMEOUT_MS, signal });
    addAddress(engine.url);
    return engine;
  } catch (error) {
    if (child.pid !== undefined) await engine.close();
    throw error;
  }
}

class ManagedEngineV2 {
  readonly username = USERNAME;
  readonly password: string;
  /** Resolves when the process has ended, for whatever reason. */
  readonly exited: Promise<void>;
  readonly #child: ChildProcess;
  readonly #configFile: EngineV2ConfigFile;
  readonly #output: EngineV2Output;
  readonly #process: ManagedProcessClose;
  readonly #bootFailure: Promise<never>;
  #url = "";

  constructor(child: ChildProcess, password: string, configFile: EngineV2ConfigFile) {
    this.password = password;
    this.#child = child;
    this.#configFile = configFile;
    this.#output = new EngineV2Output(child);
    this.#process = createManagedProcessClose(child, { termTimeoutMs: 2000, killTimeoutMs: 2000 });
    this.exited = this.#process.exited;
    this.#bootFailure = this.#watchForFailure();
    this.#bootFailure.catch(() => {});
  }

  /** The engine's origin, as it announced it. */
  get url(): string {
    return this.#url;
  }

  get childPid(): number | undefined {
    return this.#child.pid;
  }

  get exitCode(): number | null {
    return this.#child.exitCode;
  }

  get stdout(): string {
    return this.#output.stdout;
  }

  get stderr(): string {
    return this.#output.stderr;
  }

  isAlive(): boolean {
    return this.#process.isAlive();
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

  /** Fails as well when another process answers at the engine's address. */
  async health(): Promise<EngineV2Health> {
    const { status, json } = await this.fetchJson("/api/info", { timeoutMs: HEALTH_TIMEOUT_MS });
    if (status !== 200 || !isRecord(json)) throw new Error(`OpenCode v2 info returned HTTP ${status}`);
    const { version, pid } = json;
    if (typeof version !== "string" || typeof pid !== "number") {
      throw new Error("OpenCode v2 info returned an invalid payload");
    }
    if (pid !== this.childPid) throw new Error("OpenCode v2 info did not match the spawned child");
    return { healthy: true, version, pid };
  }

  /** Any status is an answer. */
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

  close(): Promise<void> {
    return this.#process.close();
  }

  /** Completes when the engine answers; it is not closed when it does not. */
  async boot(options: { hostname: string; port: number; timeoutMs: number; signal?: AbortSignal }) {
    const { hostname, port, timeoutMs, signal } = options;
    const answering = async (limit: AbortSignal) => {
      // The password must go to no other process, and only this child can write to its output.
      this.#url = expectedOrigin(await this.#output.announced, hostname, port);
      while (!limit.aborted && this.isAlive() && !(await this.#answers())) {
        await sleep(HEALTH_INTERVAL_MS, limit);
      }
    };
    await withDeadline(timeoutMs, (limit) => Promise.race([answering(limit), this.#bootFailure]), {
      signal: signal ?? null,
      onTimeout: () => this.#failure(`Timed out waiting ${timeoutMs}ms for OpenCode v2 health`),
    });
    if (!this.isAlive()) await this.#bootFailure;
  }

  #answers(): Promise<boolean> {
    return this.health().then(
      () => true,
      () => false,
    );
  }

  #watchForFailure(): Promise<never> {
    const child = this.#child;
    return new Promise((_resolve, reject) => {
      child.on("error", (error) => {
        reject(this.#failure(`Failed to start OpenCode v2 server: ${error.message}`));
      });
      const onEnd = () => reject(this.#failure(`OpenCode v2 server exited with code ${child.exitCode}`));
      child.once("close", onEnd);
      child.once("exit", () => setTimeout(onEnd, LAST_OUTPUT_MS).unref());
    });
  }

  #failure(message: string): Error {
    return new Error(`${message}\n${this.#output.describe()}`);
  }
}

async function prepareStateFolder(
  rootDir: string,
  permissions: EngineV2PermissionSource | undefined,
): Promise<EngineV2ConfigFile> {
  const configDirectory = join(rootDir, "config");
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
  // Whatever an earlier run told the engine no longer holds.
  await configFile.write();
  return configFile;
}

function childEnvironment(
  rootDir: string,
  password: string,
  env: Record<string, string> = {},
): NodeJS.ProcessEnv {
  const modelsUrl = withoutTrailingSlashes(env.OPENCODE_MODELS_URL || process.env.OPENCODE_MODELS_URL || "");
  return {
    ...engineV2Environment(env),
    ...(env.OPENCODE_CONFIG && { OPENCODE_CONFIG: env.OPENCODE_CONFIG }),
    OPENCODE_PASSWORD: password,
    OPENCODE_DB: join(rootDir, "opencode.db"),
    OPENCODE_CONFIG_DIR: join(rootDir, "config"),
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
    // Neither credentials nor anything behind the port.
    url.href === `${url.origin}/`;
  if (!isExpected) throw new Error("OpenCode v2 announced an unexpected listener");
  return url.origin;
}
