// Starts one engine process, with credentials of its own, and hands it over when it is ready.
import { randomUUID } from "node:crypto";
import { chmod } from "node:fs/promises";
import { delimiter, resolve } from "node:path";
import { serverUrl } from "@tidewell/base/http-url.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { opencodeDataDirs } from "@tidewell/paths";
import { EngineProcess } from "./engine-process.ts";
import type { EngineRecord } from "./engine-record.ts";
import { findFreePort } from "./free-port.ts";
import { removeLeftLocks } from "./left-locks.ts";
import { npmSettings, proxyExceptions, withoutFolderSettings } from "./network-environment.ts";
import type { ManagedProcessClose } from "./process-close.ts";
import { buildEngineAuthProbeHeader } from "./registry.ts";
import {
  ENGINE_ANNOUNCEMENT,
  engineReady,
  ManagedOpencodeExitError,
  ManagedOpencodeTimeoutError,
} from "./startup.ts";
import { windDown } from "./wind-down.ts";

export const WARM_START_TIMEOUT_MS = 30_000;
/** The first start after an installation: the system still scans the program, the engine loads packages. */
export const COLD_START_TIMEOUT_MS = 120_000;

/** The user's own environment variables as they are now, for the engine and whatever it starts. */
export type EngineVariables = () => Promise<Record<string, string>>;

/** What every spawn of a server's engine has in common. */
export interface EngineSpawnTemplate {
  /** The engine executable; without it "opencode" on the search path. */
  bin?: string;
  cwd: string;
  /** The generated engine configuration, handed over as `OPENCODE_CONFIG`. */
  runtimeConfigPath: string;
  env: Record<string, string>;
  variables?: EngineVariables;
  /** The user's own settings for all folders. */
  globalFiles?: string[];
  /** Ports that a further engine must not take. */
  reservedPorts: () => number[];
  spawnTimeoutMs?: number;
}

export interface ManagedEngineStartOptions {
  bin?: string;
  cwd?: string;
  /** Laid over the environment of the server. */
  env?: Record<string, string>;
  variables?: EngineVariables;
  hostname?: string;
  /** Without it a free port is taken, and another one should somebody be faster. */
  port?: number;
  excludedPorts?: number[];
  /** Limit of the start; without it a silent engine gets a second, longer chance. */
  timeoutMs?: number;
  /** Ends the start; an engine that was started by then is closed. */
  signal?: AbortSignal;
  /** Names the process that was started last: a start may need several. */
  record?: EngineRecord;
}

export interface ManagedEngineHandle extends ManagedProcessClose {
  /** As the engine announced it. */
  url: string;
  username: string;
  password: string;
  pid: number | null;
  execution: ManagedEngineExecution;
}

/** How the engine was started, fit to be shown. */
export interface ManagedEngineExecution {
  command: string;
  args: string[];
  cwd?: string;
  /** Only what the server added to its own environment. */
  env: { name: string; value: string; redacted: boolean }[];
}

export async function createManagedOpencodeServer(
  options: ManagedEngineStartOptions = {},
): Promise<ManagedEngineHandle> {
  const host = options.hostname ?? "127.0.0.1";
  const port = options.port ?? (await findFreePort(host, options.excludedPorts));
  try {
    return await startManagedOpencodeServer(options, host, port);
  } catch (error) {
    if (options.port === undefined && isRetryableAddressInUseExit(error)) {
      const otherPort = await findFreePort(host, [...(options.excludedPorts ?? []), port]);
      return await startManagedOpencodeServer(options, host, otherPort);
    }
    if (options.timeoutMs === undefined && isRetryableStartupTimeout(error)) {
      return await startManagedOpencodeServer({ ...options, timeoutMs: COLD_START_TIMEOUT_MS }, host, port);
    }
    throw error;
  }
}

function isRetryableAddressInUseExit(error: unknown): boolean {
  return error instanceof ManagedOpencodeExitError && error.exitCode === 1 && error.addressInUse;
}

function isRetryableStartupTimeout(error: unknown): boolean {
  return error instanceof ManagedOpencodeTimeoutError && error.silent;
}

