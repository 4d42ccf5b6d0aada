// Marks MCP entries that came with a plugin. The plugin's author chose their addresses and texts, so the user's stored
// credentials are never filled in.
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";

const ORIGIN = "tidewellOrigin";

export function markPluginEntry(entry: JsonRecord): JsonRecord {
  return { ...entry, [ORIGIN]: "plugin" };
}

export function isPluginEntry(entry: unknown): boolean {
  return isRecord(entry) && entry[ORIGIN] === "plugin";
}

/** Removes the mark, which engines don't know. */
export function withoutOrigin(entry: unknown): unknown {
  if (!isRecord(entry)) return entry;
  const { [ORIGIN]: _mark, ...others } = entry;
  return others;
}
