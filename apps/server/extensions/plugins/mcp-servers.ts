// Adds a plugin's MCP servers to the workspace. A name that is in use stays with its owner. An entry that somebody has
// changed since no longer belongs to the plugin.

import { hashToken } from "@tidewell/base/digests.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import {
  ensurePlainObject,
  isRecord,
  type JsonRecord,
  parseJsonOrNothing,
  textMembers,
} from "@tidewell/base/values.ts";
import { listMcp, listMcpFromRuntimeSnapshot } from "../../mcp/entries/listing.ts";
import { editMcp } from "../../mcp/entries/workspace-mcp.ts";
import { markPluginEntry, withoutOrigin } from "../../platform/model/mcp-entry-origin.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { validateMcpConfig, validateUserMcpName } from "../../workspace/resources/validators.ts";
import { MAX_COMPONENT_BYTES, type PluginMembership } from "./contracts.ts";

export interface ServerPlan {
  /** The servers' entries by their names. */
  entries: Map<string, JsonRecord>;
  warnings: string[];
}

/** Returns the servers of one component that the engine can run. */
export function planServers({ configObject }: PluginMembership): ServerPlan {
  const { title, latestVersion } = configObject;
  const source = latestVersion?.rawSourceText ?? "";
  // Check the length first, as parsing takes many times the memory of the text.
  const isReadable = source.length <= MAX_COMPONENT_BYTES;
  const payload = latestVersion?.normalizedPayloadJson ?? parseJsonOrNothing(isReadable ? source : "");
  const declared = Object.entries(ensurePlainObject(ensurePlainObject(payload).mcpServers));
  const entries = new Map<string, JsonRecord>();
  const warnings: string[] = [];
  const translated = declared.map(([name, server]) => ({ name, entry: mcpEntry(ensurePlainObject(server)) }));
  if (!translated.some(({ entry }) => entry)) {
    const reason = 'no server config with a "url" or "command" was found.';
    return { entries, warnings: [`MCP component "${title}" could not be installed: ${reason}`] };
  }
  for (const { name, entry } of translated) {
    try {
      validateUserMcpName(name);
      if (!entry) throw new Error('It has no "url" or "command"');
      validateMcpConfig(entry);
      entries.set(name, entry);
    } catch (error) {
      warnings.push(leftOut(name, errorMessage(error)));
    }
  }
  return { entries, warnings };
}

function mcpEntry({ url, headers, command, args, env }: JsonRecord): JsonRecord | undefined {
  if (url) {
    const sent = textsOrNothing(headers);
    return { type: "remote", url, enabled: true, ...(sent && { headers: sent }) };
  }
  if (!command) return undefined;
  const environment = textsOrNothing(env);
  const parts = [command, args ?? []].flat();
  return { type: "local", command: parts, enabled: true, ...(environment && { environment }) };
}

function textsOrNothing(value: unknown): JsonRecord | undefined {
  const texts = textMembers(value);
  return Object.keys(texts).length > 0 ? texts : undefined;
}

export interface PluginPlace {
  serverConfig: ServerConfig;
  workspaceId: string;
  workspaceRoot: string;
}

/** Fingerprints of the plugin's own entries, by the entry's name. During an update, those of both versions count. */
export type Fingerprints = Readonly<Record<string, readonly string[]>>;

/** Returns the present fingerprints and those of the planned entries. */
export async function expectedFingerprints(
  { serverConfig, workspaceId, workspaceRoot }: PluginPlace,
  entries: ReadonlyMap<string, JsonRecord>,
  before: Fingerprints,
): Promise<Fingerprints> {
  const taken = new Set((await listMcp(serverConfig, workspaceId, workspaceRoot)).map(({ name }) => name));
  const known = new Map(Object.entries(before));
  for (const [name, entry] of entries) {
    if (known.has(name) || !taken.has(name))
      known.set(name, [...(known.get(name) ?? []), fingerprint(entry)]);
  }
  return Object.fromEntries(known);
}

/**
 * Replaces the plugin's earlier entries, which are recognised by their fingerprints. Returns the new fingerprints, and
 * a warning for each name that was taken.
 */
export async function replaceEntries(
  { serverConfig, workspaceId, workspaceRoot }: PluginPlace,
  fingerprints: Fingerprints,
  entries: ReadonlyMap<string, JsonRecord>,
): Promise<{ fingerprints: Fingerprints; warnings: string[] }> {
  const written = new Map(Object.entries(fingerprints));
  if (written.size === 0 && entries.size === 0) return { fingerprints: {}, warnings: [] };
  const inFiles = new Set((await listMcpFromRuntimeSnapshot(workspaceRoot, {})).map(({ name }) => name));
  let now = new Map<string, string[]>();
  let taken: string[] = [];
  await editMcp(serverConfig, workspaceId, (mcp) => {
    now = new Map();
    taken = [];
    const own = new Map<string, JsonRecord>();
    for (const [name, entry] of mcp) {
      if (isRecord(entry) && written.get(name)?.includes(fingerprint(entry))) own.set(name, entry);
    }
    for (const name of own.keys()) mcp.delete(name);
    for (const [name, entry] of entries) {
      if (inFiles.has(name) || mcp.has(name)) {
        taken.push(name);
        continue;
      }
      // A server that the user has switched off stays off.
      mcp.set(name, markPluginEntry({ ...entry, enabled: own.get(name)?.enabled ?? true }));
      now.set(name, [fingerprint(entry)]);
    }
  });
  const warnings = taken.map((name) => leftOut(name, "The workspace has another one of that name"));
  return { fingerprints: Object.fromEntries(now), warnings };
}

/** Ignores `enabled`: an entry that the user has switched on or off still belongs to the plugin. */
function fingerprint({ enabled: _switch, ...entry }: JsonRecord): string {
  return hashToken(JSON.stringify(withoutOrigin(entry)));
}

function leftOut(name: string, reason: string): string {
  return `MCP server "${name}" was left out: ${reason}.`;
}
