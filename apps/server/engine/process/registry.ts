// A record on disk of every engine process that a server started, so that a later start can find those
// whose server is gone.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { jsonFileText, writeFileAtOnce } from "@tidewell/base/files.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { isRecord, nonBlank, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { withFileLockAtOnce } from "../../platform/store/file-lock.ts";
import { runtimeStorageDir } from "../../platform/store/runtime-db.ts";

const ROLES = ["primary", "draining", "starting"] as const;
export type EngineRole = (typeof ROLES)[number];

export interface EngineRegistryRecord {
  id: string;
  /** That of the owning server from just before the process exists until it does. */
  pid: number;
  port: number;
  url: string;
  /** Milliseconds since the epoch, or 0 when unknown. */
  startedAt: number;
  role: EngineRole;
  /** Which start of the owning server this was; for people who read the file. */
  serverRunId: string;
  ownerPid: number;
  /** The `Authorization` value that the engine accepts. */
  authProbe: string;
  bin: string;
}

/** Each generation of the engine has a registry of its own. */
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

/** Ids of the records that this very process has written. */
const ownRecords = new Set<string>();

/** In a container every run may have the same process id: then a record of another run is nobody's. */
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

/** Null for an address without a port of its own. */
export function portOf(url: string): number | null {
  return Number(parseUrl(url)?.port) || null;
}

/** Nearly every request goes to the same engine as the one before. */
let last = { login: "", header: "" };

/** The Basic `Authorization` value for the credentials of one engine. */
export function buildEngineAuthProbeHeader(username: string, password: string): string {
  const login = `${username}:${password}`;
  if (login !== last.login) last = { login, header: `Basic ${Buffer.from(login).toString("base64")}` };
  return last.header;
}

/** Without giving way to anything else: an engine is on record when its spawn is. Several servers may share the file. */
async function mutateRegistry(
  path: string,
  change: (records: EngineRegistryRecord[]) => EngineRegistryRecord[],
): Promise<void> {
  withFileLockAtOnce(path, () => {
    const entries = change(readRegistryFile(path));
    writeFileAtOnce(path, jsonFileText({ version: 1, entries }));
  });
}

/** A file that cannot be understood must not keep a server from starting: it counts as empty. */
function readRegistryFile(path: string): EngineRegistryRecord[] {
  const content = parseJsonOrNothing(readText(path));
  if (!isRecord(content) || !Array.isArray(content.entries)) return [];
  return content.entries.flatMap((entry) => parseEntry(entry) ?? []);
}

function readText(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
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

/** A whole number from 1 to `max`, or text that reads as one. */
function integerWithin(value: unknown, max: number): number | undefined {
  if (typeof value !== "number" && typeof value !== "string") return undefined;
  const number = Number(value);
  return Number.isInteger(number) && number > 0 && number <= max ? number : undefined;
}

function textOrEmpty(value: unknown): string {
  return typeof value === "string" ? value : "";
}
