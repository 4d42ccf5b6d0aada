// `desktop-bootstrap.json` says to which control plane this machine belongs, whether sign-in is required, and the
// brand. The file can hold one-time tokens. The server reads the organisation's link in it.
import { readFileSync, rmSync, statSync } from "node:fs";
import { basename } from "node:path";
import { errorMessage } from "@tidewell/base/errors.ts";
import { changeFile, jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import {
  type BootstrapConfigDebug,
  type DesktopBootstrapConfig,
  ORGANIZATION_LINK_KEY,
  type OrganizationLink,
  type ReadBootstrapConfig,
} from "@tidewell/types";

const FILE_NAME = "desktop-bootstrap.json";
const MAX_BYTES = 1024 * 1024;
const MAX_NAME_LENGTH = 64;
const PRIVATE = { mode: 0o600 };

export interface BootstrapConfigOptions {
  path: string;
  /** Path at which older versions kept the file. */
  legacyPath: string;
  home: string;
  env: NodeJS.ProcessEnv;
  baseUrl: string;
  /** Whether this build requires a sign-in, whatever the file says. */
  requireSignin: boolean;
}

interface Found {
  path: string;
  text: string;
  config: DesktopBootstrapConfig;
  changedAt: number;
}

export function createBootstrapConfigFile(options: BootstrapConfigOptions) {
  const { path, home, env, baseUrl } = options;
  const envOverride = env.TIDEWELL_DESKTOP_BOOTSTRAP_PATH ?? null;
  const legacyPath = nonBlank(envOverride) || options.legacyPath === path ? null : options.legacyPath;
  let hasWarned = false;

  const effective = (config: DesktopBootstrapConfig): DesktopBootstrapConfig => ({
    ...config,
    requireSignin: options.requireSignin || config.requireSignin,
  });
  const asRead = (found: Found | undefined): ReadBootstrapConfig => {
    const config = found?.config ?? { baseUrl, requireSignin: false };
    return { ...effective(config), fromFile: found !== undefined };
  };
  const findNewest = (): Found | undefined => {
    const own = find(path);
    const legacy = legacyPath ? find(legacyPath) : undefined;
    return own && legacy ? (legacy.changedAt > own.changedAt ? legacy : own) : (own ?? legacy);
  };
  const store = (record: JsonRecord, linkFor: (config: DesktopBootstrapConfig) => unknown) =>
    changeFile(path, async () => {
      const config = { ...normalize(record, baseUrl), writtenAt: new Date().toISOString() };
      const link = linkFor(config);
      const stored = { ...config, ...(link !== undefined && { [ORGANIZATION_LINK_KEY]: link }) };
      await writeFileAtomic(path, jsonFileText(stored), PRIVATE);
      return effective(stored);
    });

  return {
    readSync: () => asRead(findNewest()),
    read: (): Promise<ReadBootstrapConfig> =>
      changeFile(path, async () => {
        const found = findNewest();
        if (!found && !hasWarned) console.warn("[desktop-bootstrap] falling back to defaults");
        hasWarned = !found;
        if (found?.path === legacyPath) {
          await writeFileAtomic(path, found.text, PRIVATE).catch((error) =>
            console.warn("[desktop-bootstrap] the older file could not be copied", error),
          );
        }
        return asRead(found);
      }),
    /**
     * Stores a record. The organisation's link stays as long as the control plane is the same. The record can't change
     * it.
     */
    write: (record: JsonRecord) =>
      store(record, (config) => {
        const link = find(path)?.config[ORGANIZATION_LINK_KEY];
        return isRecord(link) && link.baseUrl === config.baseUrl ? link : undefined;
      }),
    /** Stores what a verified connect link says. From now on, the server trusts the link's control plane. */
    writeLinked: (record: JsonRecord) =>
      store(record, (config): OrganizationLink => {
        return { completedAt: new Date().toISOString(), baseUrl: config.baseUrl };
      }),
    clear: (): Promise<void> =>
      changeFile(path, async () => {
        for (const file of [path, legacyPath]) if (file && isOurs(file)) rmSync(file, { force: true });
      }),
    async debug(): Promise<BootstrapConfigDebug> {
      const facts = {
        path,
        legacyPath,
        legacyExists: legacyPath !== null && statSync(legacyPath, { throwIfNoEntry: false }) !== undefined,
        home,
        envHome: env.HOME ?? null,
        envOverride,
        exists: statSync(path, { throwIfNoEntry: false }) !== undefined,
      };
      try {
        const raw = facts.exists ? readText(path) : null;
        const parsed = raw === null ? null : (parseJsonc(raw).value ?? null);
        return { ...facts, raw, parsed, normalized: normalizeStored(parsed) ?? null, error: null };
      } catch (error) {
        return { ...facts, raw: null, parsed: null, normalized: null, error: errorMessage(error) };
      }
    },
  };
}

/** Reads a configuration. Returns undefined for a file that is missing or cannot be used. */
function find(path: string): Found | undefined {
  try {
    const text = readText(path);
    const config = normalizeStored(parseJsonc(text).value);
    return config && { path, text, config, changedAt: statSync(path).mtimeMs };
  } catch {
    return undefined;
  }
}

/**
 * Tells whether the file may be removed. The environment can name any file, so one with another name has to look like
 * ours.
 */
function isOurs(path: string): boolean {
  return basename(path) === FILE_NAME || find(path) !== undefined;
}

function readText(path: string): string {
  const info = statSync(path);
  if (!info.isFile() || info.size > MAX_BYTES) throw new Error(`${path} is no file of a usable size`);
  return readFileSync(path, "utf8");
}

function normalizeStored(value: unknown): DesktopBootstrapConfig | undefined {
  const baseUrl = isRecord(value) ? nonBlank(value.baseUrl) : undefined;
  return isRecord(value) && baseUrl ? { ...normalize(value, baseUrl), ...linkOf(value) } : undefined;
}

function linkOf({ [ORGANIZATION_LINK_KEY]: link }: JsonRecord) {
  return isRecord(link) ? { [ORGANIZATION_LINK_KEY]: link } : {};
}

/** Checks a record and leaves out the organisation's link. Fields that only others read stay as they are. */
function normalize(record: JsonRecord, defaultBaseUrl: string): DesktopBootstrapConfig {
  const texts = ["apiBaseUrl", "brandAppName", "brandLogoUrl", "brandIconUrl", "writtenAt"];
  const own = new Set(["__proto__", "fromFile", ORGANIZATION_LINK_KEY, ...texts]);
  const others = Object.entries(record).filter(([key]) => !own.has(key));
  const filled = texts.flatMap((key) => {
    const text = nonBlank(record[key]);
    return text ? [[key, key === "brandAppName" ? text.slice(0, MAX_NAME_LENGTH).trim() : text]] : [];
  });
  return {
    ...Object.fromEntries(others),
    ...Object.fromEntries(filled),
    baseUrl: nonBlank(record.baseUrl) ?? defaultBaseUrl,
    requireSignin: record.requireSignin === true,
  };
}
