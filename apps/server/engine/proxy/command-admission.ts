// A command with a message id runs once, however often a client sends it.

import { hashToken } from "@tidewell/base/digests.ts";
import { isRecord, nonBlank, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

export const COMMAND_ADMISSION_CAPACITY = 10_000;
export const COMMAND_ADMISSION_TTL_MS = 24 * 60 * 60 * 1000;

export interface CommandAdmission {
  messageId: string;
  fingerprint: string;
}

export type AdmissionVerdict = "accepted" | "duplicate" | "conflict";

/** The admitted commands, the oldest first. */
const admissions = perConfigState(() => new Map<string, { fingerprint: string; admittedAt: number }>());

/** Returns undefined for a command without a message id: it runs each time. */
export function commandAdmissionFromBody(body: Uint8Array | undefined): CommandAdmission | undefined {
  if (!body?.byteLength) return undefined;
  const text = new TextDecoder().decode(body);
  const command = parseJsonOrNothing(text);
  const messageId = isRecord(command) ? nonBlank(command.messageID) : undefined;
  return messageId === undefined ? undefined : { messageId, fingerprint: hashToken(text) };
}

export function admitSessionCommand(
  config: ServerConfig,
  scope: string,
  admission: CommandAdmission,
): AdmissionVerdict {
  const now = Date.now();
  const table = admissions(config);
  for (const [key, { admittedAt }] of table) {
    if (now - admittedAt <= COMMAND_ADMISSION_TTL_MS) break;
    table.delete(key);
  }
  const key = admissionKey(scope, admission);
  const known = table.get(key);
  if (known) return known.fingerprint === admission.fingerprint ? "duplicate" : "conflict";
  if (table.size >= COMMAND_ADMISSION_CAPACITY) {
    const [oldest] = table.keys();
    if (oldest !== undefined) table.delete(oldest);
  }
  table.set(key, { fingerprint: admission.fingerprint, admittedAt: now });
  return "accepted";
}

/** To be called when the client is told that its command failed. Sent again, the command will run. */
export function withdrawSessionCommand(
  config: ServerConfig,
  scope: string,
  admission: CommandAdmission,
): void {
  admissions(config).delete(admissionKey(scope, admission));
}

function admissionKey(scope: string, { messageId }: CommandAdmission): string {
  return hashToken(`${scope}\0${messageId}`);
}
