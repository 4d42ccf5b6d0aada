// Stores the cloud's entry: one for all workspaces in the engine's configuration, and a copy in the Connect state.
import { isDeepStrictEqual } from "node:util";
import { isRecord } from "@tidewell/base/values.ts";
import { isCloudName } from "../../platform/model/cloud-names.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  isEngineGlobalRuntimeConfigId,
  listRuntimeOpencodeConfigRows,
  type RuntimeOpencodeConfig,
  type RuntimeOpencodeConfigRow,
  writeGlobalRuntimeOpencodeConfig,
  writeRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { removeCloudSkills } from "./catalogs/native-skills.ts";
import { forgetEveryConnection } from "./connections/connections.ts";
import { type CloudMcpDesiredConfig, TIDEWELL_CLOUD_MCP_NAME } from "./contracts.ts";
import { assertConnectCloudMcpFits, writeConnectCloudMcp } from "./entry/connect-state.ts";
import {
  canonicalizeCloudMcpConfig,
  defaultDesiredMetadata,
  strictCloudMcpDesiredConfigProblem,
} from "./entry/desired-config.ts";
import { isTrustedCloudMcpEndpointForGlobalPersist } from "./entry/endpoint.ts";
import { changeCloudEntry } from "./entry/entry-changes.ts";
import { noteCloudSignOut, readCloudSignOut } from "./entry/sign-out-record.ts";

export interface CloudMcpMigration {
  /** The entry of all workspaces; null without one. */
  config: CloudMcpDesiredConfig | null;
  changed: boolean;
}

export interface CloudMcpRemoval {
  changed: boolean;
  /** Names of the removed entries. The engine still has clients for them. */
  removedNames: string[];
}

/**
 * Moves the entry to the place that all workspaces share. Older versions kept it with each workspace. The newest one
 * that may serve all is used.
 */
export function migrateTidewellCloudMcpRuntimeConfig(config: ServerConfig): Promise<CloudMcpMigration> {
  return changeCloudEntry(config, () => migrate(config));
}

/** Stores an entry that a client has posted. */
export function persistDesiredConfig(
  config: ServerConfig,
  entry: CloudMcpDesiredConfig,
): Promise<{ changed: boolean }> {
  return changeCloudEntry(config, async () => {
    assertConnectCloudMcpFits(entry);
    const migration = await migrate(config);
    const written = await writeEntry(config, entry);
    return { changed: migration.changed || written };
  });
}

/**
 * Stores the present form of an entry that was read from the store before. Returns false, and stores nothing, if a
 * person has signed out or in again since.
 */
export function renewDesiredConfig(
  config: ServerConfig,
  entry: CloudMcpDesiredConfig,
  wasRead: CloudMcpDesiredConfig,
): Promise<boolean> {
  return changeCloudEntry(config, async () => {
    const stored = await migrate(config);
    if (!isDeepStrictEqual(stored.config, wasRead)) return false;
    await writeEntry(config, entry);
    return true;
  });
}

/** Removes all data with the member's credential at a sign-out, also from workspaces that are no longer listed. */
export function removeTidewellCloudMcpDesiredConfig(config: ServerConfig): Promise<CloudMcpRemoval> {
  return changeCloudEntry(config, () => removeEntries(config));
}

async function removeEntries(config: ServerConfig): Promise<CloudMcpRemoval> {
  const rows = (await listRuntimeOpencodeConfigRows(config)).flatMap(({ workspaceId, value }) => {
    const names = Object.keys(runtimeMcpMap(value)).filter(isCloudName);
    return names.length > 0 ? [{ workspaceId, names }] : [];
  });
  const removedNames = [...new Set(rows.flatMap(({ names }) => names))].sort();
  // Note the beginning, so that the next start can finish the sign-out if the server is killed now.
  const clients = [...new Set([...(await readCloudSignOut(config)).clients, ...removedNames])];
  await noteCloudSignOut(config, { isUnfinished: true, clients });
  await forgetEveryConnection(config);
  let changed = false;
  for (const { workspaceId } of rows) {
    const written = await writeRuntimeOpencodeConfig(config, workspaceId, (row) =>
      withoutEntries(row, isCloudName),
    );
    changed ||= written.changed;
  }
  await writeConnectCloudMcp(config, null);
  await removeCloudSkills(config);
  await noteCloudSignOut(config, { isUnfinished: false });
  return { changed, removedNames };
}

