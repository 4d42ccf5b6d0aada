// Records every engine process that a server has started, so that a later server can find engines whose own server is
// gone.
import { join } from "node:path";
import { jsonFileText, writeFileAtOnce } from "@tidewell/base/files.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { readTextAtOnce } from "@tidewell/base/own-files.ts";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { isRecord, nonBlank, parseJsonOrNothing, textOrEmpty } from "@tidewell/base/values.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { withFileLockAtOnce } from "../../platform/store/file-lock.ts";
import { runtimeStorageDir } from "../../platform/store/runtime-db.ts";

const ROLES = ["primary", "draining", "starting"] as const;
export type EngineRole = (typeof ROLES)[number];

export interface EngineRegistryRecord {
  id: string;
  /** The engine's process id. Just before the process exists, this is the owning server's id. */
  pid: number;
  port: number;
  url: string;
  /** Milliseconds since the epoch, or 0 when unknown. */
  startedAt: number;
  role: EngineRole;
  /** Names this start of the owning server, for people who read the file. */
  serverRunId: string;
  ownerPid: number;
  /** The `Authorization` value that the engine accepts. */
  authProbe: string;
  bin: string;
}

/** Returns the registry's file. Each generation of the engine has its own. */
export function engineRegistryFilePath(config: ServerConfig, engine: EngineKind = "v1"): string {
  const folder = runtimeStorageDir(config);
  return join(engine === "v1" ? folder : join(folder, "opencode-v2"), "engine-instances.json");
}

export async function readEngineRegistry(
  config: ServerConfig,
  engine?: EngineKind,
): Promise<EngineRegistryRecord[]> {
  return readRegistryFile(engineRegistryFilePath(config, engine));
}

/** Ids of the records that this process has written. */
const ownRecords = new Set<string>();

/**
 * Whether the record's server is alive. In a container, every run may have the same process id. So a record with this
 * process's id counts only if this process has written it.
 */
export function hasLivingServer({ id, ownerPid }: EngineRegistryRecord): boolean {
  return ownerPid === process.pid ? ownRecords.has(id) : processAlive(ownerPid);
}

export function registerEngineInstance(
  config: ServerConfig,
  record: EngineRegistryRecord,
  engine?: EngineKind,
): Promise<void> {
  if (record.ownerPid === process.pid) ownRecords.add(record.id);
  const path = engineRegistryFilePath(config, engine);
  return mutateRegistry(path, (records) => [...records.filter(({ id }) => id !== record.id), record]);
}

export function updateEngineInstanceRole(config: ServerConfig, id: string, role: EngineRole): Promise<void> {
  return mutateRegistry(engineRegistryFilePath(config), (records) =>
    records.map((record) => (record.id === id ? { ...record, role } : record)),
  );
}

export function removeEngineInstance(config: ServerConfig, id: string, engine?: EngineKind): Promise<void> {
  return removeEngineInstances(config, [id], engine);
}

export function removeEngineInstances(
  config: ServerConfig,
  ids: readonly string[],
  engine?: EngineKind,
): Promise<void> {
  const path = engineRegistryFilePath(config, engine);
  return mutateRegistry(path, (records) => records.filter(({ id }) => !ids.includes(id)));
}

/** Returns the port, or null if the address names none. */
export function portOf(url: string): number | null {
  return Number(parseUrl(url)?.port) || null;
}

/** The last header, as nearly every request goes to the same engine as the one before. */
let last = { login: "", header: "" };

/** Returns the Basic `Authorization` value for an engine's credentials. */
export function buildEngineAuthProbeHeader(username: string, password: string): string {
  const login = `${username}:${password}`;
  if (login !== last.login) last = { login, header: `Basic ${Buffer.from(login).toString("base64")}` };
  return last.header;
}

/**
 * Changes the registry without giving way to other work, so that an engine is on record as soon as it is spawned.
 * Several servers may share the file.
 */
async function mutateRegistry(
  path: string,
  change: (records: EngineRegistryRecord[]) => EngineRegistryRecord[],
): Promise<void> {
  withFileLockAtOnce(path, () => {
    const entries = change(readRegistryFile(path));
    writeFileAtOnce(path, jsonFileText({ version: 1, entries }));
  });
}

/** Reads the registry. An unreadable file counts as empty, as it must not keep a server from starting. */
function readRegistryFile(path: string): EngineRegistryRecord[] {
  const content = parseJsonOrNothing(readTextAtOnce(path));
  if (!isRecord(content) || !Array.isArray(content.entries)) return [];
  return content.entries.flatMap((entry) => parseEntry(entry) ?? []);
}

function parseEntry(entry: unknown): EngineRegistryRecord | undefined {
  if (!isRecord(entry)) return undefined;
  const { id, url, startedAt } = entry;
  const pid = integerWithin(entry.pid, Number.MAX_SAFE_INTEGER);
  const port = integerWithin(entry.port, 65_535);
  const ownerPid = integerWithin(entry.ownerPid, Number.MAX_SAFE_INTEGER);
  if (typeof id !== "string" || !nonBlank(id) || typeof url !== "string" || !nonBlank(url)) return undefined;
  if (pid === undefined || port === undefined || ownerPid === undefined) return undefined;
  return {
    id,
    pid,
    port,
    url,
    startedAt: typeof startedAt === "number" ? startedAt : 0,
    role: ROLES.find((role) => role === entry.role) ?? "primary",
    serverRunId: textOrEmpty(entry.serverRunId),
    ownerPid,
    authProbe: textOrEmpty(entry.authProbe),
    bin: textOrEmpty(entry.bin),
  };
}

/** Returns a whole number from 1 to `max`, also if it is given as text. */
function integerWithin(value: unknown, max: number): number | undefined {
  if (typeof value !== "number" && typeof value !== "string") return undefined;
  const number = Number(value);
  return Number.isInteger(number) && number > 0 && number <= max ? number : undefined;
}