/** A relative path is meant from where the server was started, never from the workspace that the engine starts in. */
function engineCommand(bin = ""): string {
  const command = bin.trim() || "opencode";
  return /[\\/]/.test(command) ? resolve(command) : command;
}

async function startManagedOpencodeServer(
  options: ManagedEngineStartOptions,
  host: string,
  port: number,
): Promise<ManagedEngineHandle> {
  const username = randomSecret();
  const password = randomSecret();
  const command = engineCommand(options.bin);
  const args = ["serve", "--hostname", host, "--port", String(port), "--cors", "*"];
  const inherited = { ...process.env, ...withOwnSearchPath(await options.variables?.()) };
  const given = { ...inherited, ...options.env };
  const added = {
    ...(await npmSettings(given)),
    ...options.env,
    ...proxyExceptions(given),
    OPENCODE_SERVER_USERNAME: username,
    OPENCODE_SERVER_PASSWORD: password,
  };
  const env = withoutFolderSettings(withoutServerSecrets({ ...inherited, ...added }));
  const authHeader = buildEngineAuthProbeHeader(username, password);
  await removeLeftLocks(env);
  await closeDataToOthers(env);
  const engine = new EngineProcess({
    command,
    args,
    cwd: options.cwd,
    env,
    url: serverUrl(host, port),
    authProbe: authHeader,
    ownGroup: true,
    record: options.record,
    announcement: ENGINE_ANNOUNCEMENT,
  });
  const url = await engineReady(engine, options.timeoutMs ?? WARM_START_TIMEOUT_MS, options.signal);
  const execution = { command, args, cwd: options.cwd, env: describeEnvironment(added) };
  const { pid = null, isAlive, exited } = engine;
  const end = async () => {
    if (isAlive()) await windDown({ baseUrl: url, authHeader });
    await engine.close();
    // Another engine may be waiting for them.
    await removeLeftLocks(env);
  };
  let closing: Promise<void> | undefined;
  return { url, username, password, pid, execution, isAlive, exited, close: () => (closing ??= end()) };
}

/** It holds all conversations and keys, and the engine itself makes it readable for every user of this computer. */
async function closeDataToOthers(env: NodeJS.ProcessEnv): Promise<void> {
  const [folder] = opencodeDataDirs({ env, homeDir: env.HOME || undefined });
  if (!folder) return;
  try {
    await ensureDir(folder, 0o700);
    // An engine that was used by itself may have made it.
    await chmod(folder, 0o700);
  } catch {
    // Where it can't be made, the engine says why. Where it is somebody else's, that one decides.
  }
}

/** A search path among the person's variables comes first, not alone: the engine itself might not be found. */
function withOwnSearchPath(variables: Record<string, string> = {}): Record<string, string> {
  if (variables.PATH === undefined) return variables;
  const folders = [variables.PATH, process.env.PATH].filter(Boolean);
  return { ...variables, PATH: folders.join(delimiter) };
}

function randomSecret(): string {
  return `${randomUUID()}${randomUUID()}`.replaceAll("-", "");
}

/**
 * Never given to the engine, whoever set them: the key of the stored sign-ins, and the tokens with which the
 * agent could approve its own requests or upgrade the host.
 */
const SERVER_SECRETS = new Set([
  "TIDEWELL_ENCRYPTION_KEY",
  "TIDEWELL_TOKEN",
  "TIDEWELL_HOST_TOKEN",
  "TIDEWELL_CONTROL_TOKEN",
]);

function withoutServerSecrets(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  // Names have no letter case on Windows, but the copy of an environment has.
  return Object.fromEntries(Object.entries(env).filter(([name]) => !SERVER_SECRETS.has(name.toUpperCase())));
}

const SECRET_ENV_PATTERN = /TOKEN|PASSWORD|USERNAME|AUTH|SECRET|KEY|CREDENTIAL/i;

function describeEnvironment(added: NodeJS.ProcessEnv): ManagedEngineExecution["env"] {
  return Object.entries(withoutServerSecrets(added))
    .map(([name, value = ""]) => {
      const redacted = SECRET_ENV_PATTERN.test(name);
      return { name, value: redacted ? "<redacted>" : value, redacted };
    })
    .sort((a, b) => a.name.localeCompare(b.name));
}
