// Holds back the MCP servers of the engine's files. The engine would connect all of them before a folder's first turn,
// and wait a minute for a silent one. So a plugin switches them off when the engine reads its settings, and marks them.
// This server finds them by the mark, and delivers them at runtime like its own entries.
import { asText, ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";

/**
 * The name of the mark. It lies among an entry's variables or headers, which may have any name. The engine drops
 * unknown members of the entry itself.
 */
const MARK = "TIDEWELL_HELD_BACK";
const PLACES = new Map<unknown, string>([
  ["local", "environment"],
  ["remote", "headers"],
]);
const OF_SERVER = "its own";
const OF_FILES = "of files";
/** Ends the mark of a server that its author has switched off. The person may want it in one folder all the same. */
const OFF = ", off";

/** Runs in the engine, on its merged settings. `server` is the part of these settings that this server has written. */
export function holdBackServers(config: JsonRecord, server: JsonRecord): void {
  const own = ensurePlainObject(server.mcp);
  const held = Object.entries(ensurePlainObject(config.mcp)).map(([name, given]): [string, unknown] => {
    if (!isRecord(given)) return [name, given];
    // Remove marks that somebody's file contains. They would switch on servers that are off there.
    const entry = withoutMark(given);
    const place = PLACES.get(entry.type);
    if (place === undefined) return [name, entry];
    const mark = (Object.hasOwn(own, name) ? OF_SERVER : OF_FILES) + (entry.enabled === false ? OFF : "");
    const marked = { ...ensurePlainObject(entry[place]), [MARK]: mark };
    return [name, { ...entry, enabled: false, [place]: marked }];
  });
  if (held.length > 0) config.mcp = Object.fromEntries(held);
}

/** Returns the held back servers of the engine's files, by name. `config` is the engine's answer about its settings. */
export function heldBackServers(config: unknown): Map<string, JsonRecord> {
  const found = new Map<string, JsonRecord>();
  for (const [name, entry] of Object.entries(ensurePlainObject(ensurePlainObject(config).mcp))) {
    if (isRecord(entry) && markOf(entry).startsWith(OF_FILES)) found.set(name, asWritten(entry));
  }
  return found;
}

/** Whether the engine has read its settings without the plugin, and so starts the servers itself. */
export function startsByItself(config: unknown): boolean {
  const entries = Object.values(ensurePlainObject(ensurePlainObject(config).mcp)).filter(isRecord);
  return entries.some(({ type }) => PLACES.has(type)) && entries.every((entry) => !markOf(entry));
}

/** Returns an entry of the engine's settings as its author wrote it. */
export function asWritten(entry: JsonRecord): JsonRecord {
  if (!markOf(entry)) return entry;
  const { enabled: _held, ...written } = withoutMark(entry);
  return markOf(entry).endsWith(OFF) ? { ...written, enabled: false } : written;
}

function markOf(entry: JsonRecord): string {
  return asText(ensurePlainObject(entry[PLACES.get(entry.type) ?? ""])[MARK]);
}

function withoutMark(entry: JsonRecord): JsonRecord {
  const place = PLACES.get(entry.type);
  if (place === undefined || !markOf(entry)) return entry;
  const { [place]: marked, ...written } = entry;
  const { [MARK]: _mark, ...others } = ensurePlainObject(marked);
  return Object.keys(others).length > 0 ? { ...written, [place]: others } : written;
}
