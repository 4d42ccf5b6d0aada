// One line for every write on a workspace: who asked, what was done, to what, and when.
import { appendFile, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { tidewellServerDataDir } from "@tidewell/paths";
import { ensureDir, exists, isRecord } from "../../platform/base/util.ts";
import type { Actor } from "../../platform/model/types.ts";
import { redactManagedRuntimeValue } from "../../platform/redaction/redaction.ts";

export interface AuditEntry {
  id: string;
  workspaceId: string;
  actor: Actor;
  /** A dotted name such as "config.write". */
  action: string;
  /** A file path, a base URL, or "workspace". */
  target: string;
  summary: string;
  timestamp: number;
}

export async function recordAudit(workspaceRoot: string, entry: AuditEntry): Promise<void> {
  const workspaceId = entry.workspaceId.trim();
  const path = workspaceId ? auditLogPath(workspaceId) : legacyAuditLogPath(workspaceRoot);
  const { id, actor, action, target, summary, timestamp } = entry;
  const fields = { id, workspaceId: entry.workspaceId, actor, action, target, summary, timestamp };
  // URLs in targets and summaries may carry credentials, and everybody who sees the workspace reads the log.
  const line = JSON.stringify(redactManagedRuntimeValue(fields));
  await ensureDir(dirname(path));
  await appendFile(path, `${line}\n`);
}

/** The newest entries, newest first; lines that are no entry are passed over. */
export async function readAuditEntries(
  workspaceRoot: string,
  workspaceId: string,
  limit = 50,
): Promise<AuditEntry[]> {
  const lines = await readLines(workspaceRoot, workspaceId);
  return lines
    .slice(-Math.max(1, Math.trunc(limit)))
    .reverse()
    .flatMap((line) => parseEntry(line) ?? []);
}

export async function readLastAudit(workspaceRoot: string, workspaceId: string): Promise<AuditEntry | null> {
  const last = (await readLines(workspaceRoot, workspaceId)).at(-1);
  return (last && parseEntry(last)) || null;
}

/** Ids come from configuration files and other servers, so they are made safe as file names. */
export function auditLogPath(workspaceId: string): string {
  const name = workspaceId.replace(/[%/\\\p{Cc}]/gu, (character) =>
    [...Buffer.from(character)]
      .map((byte) => `%${byte.toString(16).toUpperCase().padStart(2, "0")}`)
      .join(""),
  );
  return join(tidewellServerDataDir(), "audit", `${name}.jsonl`);
}

/** Where entries stood before there was a data directory. */
export function legacyAuditLogPath(workspaceRoot: string): string {
  return join(workspaceRoot, ".opencode", "tidewell", "audit.jsonl");
}

async function readLines(workspaceRoot: string, workspaceId: string): Promise<string[]> {
  for (const path of [auditLogPath(workspaceId), legacyAuditLogPath(workspaceRoot)]) {
    if (await exists(path)) return (await readFile(path, "utf8")).trim().split("\n").filter(Boolean);
  }
  return [];
}

function parseEntry(line: string): AuditEntry | undefined {
  try {
    const entry: unknown = JSON.parse(line);
    return isAuditEntry(entry) ? entry : undefined;
  } catch {
    return undefined;
  }
}

function isAuditEntry(value: unknown): value is AuditEntry {
  return isRecord(value) && typeof value.action === "string" && typeof value.timestamp === "number";
}
