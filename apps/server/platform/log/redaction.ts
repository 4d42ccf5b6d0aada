// Keeps credentials out of log records: by an attribute's name, by the values of known secrets, and by the form of a
// text.
import { isRecord } from "@tidewell/base/values.ts";
import { sanitizeDiagnosticString } from "../redaction/diagnostic-text.ts";

export const REDACTED = "<redacted>";

const CREDENTIAL_KEY = /authorization|token|secret|password|api[-_]?key|cookie|credential/i;

export type LogAttributes = Record<string, unknown>;

/** Returns a copy without values whose keys look like a credential's, at any depth, and without any known secret. */
export function redactLogAttributes(
  attributes: LogAttributes,
  secrets: readonly string[] = [],
): LogAttributes {
  const ordered = longestFirst(secrets);
  return redactEntries(attributes, (text) => sanitizeDiagnosticString(withoutSecrets(text, ordered)));
}

/** Cleans a record for the file. Its attributes have been through `redactLogAttributes` before. */
export function redactServerLogFileRecord<T extends { body: string; attributes: LogAttributes }>(
  record: T,
  secrets: readonly string[],
): T {
  const ordered = longestFirst(secrets);
  return {
    ...record,
    body: sanitizeDiagnosticString(withoutSecrets(record.body, ordered)),
    attributes: redactEntries(record.attributes, (text) => withoutSecrets(text, ordered)),
  };
}

/**
 * Sorts secrets by length. If a shorter one were replaced first, the rest of a longer one that contains it would stay
 * readable.
 */
function longestFirst(secrets: readonly string[]): string[] {
  return secrets.filter((secret) => secret !== "").sort((a, b) => b.length - a.length);
}

type Clean = (text: string) => string;

function redactEntries(attributes: LogAttributes, clean: Clean): LogAttributes {
  return Object.fromEntries(
    Object.entries(attributes).map(([key, value]) => {
      const blank = value !== null && value !== undefined && CREDENTIAL_KEY.test(key);
      return [key, blank ? REDACTED : redactValue(value, clean)];
    }),
  );
}

function redactValue(value: unknown, clean: Clean): unknown {
  if (typeof value === "string") return clean(value);
  if (Array.isArray(value)) return value.map((element) => redactValue(element, clean));
  return isRecord(value) ? redactEntries(value, clean) : value;
}

function withoutSecrets(text: string, secrets: readonly string[]): string {
  return secrets.reduce((rest, secret) => rest.replaceAll(secret, REDACTED), text);
}