async function migrate(config: ServerConfig): Promise<CloudMcpMigration> {
  if (!config.readOnly && (await readCloudSignOut(config)).isUnfinished) await removeEntries(config);
  const rows = await listRuntimeOpencodeConfigRows(config);
  const shared = entryOf(rows.find(({ workspaceId }) => isEngineGlobalRuntimeConfigId(workspaceId)));
  const older = rows.filter(
    ({ workspaceId, value }) =>
      !isEngineGlobalRuntimeConfigId(workspaceId) &&
      Object.hasOwn(runtimeMcpMap(value), TIDEWELL_CLOUD_MCP_NAME),
  );
  const selected = shared ?? (await newestSharable(older));
  if (!selected || config.readOnly) return { config: selected ?? null, changed: false };

  const written = [];
  if (!shared) {
    written.push(await writeGlobalRuntimeOpencodeConfig(config, (row) => withCloudEntry(row, selected)));
  }
  for (const { workspaceId } of older) {
    const strip = (row: RuntimeOpencodeConfig) =>
      withoutEntries(row, (name) => name === TIDEWELL_CLOUD_MCP_NAME);
    written.push(await writeRuntimeOpencodeConfig(config, workspaceId, strip));
  }
  return { config: selected, changed: written.some(({ changed }) => changed) };
}

/**
 * Finds the newest entry that may serve all workspaces. Others stay where they are, as the clients of their workspace
 * could not have stored them for all.
 */
async function newestSharable(
  rows: readonly RuntimeOpencodeConfigRow[],
): Promise<CloudMcpDesiredConfig | undefined> {
  const newestFirst = [...rows].sort(
    (a, b) => b.updatedAt - a.updatedAt || a.workspaceId.localeCompare(b.workspaceId),
  );
  for (const row of newestFirst) {
    const stored = entryOf(row);
    if (!stored) continue;
    const entry = canonicalizeCloudMcpConfig(stored);
    if (strictCloudMcpDesiredConfigProblem(entry, defaultDesiredMetadata(entry, true))) continue;
    if (await isTrustedCloudMcpEndpointForGlobalPersist(String(entry.url))) return entry;
  }
  return undefined;
}

async function writeEntry(config: ServerConfig, entry: CloudMcpDesiredConfig): Promise<boolean> {
  const { changed } = await writeGlobalRuntimeOpencodeConfig(config, (row) => withCloudEntry(row, entry));
  await writeConnectCloudMcp(config, entry);
  return changed;
}

function entryOf(row: RuntimeOpencodeConfigRow | undefined): CloudMcpDesiredConfig | undefined {
  const entry = row && runtimeMcpMap(row.value)[TIDEWELL_CLOUD_MCP_NAME];
  return isRecord(entry) ? entry : undefined;
}

function withCloudEntry(row: RuntimeOpencodeConfig, entry: CloudMcpDesiredConfig): RuntimeOpencodeConfig {
  return { ...row, mcp: { ...runtimeMcpMap(row), [TIDEWELL_CLOUD_MCP_NAME]: entry } };
}

function withoutEntries(
  row: RuntimeOpencodeConfig,
  isGone: (name: string) => boolean,
): RuntimeOpencodeConfig {
  const kept = Object.entries(runtimeMcpMap(row)).filter(([name]) => !isGone(name));
  return { ...row, mcp: Object.fromEntries(kept) };
}
