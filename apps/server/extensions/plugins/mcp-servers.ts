// A plugin's MCP servers as entries of the workspace. A name that anybody else uses stays theirs, and an entry that
// somebody has changed since is no longer the plugin's.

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
  /** By name. */
  entries: Map<string, JsonRecord>;
  warnings: string[];
}

/** The servers of one component that the engine can run. */
export function planServers({ configObject }: PluginMembership): ServerPlan {
  const { title, latestVersion } = configObject;
  const source = latestVersion?.rawSourceText ?? "";
  // Parsing takes many times the room of the text.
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

/** By entry name, the fingerprints that count as the plugin's own: during an update those of both versions. */
export type Fingerprints = Readonly<Record<string, readonly string[]>>;

/** What the plugin's entries will be known by, beside those that it has. */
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
 * Puts the entries in the place of those that the plugin wrote before, known by their fingerprints. Answers what it
 * wrote, and whose name was taken.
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
      // A server that was switched off stays off.
      mcp.set(name, markPluginEntry({ ...entry, enabled: own.get(name)?.enabled ?? true }));
      now.set(name, [fingerprint(entry)]);
    }
  });
  const warnings = taken.map((name) => leftOut(name, "The workspace has another one of that name"));
  return { fingerprints: Object.fromEntries(now), warnings };
}

/** Leaves out `enabled`: an entry that the user has switched on or off is still the plugin's. */
function fingerprint({ enabled: _switch, ...entry }: JsonRecord): string {
  return hashToken(JSON.stringify(withoutOrigin(entry)));
}

function leftOut(name: string, reason: string): string {
  return `MCP server "${name}" was left out: ${reason}.`;
}
