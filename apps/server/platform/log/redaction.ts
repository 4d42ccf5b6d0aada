// Keeps credentials out of log records: by the name of an attribute, and by the values of known secrets.
import { isRecord } from "@tidewell/base/values.ts";

export const REDACTED = "<redacted>";

const CREDENTIAL_KEY = /authorization|token|secret|password|api[-_]?key|cookie|credential/i;

export type LogAttributes = Record<string, unknown>;

/** A copy in which credential-looking keys at any depth, and every occurrence of a secret, are blanked. */
export function redactLogAttributes(
  attributes: LogAttributes,
  secrets: readonly string[] = [],
): LogAttributes {
  return redactEntries(attributes, longestFirst(secrets));
}

export function redactServerLogFileRecord<T extends { body: string; attributes: LogAttributes }>(
  record: T,
  secrets: readonly string[],
): T {
  const ordered = longestFirst(secrets);
  return {
    ...record,
    body: redactText(record.body, ordered),
    attributes: redactEntries(record.attributes, ordered),
  };
}

/** A secret that contains another one would otherwise leave its remainder readable. */
function longestFirst(secrets: readonly string[]): string[] {
  return secrets.filter((secret) => secret !== "").sort((a, b) => b.length - a.length);
}

function redactEntries(attributes: LogAttributes, secrets: string[]): LogAttributes {
  return Object.fromEntries(
    Object.entries(attributes).map(([key, value]) => {
      const blank = value !== null && value !== undefined && CREDENTIAL_KEY.test(key);
      return [key, blank ? REDACTED : redactValue(value, secrets)];
    }),
  );
}

function redactValue(value: unknown, secrets: string[]): unknown {
  if (typeof value === "string") return redactText(value, secrets);
  if (Array.isArray(value)) return value.map((element) => redactValue(element, secrets));
  return isRecord(value) ? redactEntries(value, secrets) : value;
}

function redactText(text: string, secrets: string[]): string {
  return secrets.reduce((rest, secret) => rest.replaceAll(secret, REDACTED), text);
}
