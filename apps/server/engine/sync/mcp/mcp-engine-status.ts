// Reads what the engine says of an MCP entry.
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { sanitizeDiagnosticString } from "../../../platform/redaction/diagnostic-text.ts";
import { credentialTexts } from "../../../platform/redaction/redaction.ts";
import type { EngineMcpStatus } from "./mcp-state.ts";

const STATUSES = new Map<unknown, EngineMcpStatus>([
  ["connected", "connected"],
  ["disabled", "disabled"],
  ["failed", "failed"],
  ["needs_auth", "needs-auth"],
  ["needs_client_registration", "needs-client-registration"],
]);

const SUMMARY_MAX_LENGTH = 400;
/**
 * The length of the shortest word that is removed as a credential. Removing shorter ones would blank half of any
 * message.
 */
const MIN_CREDENTIAL_LENGTH = 6;

/** Returns null for an unknown status, which a newer engine may have. */
export function normalizeEngineMcpRegistrationStatus(status: unknown): EngineMcpStatus | null {
  return STATUSES.get(status) ?? null;
}

/** Reads the status of one entry from an answer that may contain several. */
export function parseEngineMcpRegistrationStatus(
  text: string | null,
  name: string,
  mcpConfig: unknown,
): { status: EngineMcpStatus | null; errorSummary: string | null } {
  const answer = parseJsonOrNothing(text ?? "");
  const entry = isRecord(answer) && Object.hasOwn(answer, name) ? answer[name] : undefined;
  if (!isRecord(entry)) return { status: null, errorSummary: null };
  const status = normalizeEngineMcpRegistrationStatus(entry.status);
  return { status, errorSummary: status && summarizeEngineMcpError(status, entry.error, mcpConfig) };
}

/**
 * Returns the engine's reason for a failure, short and without credentials. Servers like to repeat the key that they
 * refuse.
 */
export function summarizeEngineMcpError(
  status: EngineMcpStatus,
  error: unknown,
  mcpConfig: unknown,
): string | null {
  if (status !== "failed" && status !== "needs-client-registration") return null;
  if (typeof error !== "string") return null;
  const credentials = credentialTexts(mcpConfig)
    .flatMap((text) => text.split(/[\s=&]+/))
    .filter((word) => word.length >= MIN_CREDENTIAL_LENGTH)
    .sort((a, b) => b.length - a.length);
  const cleaned = credentials.reduce((text, word) => text.replaceAll(word, "[REDACTED]"), error);
  return sanitizeDiagnosticString(cleaned).trim().slice(0, SUMMARY_MAX_LENGTH) || null;
}
