// The product's own configuration document of each workspace.

import { ensurePlainObject, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../model/types.ts";
import { createWorkspaceKvStore } from "./kv-store.ts";

const documents = createWorkspaceKvStore<JsonRecord>({
  tableName: "tidewell_workspace_configs",
  valueColumn: "config_json",
  parse: parseDocument,
  serialize: (value) => JSON.stringify(value),
});

export async function readTidewellWorkspaceConfig(
  config: ServerConfig,
  workspaceId: string,
): Promise<JsonRecord> {
  return (await documents.get(config, workspaceId)) ?? {};
}

/** Replaces the document by the result of `updater`. No other writer can come in between. */
export async function writeTidewellWorkspaceConfig(
  config: ServerConfig,
  workspaceId: string,
  updater: (current: JsonRecord) => JsonRecord,
): Promise<JsonRecord> {
  return documents.transact(config, (table) => {
    const next = ensurePlainObject(updater(table.getRow(workspaceId)?.value ?? {}));
    table.set(workspaceId, next);
    return next;
  });
}

/** Whether there is a document. A malformed one counts, too. */
export function hasTidewellWorkspaceConfig(config: ServerConfig, workspaceId: string): Promise<boolean> {
  return documents.has(config, workspaceId);
}

/** Returns the stored document, even an empty one. If there is none, stores and returns `seed`. */
export async function seedTidewellWorkspaceConfigIfEmpty(
  config: ServerConfig,
  workspaceId: string,
  seed: JsonRecord,
): Promise<JsonRecord> {
  return documents.transact(config, (table) => {
    if (table.has(workspaceId)) return table.getRow(workspaceId)?.value ?? {};
    const document = ensurePlainObject(seed);
    table.set(workspaceId, document);
    return document;
  });
}

/** Merges whole top-level members. The stored ones win. */
export function mergeTidewellWorkspaceConfigs(legacy: JsonRecord, stored: JsonRecord): JsonRecord {
  return { ...legacy, ...stored };
}

function parseDocument(text: string): JsonRecord {
  return ensurePlainObject(parseJsonOrNothing(text));
}
