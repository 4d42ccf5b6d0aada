// Tells the parts of this server when it, or another server on the same database, has changed a row of the engine
// configuration. Also notes when each MCP entry has changed.
import { errorMessage } from "@tidewell/base/errors.ts";
import { type JsonRecord, ownEntry } from "@tidewell/base/values.ts";
import { perConfigState } from "../model/per-config.ts";
import type { ServerConfig } from "../model/types.ts";
import {
  parseRuntimeOpencodeConfig,
  type RuntimeOpencodeConfig,
  runtimeMcpMap,
} from "./engine-config-merge.ts";

export type RuntimeConfigWriteListener = (config: ServerConfig, workspaceId: string) => void;

export interface RuntimeConfigWriteResult {
  /** The row's present content. */
  config: RuntimeOpencodeConfig;
  /** True if the stored text was replaced. Callers decide by it whether to reload engines. */
  changed: boolean;
}

/** A write of this server, with the row's texts after and before it. */
export interface RowChange extends RuntimeConfigWriteResult {
  workspaceId: string;
  text: string;
  previousText: string;
  updatedAt: number;
}

/** A change that another server has made in a row. */
export interface ForeignRuntimeConfigChange {
  workspaceId: string;
  before: RuntimeOpencodeConfig;
  after: RuntimeOpencodeConfig;
}

const listeners = new Set<RuntimeConfigWriteListener>();
const reportedListeners = new WeakSet<RuntimeConfigWriteListener>();
/** Time of the last change of each MCP entry, by row and name. A removed entry keeps its time. */
const mcpRevisions = perConfigState(() => new Map<string, Map<string, number>>());
/** The text of each row that this server has last written or noticed. */
const knownTexts = perConfigState(() => new Map<string, string>());
const foreignChanges = perConfigState((): ForeignRuntimeConfigChange[] => []);

/**
 * Calls the listener after every write in this process that has changed a row. Changes by other processes count once
 * they are noticed. Returns the function that ends this.
 */
export function onRuntimeOpencodeConfigWrite(listener: RuntimeConfigWriteListener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Returns the time of an MCP entry's last change in a row. Null for an entry unchanged since the start. */
export function mcpRevision(config: ServerConfig, workspaceId: string, name: string): number | null {
  return mcpRevisions(config).get(workspaceId)?.get(name) ?? null;
}

/** Reports a write of this server. Must be called only once the change is stored for good. */
export function announceWrite(config: ServerConfig, { workspaceId, ...change }: RowChange): void {
  if (!change.changed) return;
  // The text before this change may already contain another server's change.
  if (knownTexts(config).has(workspaceId)) {
    noteRowText(config, workspaceId, change.previousText, change.updatedAt);
    knownTexts(config).set(workspaceId, change.text);
  }
  // Parsed from the text, as the updater may have changed the value that it was given.
  const previous = runtimeMcpMap(parseRuntimeOpencodeConfig(change.previousText));
  moveMcpRevisions(config, workspaceId, previous, runtimeMcpMap(change.config), change.updatedAt);
  notifyListeners(config, workspaceId);
}

/** Notes another server's change if the text differs from the known one. The first text of a row is no change. */
export function noteRowText(
  config: ServerConfig,
  workspaceId: string,
  text: string,
  updatedAt: number,
): void {
  const known = knownTexts(config).get(workspaceId);
  knownTexts(config).set(workspaceId, text);
  if (known === undefined || known === text) return;
  const before = parseRuntimeOpencodeConfig(known);
  const after = parseRuntimeOpencodeConfig(text);
  moveMcpRevisions(config, workspaceId, runtimeMcpMap(before), runtimeMcpMap(after), updatedAt);
  foreignChanges(config).push({ workspaceId, before, after });
}

/** Returns the changes of other servers that were noted since the last call, and tells the listeners of them. */
export function takeForeignChanges(config: ServerConfig): ForeignRuntimeConfigChange[] {
  const changes = foreignChanges(config).splice(0);
  for (const { workspaceId } of changes) notifyListeners(config, workspaceId);
  return changes;
}

function moveMcpRevisions(
  config: ServerConfig,
  workspaceId: string,
  previous: JsonRecord,
  next: JsonRecord,
  updatedAt: number,
): void {
  const revisions = mcpRevisions(config);
  const row = revisions.get(workspaceId) ?? new Map<string, number>();
  revisions.set(workspaceId, row);
  for (const name of new Set([...Object.keys(previous), ...Object.keys(next)])) {
    const changed = JSON.stringify(ownEntry(previous, name)) !== JSON.stringify(ownEntry(next, name));
    if (changed) row.set(name, updatedAt);
  }
}

/**
 * Calls the listeners. The row is stored by now, so a failing listener must neither make the write fail nor stop the
 * other listeners.
 */
function notifyListeners(config: ServerConfig, workspaceId: string): void {
  for (const listener of [...listeners]) {
    // An async function turns both a thrown error and a rejection into a rejection. The listener still runs at once.
    const called = (async () => listener(config, workspaceId))();
    called.catch((error) => {
      if (reportedListeners.has(listener)) return;
      reportedListeners.add(listener);
      process.stderr.write(`A listener for engine configuration changes failed: ${errorMessage(error)}\n`);
    });
  }
}
