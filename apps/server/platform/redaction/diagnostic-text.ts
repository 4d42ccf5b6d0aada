// Removes credentials from error texts. Other programs quote what was sent to them, credentials included.
import { isRecord } from "@tidewell/base/values.ts";
import { isCredentialName, redactSecretShapes } from "./secret-shapes.ts";

const REDACTED = "[REDACTED]";

const CREDENTIALS: readonly [RegExp, string][] = [
  [/\b((?:set-)?cookie["']?\s*[:=]\s*["']?)[^"'\r\n]+/gi, `$1${REDACTED}`],
  [/\b(authorization["']?\s*[:=]\s*["']?[a-z]+\s+)[^\s"',]+/gi, `$1${REDACTED}`],
  // Doesn't match "The bearer token expired", which only speaks of a token.
  [/\b(bearer\s+)(?!tokens?\b(?![\w~+/=-]|\.\w))[\w\-.~+/=]+/gi, `$1${REDACTED}`],
];

/** Returns the text with its credentials blanked. The rest stays unchanged. */
export function sanitizeDiagnosticString(text: string): string {
  const cleaned = CREDENTIALS.reduce((rest, [pattern, blank]) => rest.replace(pattern, blank), text);
  return redactSecretShapes(cleaned.replace(JSON_MEMBER, blankMember), REDACTED);
}

const JSON_MEMBER = /(["'])([\w-]+)\1(\s*:\s*["'])[^\s"']+/g;

function blankMember(found: string, quote: string, name: string, colon: string): string {
  return isCredentialName(name) ? `${quote}${name}${quote}${colon}${REDACTED}` : found;
}

/** Deeper than any sensible answer, but not so deep that the stack runs out. */
const MAX_DEPTH = 200;

/** Returns a copy with all texts cleaned. Everything below a credential's name is blanked. */
export function sanitizeDiagnosticValue(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return REDACTED;
  if (typeof value === "string") return sanitizeDiagnosticString(value);
  if (Array.isArray(value)) return value.map((item) => sanitizeDiagnosticValue(item, depth + 1));
  if (!isRecord(value)) return value;
  // Unlike an assignment, fromEntries keeps a key such as "__proto__".
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      sanitizeDiagnosticString(key),
      isCredentialName(key) ? REDACTED : sanitizeDiagnosticValue(item, depth + 1),
    ]),
  );
}
