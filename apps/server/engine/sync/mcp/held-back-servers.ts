// The MCP servers of the engine's files. The engine would connect them all before a folder's first turn, and wait a
// minute for one that stays silent. So a plugin switches them off as the engine reads its settings, and leaves a mark.
// By the mark this server finds them, and hands them over at runtime like those that it keeps itself.
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";

/** Lies where any name may stand: the engine drops unknown members of an entry. */
const MARK = "TIDEWELL_HELD_BACK";
const PLACES = new Map<unknown, string>([
  ["local", "environment"],
  ["remote", "headers"],
]);
const OF_SERVER = "its own";
const OF_FILES = "of files";

/** In the engine, with its merged settings. `server` are those among them that this server has written. */
export function holdBackServers(config: JsonRecord, server: JsonRecord): void {
  const own = ensurePlainObject(server.mcp);
  const held = Object.entries(ensurePlainObject(config.mcp)).map(([name, given]): [string, unknown] => {
    if (!isRecord(given)) return [name, given];
    // A mark in somebody's file would switch on what is off there.
    const entry = withoutMark(given);
    const place = PLACES.get(entry.type);
    if (place === undefined || entry.enabled === false) return [name, entry];
    const mark = { [MARK]: Object.hasOwn(own, name) ? OF_SERVER : OF_FILES };
    return [name, { ...entry, enabled: false, [place]: { ...ensurePlainObject(entry[place]), ...mark } }];
  });
  if (held.length > 0) config.mcp = Object.fromEntries(held);
}

/** By name, what has to be handed over besides this server's own. `config` is what the engine tells of its settings. */
export function heldBackServers(config: unknown): Map<string, JsonRecord> {
  const found = new Map<string, JsonRecord>();
  for (const [name, entry] of Object.entries(ensurePlainObject(ensurePlainObject(config).mcp))) {
    if (isRecord(entry) && markOf(entry) === OF_FILES) found.set(name, asWritten(entry));
  }
  return found;
}

/** Whether the engine has read its settings without the plugin, and starts its servers itself. */
export function startsByItself(config: unknown): boolean {
  const entries = Object.values(ensurePlainObject(ensurePlainObject(config).mcp)).filter(isRecord);
  return entries.some(({ enabled }) => enabled !== false) && entries.every((entry) => !markOf(entry));
}

/** An entry of the engine's settings as its author wrote it. */
export function asWritten(entry: JsonRecord): JsonRecord {
  if (markOf(entry) === undefined) return entry;
  const { enabled: _held, ...written } = withoutMark(entry);
  return written;
}

function markOf(entry: JsonRecord): unknown {
  return ensurePlainObject(entry[PLACES.get(entry.type) ?? ""])[MARK];
}

function withoutMark(entry: JsonRecord): JsonRecord {
  const place = PLACES.get(entry.type);
  if (place === undefined || markOf(entry) === undefined) return entry;
  const { [place]: marked, ...written } = entry;
  const { [MARK]: _mark, ...others } = ensurePlainObject(marked);
  return Object.keys(others).length > 0 ? { ...written, [place]: others } : written;
}
