// The audit log, with one line for every write on a workspace: who asked, what was done, to what, and when.
import { appendFile, chmod, rename, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { hashToken } from "@tidewell/base/digests.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { changeFile } from "@tidewell/base/files.ts";
import { ensureDir, exists } from "@tidewell/base/own-files.ts";
import { ifMissing, notRegularFile, readFileEnd } from "@tidewell/base/read-file.ts";
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { tidewellServerDataDir } from "@tidewell/paths";
import type { Actor } from "../../platform/model/types.ts";
import { redactManagedRuntimeValue } from "../../platform/redaction/redaction.ts";
import { tokenMark } from "./token-mark.ts";

/** Size at which the log becomes the older file. The previous older file is deleted. */
const MAX_LOG_BYTES = 8 * 1024 * 1024;
const MAX_TEXT_LENGTH = 2_000;
/** Greatest length of an entry: its texts are shortened, and no character needs more than three bytes. */
const MAX_ENTRY_BYTES = 16 * 1024;

export interface AuditEntry {
  id: string;
  workspaceId: string;
  actor: Actor;
  /** The kind of write, as a dotted name such as "config.write". */
  action: string;
  /** The changed thing: a file path, a base URL, or "workspace". */
  target: string;
  summary: string;
  timestamp: number;
}

export async function recordAudit(workspaceRoot: string, entry: AuditEntry): Promise<void> {
  const workspaceId = entry.workspaceId.trim();
  const path = workspaceId ? auditLogPath(workspaceId) : legacyAuditLogPath(workspaceRoot);
  const { id, action, timestamp } = entry;
  const { tokenHash } = entry.actor;
  const actor = tokenHash ? { ...entry.actor, tokenHash: await tokenMark(tokenHash) } : entry.actor;
  const target = shortened(entry.target);
  const summary = shortened(entry.summary);
  const fields = { id, workspaceId: entry.workspaceId, actor, action, target, summary, timestamp };
  // URLs may contain credentials, and everybody who sees the workspace reads the log.
  const line = JSON.stringify(redactManagedRuntimeValue(fields));
  await ensureDir(dirname(path));
  await changeFile(path, async () => {
    const log = await stat(path).catch(ifMissing);
    if (log && !log.isFile()) throw notRegularFile(path);
    if (log && (log.mode & 0o077) !== 0) await chmod(path, 0o600);
    if (log && log.size >= MAX_LOG_BYTES) await rename(path, olderLogPath(path));
    await appendFile(path, `${line}\n`, { mode: 0o600 });
  });
}

/** Returns the newest entries, newest first. Ignores lines that are no entry. */
export async function readAuditEntries(
  workspaceRoot: string,
  workspaceId: string,
  limit = 50,
): Promise<AuditEntry[]> {
  const count = Math.max(1, Math.trunc(limit));
  const lines = await readLastLines(workspaceRoot, workspaceId, count);
  return lines.reverse().flatMap((line) => parseEntry(line) ?? []);
}

export async function readLastAudit(workspaceRoot: string, workspaceId: string): Promise<AuditEntry | null> {
  const [last] = await readLastLines(workspaceRoot, workspaceId, 1);
  return (last && parseEntry(last)) || null;
}

/** Returns the log's path. Ids come from configuration files and other servers, so they are made safe as file names. */
export function auditLogPath(workspaceId: string): string {
  const name = workspaceId.replace(/[%/\\\p{Cc}]/gu, (character) =>
    [...Buffer.from(character)]
      .map((byte) => `%${byte.toString(16).toUpperCase().padStart(2, "0")}`)
      .join(""),
  );
  // File systems allow 255 bytes for a name.
  const fileName = Buffer.byteLength(name) > 200 ? hashToken(workspaceId) : name;
  return join(tidewellServerDataDir(), "audit", `${fileName}.jsonl`);
}

/** Returns the path of entries from the time before there was a data directory. */
export function legacyAuditLogPath(workspaceRoot: string): string {
  return join(workspaceRoot, ".opencode", "tidewell", "audit.jsonl");
}

function olderLogPath(path: string): string {
  return `${path}.1`;
}

/** Returns the last lines, oldest first. */
async function readLastLines(workspaceRoot: string, workspaceId: string, count: number): Promise<string[]> {
  const path = auditLogPath(workspaceId);
  // Check both: a log that has just become the older one has no successor yet.
  if (!(await exists(path)) && !(await exists(olderLogPath(path)))) {
    // Any kind of file may stand there, as it lies in the workspace.
    const lines = readLogEnd(legacyAuditLogPath(workspaceRoot), count, workspaceRoot).catch(nothingReadable);
    return (await lines).slice(-count);
  }
  const lines = await readLogEnd(path, count);
  const older = lines.length < count ? await readLogEnd(olderLogPath(path), count) : [];
  return [...older, ...lines].slice(-count);
}

async function readLogEnd(path: string, count: number, within?: string): Promise<string[]> {
  const maxBytes = (count + 1) * MAX_ENTRY_BYTES;
  const end = await readFileEnd(path, { maxBytes, within });
  const lines = end.toString("utf8").trim().split("\n").filter(Boolean);
  const beginsWithin = end.length === maxBytes;
  return beginsWithin ? lines.slice(1) : lines;
}

function nothingReadable(error: unknown): string[] {
  if (error instanceof ApiError) return [];
  throw error;
}

function shortened(given: string): string {
  const text = given.replace(/[\p{Cc}\p{Cs}]/gu, " ");
  return text.length > MAX_TEXT_LENGTH ? `${text.slice(0, MAX_TEXT_LENGTH)}…` : text;
}

function parseEntry(line: string): AuditEntry | undefined {
  const entry = parseJsonOrNothing(line);
  return isAuditEntry(entry) ? entry : undefined;
}

function isAuditEntry(value: unknown): value is AuditEntry {
  return isRecord(value) && typeof value.action === "string" && typeof value.timestamp === "number";
}
