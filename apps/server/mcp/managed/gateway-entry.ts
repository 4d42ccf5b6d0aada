// Writes the engine's entry for a managed MCP server: a loopback address of this server, and a bearer for that address
// only.
import { createHmac, randomBytes } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { readRuntimeOpencodeConfig, writeRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";

export interface ManagedMcpGatewayEntry {
  type: "remote";
  url: string;
  enabled: boolean;
  headers: { Authorization: string };
  oauth: false;
}

const GATEWAY_ROOT = "/mcp/managed/";

/**
 * The secret behind the bearers. It is new at each start and never stored, so a bearer of an earlier run is useless.
 */
const gatewaySecret = perConfigState(() => randomBytes(32));

export function localManagedMcpCallbackUrl(config: ServerConfig): string {
  return `${serverOrigin(config)}/mcp/oauth/callback`;
}

export function runtimeConfig(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  enabled: boolean,
): ManagedMcpGatewayEntry {
  return {
    type: "remote",
    url: serverOrigin(config) + gatewayPath(workspaceId, name),
    enabled,
    headers: { Authorization: `Bearer ${gatewayToken(config, workspaceId, name)}` },
    oauth: false,
  };
}

export function gatewayToken(config: ServerConfig, workspaceId: string, name: string): string {
  return createHmac("sha256", gatewaySecret(config)).update(`${workspaceId}\0${name}`).digest("base64url");
}

/** Writes the entry. A plain server of the same name is left unchanged, unless it is `replaced`; `isOurs` is false then. */
export async function writeManagedRuntimeEntry(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  enabled: boolean,
  replaced?: unknown,
): Promise<{ isOurs: boolean; changed: boolean }> {
  const entry = runtimeConfig(config, workspaceId, name, enabled);
  let isOurs = true;
  const { changed } = await writeRuntimeOpencodeConfig(config, workspaceId, (row) => {
    const map = runtimeMcpMap(row);
    isOurs =
      !Object.hasOwn(map, name) ||
      isManagedGatewayRuntimeEntry(map[name]) ||
      isDeepStrictEqual(map[name], replaced);
    return isOurs ? { ...row, mcp: { ...map, [name]: entry } } : row;
  });
  return { isOurs, changed };
}

/**
 * Sets this server's address in the gateway entries. Another server that shares the files may have put its own there.
 */
export async function takeGatewayEntries(config: ServerConfig, workspaceId: string): Promise<void> {
  const stored = runtimeMcpMap(await readRuntimeOpencodeConfig(config, workspaceId));
  if (!Object.values(stored).some(isManagedGatewayRuntimeEntry)) return;
  await writeRuntimeOpencodeConfig(config, workspaceId, (row) => {
    const entries = Object.entries(runtimeMcpMap(row)).map(([name, entry]) => {
      if (!isManagedGatewayRuntimeEntry(entry)) return [name, entry];
      return [name, runtimeConfig(config, workspaceId, name, entry.enabled === true)];
    });
    return { ...row, mcp: Object.fromEntries(entries) };
  });
}

export async function removeManagedRuntimeEntry(
  config: ServerConfig,
  workspaceId: string,
  name: string,
): Promise<void> {
  await writeRuntimeOpencodeConfig(config, workspaceId, (row) => ({
    ...row,
    mcp: without(runtimeMcpMap(row), name),
  }));
}

export function isManagedGatewayRuntimeEntry(
  entry: unknown,
): entry is JsonRecord & Pick<ManagedMcpGatewayEntry, "type" | "url" | "oauth"> {
  return (
    isRecord(entry) &&
    entry.type === "remote" &&
    entry.oauth === false &&
    typeof entry.url === "string" &&
    entry.url.includes(GATEWAY_ROOT)
  );
}

/**
 * Returns the loopback address, even if the server listens elsewhere, too. The port is the bound one once the listener
 * runs.
 */
function serverOrigin(config: ServerConfig): string {
  return `http://127.0.0.1:${config.port}`;
}

function gatewayPath(workspaceId: string, name: string): string {
  return `${GATEWAY_ROOT}${encodeURIComponent(workspaceId)}/${encodeURIComponent(name)}`;
}

function without(map: JsonRecord, name: string): JsonRecord {
  return Object.fromEntries(Object.entries(map).filter(([key]) => key !== name));
}
