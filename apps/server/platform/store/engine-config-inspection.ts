// Inspects one engine-configuration row. Changes nothing on disk, reports a status, and stays cheap whatever the row
// holds.

import { errorMessage } from "@tidewell/base/errors.ts";
import { isRecord } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../model/types.ts";
import { normalizeRuntimeOpencodeConfig, type RuntimeOpencodeConfig } from "./engine-config-merge.ts";
import { databaseFileExists, readPassively, runtimeDbPath } from "./runtime-db.ts";

export const RUNTIME_OPENCODE_CONFIG_INSPECTION_MAX_BYTES = 1_048_576;
export const RUNTIME_OPENCODE_CONFIG_INSPECTION_MAX_DEPTH = 32;
/**
 * Counts every value, containers and the root included: `{"a":[1,2]}` has four nodes.
 */
export const RUNTIME_OPENCODE_CONFIG_INSPECTION_MAX_NODES = 20_000;

/**
 * The statuses keep apart what an empty `config` alone can't tell, such as a missing row and a
 * malformed one.
 */
export interface RuntimeConfigInspection {
  status: "database-missing" | "table-missing" | "unreadable" | "row-missing" | "invalid-row" | "available";
  /** The configuration, empty unless the status is "available". */
  config: RuntimeOpencodeConfig;
}

export interface RuntimeConfigInspectionOptions {
  maxBytes?: number;
  signal?: AbortSignal;
}

/** Inspects the row. Throws only when the signal is aborted. */
export async function inspectRuntimeOpencodeConfigState(
  config: ServerConfig,
  workspaceId: string,
  options: RuntimeConfigInspectionOptions = {},
): Promise<RuntimeConfigInspection> {
  const { signal } = options;
  signal?.throwIfAborted();
  const maxBytes = inspectionMaxBytes(options.maxBytes);
  try {
    const path = runtimeDbPath(config);
    // Checked before opening, so that a missing file gets its own status and isn't taken for an
    // unreadable one.
    if (!(await databaseFileExists(path))) return { status: "database-missing", config: {} };
    signal?.throwIfAborted();
    // The bound comes first because its placeholder stands in the outer SELECT, before the one for
    // the workspace. Without a matching row, `row` is undefined.
    const [row] = await readPassively(path, (database) =>
      database.prepare(SELECT_BOUNDED).all(maxBytes, workspaceId),
    );
    signal?.throwIfAborted();
    return inspectRuntimeConfigRow(row, maxBytes);
  } catch (error) {
    // An abort during a failing read must surface as the caller's reason, not as a status.
    signal?.throwIfAborted();
    return { status: classifyReadonlySqliteFailure(error), config: {} };
  }
}

/**
 * Returns an empty configuration for every status but "available". Callers that must know why it
 * is empty need the function above.
 */
export async function inspectRuntimeOpencodeConfig(
  config: ServerConfig,
  workspaceId: string,
  options?: RuntimeConfigInspectionOptions,
): Promise<RuntimeOpencodeConfig> {
  return (await inspectRuntimeOpencodeConfigState(config, workspaceId, options)).config;
}

/**
 * Goes by the message text. Any failure other than a missing table counts as "unreadable".
 */
export function classifyReadonlySqliteFailure(error: unknown): "table-missing" | "unreadable" {
  return /no such table/i.test(errorMessage(error)) ? "table-missing" : "unreadable";
}

// Leaves an oversized text in the database.
const SELECT_BOUNDED = `
  SELECT byteLength, CASE WHEN byteLength <= ? THEN config_json END AS text
  FROM (
    SELECT config_json, length(CAST(config_json AS BLOB)) AS byteLength
    FROM runtime_opencode_configs WHERE workspace_id = ?
  )`;

/**
 * An unusable bound is replaced by the default and not reported: undefined, 0, -1 and 1.5 all give
 * 1,048,576.
 */
function inspectionMaxBytes(value: number | undefined): number {
  return Number.isSafeInteger(value) && value !== undefined && value > 0
    ? value
    : RUNTIME_OPENCODE_CONFIG_INSPECTION_MAX_BYTES;
}

function inspectRuntimeConfigRow(row: unknown, maxBytes: number): RuntimeConfigInspection {
  if (row === undefined) return { status: "row-missing", config: {} };
  const config = boundedRowValue(row, maxBytes);
  return config ? { status: "available", config } : { status: "invalid-row", config: {} };
}

function boundedRowValue(row: unknown, maxBytes: number): RuntimeOpencodeConfig | undefined {
  // The query returns NULL in place of an oversized text, so such a row already ends here. A NULL
  // in the column gives a NULL length and ends here too.
  if (!isRecord(row) || typeof row.byteLength !== "number" || typeof row.text !== "string") return undefined;
  if (row.byteLength > maxBytes) return undefined;
  try {
    const value: unknown = JSON.parse(row.text);
    // The structure is checked first, so that the steps after it only meet values of limited depth
    // and size.
    if (!isRecord(value) || !hasBoundedRuntimeConfigStructure(value) || !hasSoundMcp(value)) return undefined;
    // Throws if the policy is invalid, which the catch below turns into a malformed row.
    return normalizeRuntimeOpencodeConfig(value);
  } catch {
    return undefined;
  }
}

/** Checks depth and size without recursion, so that no row can exhaust the stack. */
function hasBoundedRuntimeConfigStructure(root: unknown): boolean {
  // A list of values still to visit, taken from its end. The root has level 0, so in
  // `{"a":{"b":1}}` the number has level 2.
  const open = [{ value: root, level: 0 }];
  let count = 0;
  for (let next = open.pop(); next; next = open.pop()) {
    const { value, level } = next;
    count += 1;
    if (count > RUNTIME_OPENCODE_CONFIG_INSPECTION_MAX_NODES) return false;
    // The comparison admits a value at level 32 itself and refuses level 33.
    if (level > RUNTIME_OPENCODE_CONFIG_INSPECTION_MAX_DEPTH) return false;
    if (typeof value !== "object" || value === null) continue;
    for (const child of Object.values(value)) open.push({ value: child, level: level + 1 });
  }
  return true;
}

/**
 * Whether all MCP entries are sound. With a single malformed one, the whole row counts as malformed, as the other
 * entries prove nothing.
 */
function hasSoundMcp(value: Record<string, unknown>): boolean {
  // A missing key is fine, but a present `"mcp":null` is malformed.
  if (!Object.hasOwn(value, "mcp")) return true;
  return isRecord(value.mcp) && Object.values(value.mcp).every(isRecord);
}
