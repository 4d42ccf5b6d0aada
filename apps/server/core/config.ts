// Builds the configuration of one server. The command line wins over the environment, that over server.json, and that
// over the defaults.
import { accessSync, constants } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { parentsOf } from "@tidewell/base/contain.ts";
import { shortId } from "@tidewell/base/digests.ts";
import { parseFlag } from "@tidewell/base/env.ts";
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { readJsonFile } from "@tidewell/base/own-files.ts";
import { asStored } from "@tidewell/base/stored-name.ts";
import { isRecord, isText, type JsonRecord, nonBlank, parseList } from "@tidewell/base/values.ts";
import { fromHome, tidewellServerConfigPath } from "@tidewell/paths";
import { requireNoSettings } from "../platform/model/settings-folder.ts";
import { START_WAIT_MS } from "../platform/model/silent-drive.ts";
import type { ServerConfig, TokenSource, WorkspaceInfo } from "../platform/model/types.ts";
import {
  buildWorkspaceInfos,
  type WorkspaceEntry,
  withRealPath,
  workspaceEntryFromJson,
} from "../platform/model/workspace-records.ts";
import type { CliArgs } from "./cli.ts";
import { webSignInCode } from "./web-sign-in.ts";

const DEFAULT_HOST = "127.0.0.1";
const DEFAULT_PORT = 8787;
const DEFAULT_APPROVAL_TIMEOUT_MS = 30_000;

type EngineSettings = Pick<
  ServerConfig,
  "opencodeBaseUrl" | "opencodeDirectory" | "opencodeUsername" | "opencodePassword"
>;

export async function resolveServerConfig(cli: CliArgs): Promise<ServerConfig> {
  const { env } = process;
  // Absolute, since the engine gets paths beside this file, and has another working directory.
  const configPath = resolve(fromHome(cli.configPath || tidewellServerConfigPath()));
  const configDir = dirname(configPath);
  const file = await readConfigFile(configPath);
  const engine = engineSettings(cli, file);
  const entries = withEngineSettings(await workspaceEntries(cli, file, configPath), engine);
  const named = await withoutSettings(buildWorkspaceInfos(entries, configDir), configPath, cli);
  const givenToken = firstFilled(cli.token) ?? (await readTokenFile(cli.tokenFile));
  const token = resolveToken(givenToken, env.TIDEWELL_TOKEN, file.token);
  const givenHostToken = firstFilled(cli.hostToken) ?? (await readTokenFile(cli.hostTokenFile));
  const hostToken = resolveToken(givenHostToken, env.TIDEWELL_HOST_TOKEN, file.hostToken);
  const host = firstFilled(cli.host, env.TIDEWELL_HOST, file.host) ?? DEFAULT_HOST;

  return {
    host,
    port: resolveNumber(cli.port, env.TIDEWELL_PORT, file.port, DEFAULT_PORT),
    token: token.value,
    hostToken: hostToken.value,
    configPath,
    ...engine,
    approval: resolveApproval(cli, file),
    corsOrigins: resolveCorsOrigins(cli, file),
    workspaces: await Promise.all(named.map(withRealPath)),
    authorizedRoots: resolveAuthorizedRoots(file, configDir, named, namedFolders(cli).length > 0),
    servesSaved: !cli.keepsRemotes && namedFolders(cli).length === 0,
    formerRemoteIds: Array.isArray(file.formerRemoteIds) ? file.formerRemoteIds.filter(isText) : [],
    readOnly:
      cli.readOnly ?? parseFlag(process.env.TIDEWELL_READONLY) ?? flagFromJson(file.readOnly) ?? false,
    startedAt: Date.now(),
    tokenSource: token.source,
    hostTokenSource: hostToken.source,
    webSignInCode: webSignInCode(host),
    logFormat:
      cli.logFormat ??
      normalizeLogFormat(env.TIDEWELL_LOG_FORMAT) ??
      normalizeLogFormat(file.logFormat) ??
      "pretty",
    logRequests:
      cli.logRequests ?? parseFlag(env.TIDEWELL_LOG_REQUESTS) ?? flagFromJson(file.logRequests) ?? true,
  };
}

async function readConfigFile(path: string): Promise<JsonRecord> {
  const content = await readJsonFile(path).catch((cause) => {
    const code = errorCode(cause);
    if (code === "EACCES") throw forbidden(path, cause);
    throw unusable(path, code ? `can't be read (${code})` : "is not valid JSON", cause);
  });
  if (content === undefined) return {};
  if (!isRecord(content)) throw unusable(path, "does not hold a JSON object");
  return content;
}

