// Reads what the engine runs with, and keeps only what a report may use: no credential, no object of options.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesWildcard } from "@tidewell/base/wildcard.ts";
import { asWritten } from "../../engine/sync/mcp/held-back-servers.ts";
import {
  type EngineAgent,
  isPermissionAction,
  type PermissionAction,
  type PermissionRule,
} from "../../platform/model/permissions.ts";

export interface EngineMcpEntry {
  name: string;
  config: McpConfigShape;
}

export interface McpConfigShape {
  type?: string;
  url?: string;
  enabled?: boolean;
  hasHeaders: boolean;
  oauth?: false | "configured";
}

export interface EffectiveEngineSnapshot {
  defaultAgent: string | null;
  pluginSpecs: string[];
  agents: EngineAgent[];
  mcps: EngineMcpEntry[];
}

/** Large, as an answer holds the configuration, and the prompts of all agents many times over. */
const MAX_ANSWER_BYTES = 8 * 1024 * 1024;

/** Makes a fetch that follows no redirect and buffers no more than `maxBytes`. */
export function createAgentDiagnosticsEngineFetch(fetch: Transport, maxBytes = MAX_ANSWER_BYTES): Transport {
  return async (input, init) => {
    const response = await fetch(input, { ...init, redirect: "manual" });
    if (response.status >= 300 && response.status < 400) {
      await response.body?.cancel();
      throw new Error("agent_diagnostics_engine_redirect_rejected");
    }
    const { status, statusText, headers } = response;
    const isTooLong = Number(headers.get("content-length")) > maxBytes;
    const body = isTooLong ? undefined : await readBoundedBody(response.body, maxBytes);
    if (!body) {
      await response.body?.cancel();
      throw new Error("agent_diagnostics_engine_response_too_large");
    }
    return new Response(body.length === 0 ? null : body, { status, statusText, headers });
  };
}

/** Reads the engine's answers. Returns null if they don't have the expected form. */
export function validateEffectiveEngineSnapshot(payload: {
  config: unknown;
  agents: unknown;
}): EffectiveEngineSnapshot | null {
  const { config, agents } = payload;
  if (!isRecord(config) || !Array.isArray(agents)) return null;
  return {
    defaultAgent: typeof config.default_agent === "string" ? config.default_agent : null,
    pluginSpecs: Array.isArray(config.plugin) ? config.plugin.flatMap(pluginSpec) : [],
    agents: agents.flatMap(readAgent),
    mcps: isRecord(config.mcp) ? Object.entries(config.mcp).flatMap(readMcpEntry) : [],
  };
}

/** Returns the rule that decides whether a tool is visible. Rules for particular resources don't count. */
export function effectiveToolDecision(
  rules: readonly PermissionRule[],
  toolId: string,
): PermissionAction | undefined {
  return rules.findLast(({ pattern, permission }) => {
    return pattern === "*" && typeof permission === "string" && matchesWildcard(toolId, permission);
  })?.action;
}

/** Reads the name of a plugin, which stands alone or before its options. */
function pluginSpec(entry: unknown): string[] {
  const spec: unknown = Array.isArray(entry) ? entry[0] : entry;
  return typeof spec === "string" ? [spec] : [];
}

function readAgent(entry: unknown): EngineAgent[] {
  if (!isRecord(entry) || typeof entry.name !== "string") return [];
  const { name, mode, hidden, prompt, permission } = entry;
  return [
    {
      name,
      mode: mode === "primary" || mode === "subagent" || mode === "all" ? mode : null,
      hidden: hidden === true,
      ...(typeof prompt === "string" && { prompt }),
      permission: Array.isArray(permission) ? permission.flatMap(readRule) : [],
    },
  ];
}

function readRule(entry: unknown): PermissionRule[] {
  if (!isRecord(entry)) return [];
  const { permission, pattern, action } = entry;
  if (typeof permission !== "string" || typeof pattern !== "string" || !isPermissionAction(action)) return [];
  return [{ permission, pattern, action }];
}

function readMcpEntry([name, config]: [string, unknown]): EngineMcpEntry[] {
  return isRecord(config) ? [{ name, config: mcpConfigShape(asWritten(config)) }] : [];
}

/** Describes an MCP entry without its headers, command and environment. */
export function mcpConfigShape({ type, url, enabled, headers, oauth }: JsonRecord): McpConfigShape {
  return {
    ...(typeof type === "string" && { type }),
    ...(typeof url === "string" && { url }),
    ...(typeof enabled === "boolean" && { enabled }),
    hasHeaders: isRecord(headers) && Object.keys(headers).length > 0,
    ...oauthShape(oauth),
  };
}

function oauthShape(oauth: unknown): { oauth?: false | "configured" } {
  if (oauth === false) return { oauth: false };
  return isRecord(oauth) ? { oauth: "configured" } : {};
}
