// Prepares the engine's environment, so that it starts without a network and behind a proxy.
import { homedir } from "node:os";
import { join } from "node:path";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isRecord, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";

/**
 * The variable with the person's own npm settings, as JSON. The agent's commands get these in place of the engine's.
 */
export const OWN_NPM_SETTINGS = "TIDEWELL_OWN_NPM_SETTINGS";

/**
 * Limits for the engine's package installations. The engine installs a package whenever it builds a folder's instance,
 * and answers nothing there until that has ended. By npm's defaults, that takes 70 seconds without a network, and a
 * quarter of an hour if the registry doesn't answer.
 */
const INSTALL_LIMITS = { fetch_retries: "0", fetch_timeout: "10000" };
/**
 * Makes npm ignore the folder's own settings. A lock file there could name any address for a package. An `.npmrc` could
 * name a registry and send it a variable of the engine, such as a stored key. `location` makes npm skip that `.npmrc`.
 * `global` has to come after it, and keeps the packages in their usual place.
 */
const DEAF_TO_FOLDERS = { package_lock: "false", location: "global", global: "false" };
/**
 * Stops git from fetching missing parts of a repository. The engine asks for the first commit. If that is missing, git
 * would fetch it, and start programs that the repository's own settings and hooks name.
 */
const NO_FETCH = { GIT_NO_LAZY_FETCH: "1" };
const MAX_NPMRC_BYTES = 1024 * 1024;

/** Returns variables to add to `env`. Limits that the user has set, in `env` or in their `.npmrc`, stay. */
export async function npmSettings(env: NodeJS.ProcessEnv): Promise<Record<string, string>> {
  const file = npmValue(env, "userconfig") ?? join(env.HOME || homedir(), ".npmrc");
  const npmrc = await readBoundedRegularTextFile(file, { maxBytes: MAX_NPMRC_BYTES }).catch(() => "");
  const isSet = (key: string) =>
    npmValue(env, key) !== undefined ||
    new RegExp(`^[ \\t]*${key.replace("_", "-")}[ \\t]*=`, "m").test(npmrc);
  const limits = Object.entries(INSTALL_LIMITS).filter(([key]) => !isSet(key));
  const ours = {
    // Skip the audit, which can delay the engine's first installation of packages by minutes.
    npm_config_audit: "false",
    ...variables(limits),
    ...variables(Object.entries(DEAF_TO_FOLDERS)),
    ...NO_FETCH,
  };
  // Use an empty text for missing variables: npm and git treat it as unset.
  const own = Object.fromEntries(Object.keys(ours).map((name) => [name, env[name] ?? ""]));
  return { ...ours, [OWN_NPM_SETTINGS]: JSON.stringify(own) };
}

/** Moves the settings of `DEAF_TO_FOLDERS` to the end, and removes other spellings that would undo them. */
export function withoutFolderSettings(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const deaf = Object.entries(DEAF_TO_FOLDERS);
  const isOverlaid = (name: string) => deaf.some(([key]) => npmKey(name) === key);
  const others = Object.entries(env).filter(([name]) => !isOverlaid(name));
  return { ...Object.fromEntries(others), ...variables(deaf) };
}

/** Returns the person's own values of the settings that the engine's replace. Works in the engine's process. */
export function ownNpmSettings(): JsonRecord {
  return ensurePlainObject(parseJsonOrNothing(process.env[OWN_NPM_SETTINGS] ?? ""));
}

/**
 * Gives an MCP server the person's own npm settings. With the engine's limits, a single short failure of the registry
 * would fail the server's first download.
 */
export function withoutInstallLimits(entry: unknown): unknown {
  if (!isRecord(entry) || !/\bp?np[mx]\b/.test(String(entry.command))) return entry;
  // By npm's default of two retries, a program without a network would outlast the engine's patience. It would then count
  // as one that hangs, and not be started again once the network is there.
  const own: JsonRecord = { npm_config_fetch_retries: "1", ...process.env, ...ownNpmSettings() };
  const names = Object.keys({ ...INSTALL_LIMITS, ...DEAF_TO_FOLDERS }).map((key) => `npm_config_${key}`);
  const lifted = Object.fromEntries(names.map((name) => [name, own[name] ?? ""]));
  return { ...entry, environment: { ...lifted, ...ensurePlainObject(entry.environment) } };
}

function npmValue(env: NodeJS.ProcessEnv, key: string): string | undefined {
  return Object.entries(env).find(([name, value]) => value && npmKey(name) === key)?.[1];
}

/** Returns npm's name of the setting. npm accepts its variables in any letter case. */
function npmKey(variable: string): string | undefined {
  return /^npm_config_(.+)$/.exec(variable.toLowerCase().replaceAll("-", "_"))?.[1];
}

function variables(settings: readonly (readonly [key: string, value: string])[]): Record<string, string> {
  return Object.fromEntries(settings.map(([key, value]) => [`npm_config_${key}`, value]));
}

/**
 * Names of this computer. The engine knows no ranges of addresses. "[::1]" is missing, as some programs fail on
 * brackets in the list.
 */
const THIS_COMPUTER = ["localhost", "127.0.0.1", "::1", "0.0.0.0"];

/**
 * Returns variables to add to `env`, so that calls to this computer use no proxy. The engine would send even these
 * through a proxy, with their tokens: calls of our plugins, to MCP servers and to local models.
 */
export function proxyExceptions(env: NodeJS.ProcessEnv): Record<string, string> {
  if (!Object.entries(env).some(([name, value]) => value && /^https?_proxy$/i.test(name))) return {};
  const server = parseUrl(env.TIDEWELL_SERVER_URL)?.hostname ?? [];
  const withOurs = (own = "") => {
    // "*" means all hosts, but only if it stands alone.
    if (own.trim() === "*") return own;
    const hosts = own.split(",").map((host) => host.trim());
    return [...new Set([hosts, THIS_COMPUTER, server].flat())].filter(Boolean).join(",");
  };
  // Set both spellings: the engine prefers small letters, other programs capital ones.
  return {
    no_proxy: withOurs(env.no_proxy || env.NO_PROXY),
    NO_PROXY: withOurs(env.NO_PROXY || env.no_proxy),
  };
}
