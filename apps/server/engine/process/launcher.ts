// Starts one engine process with its own credentials, and returns it when it is ready.
import { randomUUID } from "node:crypto";
import { chmod } from "node:fs/promises";
import { delimiter, resolve } from "node:path";
import { serverUrl } from "@tidewell/base/http-url.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { opencodeDataDirs } from "@tidewell/paths";
import { runFirst } from "../configuration/plugin-paths.ts";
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
import { temporaryFolder } from "./temporary-folder.ts";
import { windDown } from "./wind-down.ts";

export const WARM_START_TIMEOUT_MS = 30_000;
/**
 * A longer limit for the first start after an installation, when the system still scans the program and the engine
 * loads packages.
 */
export const COLD_START_TIMEOUT_MS = 120_000;

/** Reads the user's own environment variables as they are now. The engine and its programs get them. */
export type EngineVariables = () => Promise<Record<string, string>>;

/** The options that all engine processes of a server share. */
export interface EngineSpawnTemplate {
  /** The engine's executable. By default "opencode" is searched on the search path. */
  bin?: string;
  cwd: string;
  /** The file of the generated engine configuration, named in `OPENCODE_CONFIG`. */
  runtimeConfigPath: string;
  env: Record<string, string>;
  variables?: EngineVariables;
  /** The files of the user's own settings for all folders. */
  globalFiles?: string[];
  /** Tells whether code that an engine loads for these folders has changed since a time, in epoch milliseconds. */
  hasNewCode?: (folders: readonly string[], since: number) => Promise<boolean>;
  /** Ports that a further engine must not take. */
  reservedPorts: () => number[];
  spawnTimeoutMs?: number;
}

export interface ManagedEngineStartOptions {
  bin?: string;
  cwd?: string;
  /** Variables that replace those of the server's environment. */
  env?: Record<string, string>;
  variables?: EngineVariables;
  hostname?: string;
  /** A fixed port. By default a free port is chosen, and another one if a faster program takes that. */
  port?: number;
  excludedPorts?: number[];
  /** The limit of the start. By default a silent engine gets a second, longer chance. */
  timeoutMs?: number;
  /** Ends the start. An engine that has started by then is closed. */
  signal?: AbortSignal;
  /** Names the process that was started last, as a start may need several. */
  record?: EngineRecord;
}

export interface ManagedEngineHandle extends ManagedProcessClose {
  /** The address that the engine has announced. */
  url: string;
  username: string;
  password: string;
  pid: number | null;
  execution: ManagedEngineExecution;
}

/** Describes how the engine was started, without secrets, so that it can be shown. */
export interface ManagedEngineExecution {
  command: string;
  args: string[];
  cwd?: string;
  /** The variables that the server added to its own environment. */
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

/**
 * Returns the program to start. A relative path begins where the server was started, not in the workspace where the
 * engine starts.
 */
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
  const { env, added } = await makeEnvironment(options, username, password);
  const authHeader = buildEngineAuthProbeHeader(username, password);
  await removeLeftLocks(env);
  await closeDataToOthers(env);
  env.TMPDIR = await temporaryFolder(env);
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
    // Remove the locks now, as another engine may be waiting for them.
    await removeLeftLocks(env);
  };
  let closing: Promise<void> | undefined;
  return { url, username, password, pid, execution, isAlive, exited, close: () => (closing ??= end()) };
}

/**
 * Makes the engine's environment. `added` are the variables that the engine gets on top of the server's own environment
 * and the person's variables.
 */
async function makeEnvironment(
  options: ManagedEngineStartOptions,
  username: string,
  password: string,
): Promise<{ env: NodeJS.ProcessEnv; added: NodeJS.ProcessEnv }> {
  const inherited = { ...process.env, ...withOwnPlaces(await options.variables?.()) };
  const given = { ...inherited, ...options.env };
  const added = {
    ...(await npmSettings(given)),
    ...options.env,
    ...proxyExceptions(given),
    ...runFirst(),
    OPENCODE_SERVER_USERNAME: username,
    OPENCODE_SERVER_PASSWORD: password,
  };
  return { env: withoutFolderSettings(withoutWithheld({ ...inherited, ...added })), added };
}

/**
 * Closes the engine's data folder to other users. It holds all conversations and keys, but the engine makes it readable
 * for every user of this computer.
 */
async function closeDataToOthers(env: NodeJS.ProcessEnv): Promise<void> {
  const [folder] = opencodeDataDirs({ env, homeDir: env.HOME || undefined });
  if (!folder) return;
  try {
    await ensureDir(folder, 0o700);
    // Change an existing folder, too: an engine that was started without this server may have made it.
    await chmod(folder, 0o700);
  } catch {
    // Ignore the failure. If the folder can't be made, the engine says why. If it belongs to another user, that user
    // decides.
  }
}

/** Variables that say where the engine's files lie. */
const PLACES = /^(?:HOME|XDG_\w+_HOME)$/;

/**
 * Leaves out variables of the person's that name other places for the engine's files. There it would find neither the
 * conversations nor the person's rules of permission. The server's search path is added to the person's, as the engine
 * might be found only there.
 */
function withOwnPlaces(variables: Record<string, string> = {}): Record<string, string> {
  const others = Object.fromEntries(Object.entries(variables).filter(([name]) => !PLACES.test(name)));
  if (others.PATH === undefined) return others;
  const folders = new Set([others.PATH, process.env.PATH].filter(Boolean));
  return { ...others, PATH: [...folders].join(delimiter) };
}

function randomSecret(): string {
  return `${randomUUID()}${randomUUID()}`.replaceAll("-", "");
}

/**
 * Variables that the engine never gets, whoever set them: the key of the stored sign-ins, the tokens with which the
 * agent could approve its own requests or upgrade the host, and the one that keeps our rules of permission out.
 */
const WITHHELD = new Set([
  "OPENCODE_PURE",
  "TIDEWELL_ENCRYPTION_KEY",
  "TIDEWELL_TOKEN",
  "TIDEWELL_HOST_TOKEN",
  "TIDEWELL_CONTROL_TOKEN",
]);

function withoutWithheld(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  // Compare in capital letters. Windows ignores the case of names, but the copy of an environment doesn't.
  return Object.fromEntries(Object.entries(env).filter(([name]) => !WITHHELD.has(name.toUpperCase())));
}

const SECRET_ENV_PATTERN = /TOKEN|PASSWORD|USERNAME|AUTH|SECRET|KEY|CREDENTIAL/i;

function describeEnvironment(added: NodeJS.ProcessEnv): ManagedEngineExecution["env"] {
  return Object.entries(withoutWithheld(added))
    .map(([name, value = ""]) => {
      const redacted = SECRET_ENV_PATTERN.test(name);
      return { name, value: redacted ? "<redacted>" : value, redacted };
    })
    .sort((a, b) => a.name.localeCompare(b.name));
}
