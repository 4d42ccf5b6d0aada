// What an engine needs in its environment to start without a network, and behind a proxy.
import { homedir } from "node:os";
import { join } from "node:path";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isRecord, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";

/** Holds, as JSON, what the agent's commands get in place of the settings that are meant for the engine alone. */
export const OWN_NPM_SETTINGS = "TIDEWELL_OWN_NPM_SETTINGS";

/**
 * Each time the engine builds a folder's instance it installs a package, and answers nothing there until that has
 * ended: by npm's defaults 70 seconds without a network, and a quarter of an hour with a registry that stays silent.
 */
const INSTALL_LIMITS = { fetch_retries: "0", fetch_timeout: "10000" };
/**
 * The install would obey what it finds in the folder: a lock file that names any address for a package, and an
 * `.npmrc` that names a registry and sends it a variable of the engine, such as a stored key. `location` makes npm
 * pass over that `.npmrc`, and `global`, which has to come after it, keeps the packages in their usual place.
 */
const DEAF_TO_FOLDERS = { package_lock: "false", location: "global", global: "false" };
/**
 * The engine asks git for a repository's first commit. Where that is missing git would fetch it, and start for this
 * whatever programs the repository's own settings and hooks name.
 */
const NO_FETCH = { GIT_NO_LAZY_FETCH: "1" };
const MAX_NPMRC_BYTES = 1024 * 1024;

/** What is laid over `env`. A limit that the user has set, there or in their `.npmrc`, stays. */
export async function npmSettings(env: NodeJS.ProcessEnv): Promise<Record<string, string>> {
  const file = npmValue(env, "userconfig") ?? join(env.HOME || homedir(), ".npmrc");
  const npmrc = await readBoundedRegularTextFile(file, { maxBytes: MAX_NPMRC_BYTES }).catch(() => "");
  const isSet = (key: string) =>
    npmValue(env, key) !== undefined ||
    new RegExp(`^[ \\t]*${key.replace("_", "-")}[ \\t]*=`, "m").test(npmrc);
  const limits = Object.entries(INSTALL_LIMITS).filter(([key]) => !isSet(key));
  const ours = {
    // The audit of the engine's first package installation can hold its start for minutes.
    npm_config_audit: "false",
    ...variables(limits),
    ...variables(Object.entries(DEAF_TO_FOLDERS)),
    ...NO_FETCH,
  };
  // To npm and git an empty variable is none.
  const own = Object.fromEntries(Object.keys(ours).map((name) => [name, env[name] ?? ""]));
  return { ...ours, [OWN_NPM_SETTINGS]: JSON.stringify(own) };
}

/** The environment of an engine, in which nothing stands before or after those settings that would undo them. */
export function withoutFolderSettings(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const deaf = Object.entries(DEAF_TO_FOLDERS);
  const isOverlaid = (name: string) => deaf.some(([key]) => npmKey(name) === key);
  const others = Object.entries(env).filter(([name]) => !isOverlaid(name));
  return { ...Object.fromEntries(others), ...variables(deaf) };
}

/** In an engine: what the person had in place of the settings that were laid over theirs. */
export function ownNpmSettings(): JsonRecord {
  return ensurePlainObject(parseJsonOrNothing(process.env[OWN_NPM_SETTINGS] ?? ""));
}

/** An MCP server inherits them, by which one hiccup of the registry would fail its first download. */
export function withoutInstallLimits(entry: unknown): unknown {
  if (!isRecord(entry) || !/\bp?np[mx]\b/.test(String(entry.command))) return entry;
  const own = { ...process.env, ...ownNpmSettings() };
  const names = Object.keys({ ...INSTALL_LIMITS, ...DEAF_TO_FOLDERS }).map((key) => `npm_config_${key}`);
  const lifted = Object.fromEntries(names.map((name) => [name, own[name] ?? ""]));
  return { ...entry, environment: { ...lifted, ...ensurePlainObject(entry.environment) } };
}

function npmValue(env: NodeJS.ProcessEnv, key: string): string | undefined {
  return Object.entries(env).find(([name, value]) => value && npmKey(name) === key)?.[1];
}

/** npm reads its variables in any letter case. */
function npmKey(variable: string): string | undefined {
  return /^npm_config_(.+)$/.exec(variable.toLowerCase().replaceAll("-", "_"))?.[1];
}

function variables(settings: readonly (readonly [key: string, value: string])[]): Record<string, string> {
  return Object.fromEntries(settings.map(([key, value]) => [`npm_config_${key}`, value]));
}

/** The engine knows no ranges. "[::1]" is left to those who need it: some programs fail on brackets in the list. */
const THIS_COMPUTER = ["localhost", "127.0.0.1", "::1", "0.0.0.0"];

/**
 * What is laid over `env`. The engine sends even calls to this computer through a proxy, with their tokens: those of
 * our plugins, to MCP servers and to local models.
 */
export function proxyExceptions(env: NodeJS.ProcessEnv): Record<string, string> {
  if (!Object.entries(env).some(([name, value]) => value && /^https?_proxy$/i.test(name))) return {};
  const server = parseUrl(env.TIDEWELL_SERVER_URL)?.hostname ?? [];
  const withOurs = (own = "") => {
    // It means all hosts only where it stands alone.
    if (own.trim() === "*") return own;
    const hosts = own.split(",").map((host) => host.trim());
    return [...new Set([hosts, THIS_COMPUTER, server].flat())].filter(Boolean).join(",");
  };
  // The engine prefers the small name, other programs the capital one.
  return {
    no_proxy: withOurs(env.no_proxy || env.NO_PROXY),
    NO_PROXY: withOurs(env.NO_PROXY || env.no_proxy),
  };
}