async function readTokenFile(path: string | undefined): Promise<string | undefined> {
  if (!path) return undefined;
  const text = await readFile(fromHome(path), "utf8").catch((cause) => {
    throw unusable(path, `can't be read (${errorCode(cause)})`, cause);
  });
  // Refuse an empty file: if it were ignored, the server would open with another token than the person believes.
  if (!/^\s*\S+\s*$/.test(text)) throw unusable(path, "does not hold one token");
  return text.trim();
}

/**
 * Explains a file that can't be opened. A single start as root can leave folders that nobody else may open. Then this
 * error comes even if the file doesn't exist.
 */
function forbidden(path: string, cause: unknown): Error {
  const isClosed = (place: string) => {
    try {
      accessSync(place, constants.R_OK);
      return false;
    } catch (error) {
      return errorCode(error) === "EACCES";
    }
  };
  const place = [...parentsOf(path).reverse(), path].find(isClosed) ?? path;
  return new Error(`You may not read ${place}: it belongs to somebody else, or its permissions forbid it.`, {
    cause,
  });
}

function unusable(path: string, fault: string, cause?: unknown): Error {
  return new Error(`${path} ${fault}; correct the file or move it away.`, { cause });
}

/** Returns the workspaces of the first source that names any. */
async function workspaceEntries(
  cli: CliArgs,
  file: JsonRecord,
  configPath: string,
): Promise<WorkspaceEntry[]> {
  const named = await Promise.all(namedFolders(cli).map(async (name) => ({ path: await namedPlace(name) })));
  if (!cli.keepsRemotes) return named.length > 0 ? named : savedEntries(file, configPath);
  return [
    ...named,
    ...savedEntries(file, configPath).filter(({ workspaceType }) => workspaceType === "remote"),
  ];
}

/** Returns the place of a folder that was named for this start. A relative path begins in the working directory. */
async function namedPlace(name: string): Promise<string> {
  const path = resolve(fromHome(name));
  return (await askFolder(path, START_WAIT_MS)).isSilent ? path : asStored(path);
}

/** Leaves out a saved workspace that would open the server's settings to the agent. One that was named fails the start. */
async function withoutSettings(
  workspaces: WorkspaceInfo[],
  configPath: string,
  cli: CliArgs,
): Promise<WorkspaceInfo[]> {
  const isNamed = !cli.keepsRemotes && namedFolders(cli).length > 0;
  const isFine = async ({ workspaceType, path }: WorkspaceInfo) => {
    if (workspaceType === "remote" || path === "") return true;
    return requireNoSettings(path, configPath).then(
      () => true,
      (error) => {
        if (isNamed) throw error;
        console.warn(`[tidewell] ${errorMessage(error)}`);
        return false;
      },
    );
  };
  const areFine = await Promise.all(workspaces.map(isFine));
  return workspaces.filter((_, index) => areFine[index]);
}

function savedEntries(file: JsonRecord, configPath: string): WorkspaceEntry[] {
  if (!Array.isArray(file.workspaces)) return [];
  return file.workspaces.map((value, index) => {
    const entry = workspaceEntryFromJson(value);
    // An ignored entry would be lost with the next rewrite of the file.
    if (!entry) throw unusable(configPath, `holds something else than an object at workspaces[${index}]`);
    return entry;
  });
}

/** Returns the folders named on the command line, else those of the environment. */
function namedFolders(cli: CliArgs): string[] {
  return cli.workspaces.length > 0 ? cli.workspaces : parseList(process.env.TIDEWELL_WORKSPACES);
}

function engineSettings(cli: CliArgs, file: JsonRecord): EngineSettings {
  const { env } = process;
  // An empty environment variable counts too: it switches off the value of the file.
  const setting = (option: string | undefined, variable: string | undefined, stored: unknown) =>
    (option ?? variable ?? text(stored)) || undefined;
  return {
    opencodeBaseUrl: setting(cli.opencodeBaseUrl, env.TIDEWELL_OPENCODE_BASE_URL, file.opencodeBaseUrl),
    opencodeDirectory: setting(
      cli.opencodeDirectory,
      env.TIDEWELL_OPENCODE_DIRECTORY,
      file.opencodeDirectory,
    ),
    opencodeUsername: setting(cli.opencodeUsername, env.TIDEWELL_OPENCODE_USERNAME, file.opencodeUsername),
    opencodePassword: setting(cli.opencodePassword, env.TIDEWELL_OPENCODE_PASSWORD, file.opencodePassword),
  };
}

