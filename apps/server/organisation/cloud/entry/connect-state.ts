// Stores `connect-state.json`: the Connect switch, and the host's own copy of the cloud's MCP entry. Several servers
// may share the file. A server that changes the switch must not restore an entry that another one has signed out of.
import { join } from "node:path";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../../platform/model/types.ts";
import { runtimeStorageDir } from "../../../platform/store/engine-config.ts";
import { withFileLock } from "../../../platform/store/file-lock.ts";
import type { CloudMcpDesiredConfig } from "../contracts.ts";

export const CONNECT_STATE_FILE = "connect-state.json";
export const CONNECT_STATE_MAX_BYTES = 16 * 1024;

export interface ConnectState {
  connectEnabled: boolean;
  updatedAt: number;
  cloudMcp: CloudMcpDesiredConfig | null;
}

export interface ConnectStateInspection {
  /** "missing" only if the file was never written, not if it is unusable. */
  status: "missing" | "available" | "invalid" | "unreadable";
  /** The stored state, or the default one unless the status is "available". */
  state: ConnectState;
}

export interface ConnectStateReadOptions {
  maxBytes?: number;
  signal?: AbortSignal;
}

/** Reads the state. Only throws when the signal fires, with the signal's reason. */
export async function inspectConnectState(
  config: ServerConfig,
  { maxBytes = CONNECT_STATE_MAX_BYTES, signal }: ConnectStateReadOptions = {},
): Promise<ConnectStateInspection> {
  try {
    const text = await readBoundedRegularTextFile(connectStatePath(config), { maxBytes, signal });
    const state = normalizeConnectState(parseJsonOrNothing(text));
    return state ? { status: "available", state } : { status: "invalid", state: defaultState() };
  } catch (error) {
    signal?.throwIfAborted();
    return { status: errorCode(error) === "ENOENT" ? "missing" : "unreadable", state: defaultState() };
  }
}

export async function readConnectState(config: ServerConfig): Promise<ConnectState> {
  return (await inspectConnectState(config)).state;
}

export async function readConnectCloudMcp(config: ServerConfig): Promise<CloudMcpDesiredConfig | null> {
  return (await readConnectState(config)).cloudMcp;
}

export function writeConnectState(
  config: ServerConfig,
  { connectEnabled }: Pick<ConnectState, "connectEnabled">,
): Promise<ConnectState> {
  return persistConnectState(config, { connectEnabled });
}

/** Stores a copy of the entry. Any value but a record removes the copy. */
export async function writeConnectCloudMcp(config: ServerConfig, cloudMcp: unknown): Promise<ConnectState> {
  const entry = isRecord(cloudMcp) ? cloudMcp : null;
  if (entry) assertConnectCloudMcpFits(entry);
  return persistConnectState(config, { cloudMcp: entry });
}

/** Throws if the entry is too long to be read again. Call this before the entry is stored in other places. */
export function assertConnectCloudMcpFits(cloudMcp: CloudMcpDesiredConfig): void {
  const text = jsonFileText({ connectEnabled: false, updatedAt: Date.now(), cloudMcp });
  if (Buffer.byteLength(text) <= CONNECT_STATE_MAX_BYTES) return;
  throw new ApiError(400, "invalid_payload", "The cloud configuration is too long to be stored");
}

function persistConnectState(config: ServerConfig, change: Partial<ConnectState>): Promise<ConnectState> {
  const path = connectStatePath(config);
  return withFileLock(path, async () => {
    const { connectEnabled, cloudMcp } = { ...(await readConnectState(config)), ...change };
    const state = { connectEnabled, updatedAt: Date.now(), cloudMcp };
    // Protect the file, as the entry holds the member's credential.
    await writeFileAtomic(path, jsonFileText(state), { mode: 0o600, dirMode: 0o700 });
    return state;
  });
}

function connectStatePath(config: ServerConfig): string {
  return join(runtimeStorageDir(config), CONNECT_STATE_FILE);
}

function normalizeConnectState(value: unknown): ConnectState | undefined {
  if (!isRecord(value) || typeof value.connectEnabled !== "boolean") return undefined;
  const { connectEnabled, updatedAt, cloudMcp } = value;
  return {
    connectEnabled,
    updatedAt: typeof updatedAt === "number" && Number.isFinite(updatedAt) ? updatedAt : 0,
    cloudMcp: isRecord(cloudMcp) ? cloudMcp : null,
  };
}

function defaultState(): ConnectState {
  return { connectEnabled: false, updatedAt: 0, cloudMcp: null };
}