/** Gives the server's engine to workspaces that name none of their own. */
function withEngineSettings(entries: WorkspaceEntry[], engine: EngineSettings): WorkspaceEntry[] {
  return entries.map((entry) => {
    const completed: WorkspaceEntry = {
      ...entry,
      baseUrl: entry.baseUrl || engine.opencodeBaseUrl,
      directory: entry.directory || (entries.length === 1 ? engine.opencodeDirectory : undefined),
    };
    // Another host must not get the server's engine credentials.
    const elsewhere = entry.workspaceType === "remote" && (entry.baseUrl || entry.tidewellHostUrl);
    if (!elsewhere) {
      completed.opencodeUsername = entry.opencodeUsername || engine.opencodeUsername;
      completed.opencodePassword = entry.opencodePassword || engine.opencodePassword;
    }
    return completed;
  });
}

/** Chooses the token. An empty one counts as none: it would let everybody in, or lock everybody out. */
function resolveToken(
  cli: string | undefined,
  env: string | undefined,
  file: unknown,
): { value: string; source: TokenSource } {
  const given: [TokenSource, unknown][] = [
    ["cli", cli],
    ["env", env],
    ["file", file],
  ];
  for (const [source, candidate] of given) {
    const value = firstFilled(candidate);
    if (value) return { value, source };
  }
  return { value: shortId(), source: "generated" };
}

function resolveApproval(cli: CliArgs, file: JsonRecord): ServerConfig["approval"] {
  const { env } = process;
  const stored = isRecord(file.approval) ? file.approval : {};
  const mode = cli.approvalMode ?? env.TIDEWELL_APPROVAL_MODE ?? stored.mode;
  return {
    mode: mode === "auto" ? "auto" : "manual",
    timeoutMs: resolveNumber(
      cli.approvalTimeoutMs,
      env.TIDEWELL_APPROVAL_TIMEOUT_MS,
      stored.timeoutMs,
      DEFAULT_APPROVAL_TIMEOUT_MS,
    ),
  };
}

function resolveCorsOrigins(cli: CliArgs, file: JsonRecord): string[] {
  if (cli.corsOrigins) return cli.corsOrigins;
  const fromEnv = process.env.TIDEWELL_CORS_ORIGINS;
  if (fromEnv) return parseList(fromEnv);
  if (typeof file.corsOrigins === "string") return parseList(file.corsOrigins);
  return Array.isArray(file.corsOrigins) ? file.corsOrigins.filter(isText) : ["*"];
}

/**
 * Returns the folders that the server may read. Blank entries are ignored, as they would stand for the file's folder or
 * the working directory. Folders named for this start are always authorised, whatever the file lists.
 */
function resolveAuthorizedRoots(
  file: JsonRecord,
  configDir: string,
  workspaces: WorkspaceInfo[],
  areNamed: boolean,
): string[] {
  const stored = Array.isArray(file.authorizedRoots) ? file.authorizedRoots : [];
  const roots = stored
    .filter(isText)
    .filter((root) => root.trim() !== "")
    .map((root) => resolve(configDir, fromHome(root)));
  const local = workspaces.filter(({ workspaceType }) => workspaceType !== "remote");
  const folders = local.map(({ path }) => path).filter((path) => path !== "");
  if (roots.length === 0) return folders;
  return areNamed ? [...new Set([...roots, ...folders])] : roots;
}

/** Chooses a number. If the first source holds no number, the default counts, not the next source. */
function resolveNumber(
  cli: number | undefined,
  env: string | undefined,
  file: unknown,
  fallback: number,
): number {
  const chosen = cli ?? (env || (nonBlank(file) ?? file));
  const value = typeof chosen === "string" ? Number(chosen) : chosen;
  return typeof value === "number" && Number.isFinite(value) ? value : fallback;
}

function normalizeLogFormat(value: unknown): string | undefined {
  const format = nonBlank(value)?.toLowerCase();
  if (format === "json") return "json";
  return format === "pretty" || format === "text" || format === "human" ? "pretty" : undefined;
}

function flagFromJson(value: unknown): boolean | undefined {
  return typeof value === "boolean" ? value : parseFlag(text(value));
}

/** Returns the first text that is not blank, without blanks around it: no client could send a token with them. */
function firstFilled(...values: unknown[]): string | undefined {
  return values.map(nonBlank).find((value) => value !== undefined);
}

function text(value: unknown): string | undefined {
  return isText(value) ? value : undefined;
}
