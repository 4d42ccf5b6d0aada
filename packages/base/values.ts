// Reads values of any form, as JSON contains them, in the expected type.

export type JsonRecord = Record<string, unknown>;

export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function ensurePlainObject(value: unknown): JsonRecord {
  return isRecord(value) ? value : {};
}

/** Returns the member with a name from outside. "constructor" and the like must not give an inherited one. */
export function ownEntry<T>(record: Readonly<Record<string, T>>, name: string): T | undefined {
  return Object.hasOwn(record, name) ? record[name] : undefined;
}

/** Merges two configurations. Records are merged at every depth, all other values of `overlay` replace those of `base`. */
export function mergeConfigObjects(base: JsonRecord, overlay: JsonRecord): JsonRecord {
  const merged = new Map(Object.entries(base));
  for (const [key, value] of Object.entries(overlay)) {
    const known = merged.get(key);
    merged.set(key, isRecord(known) && isRecord(value) ? mergeConfigObjects(known, value) : value);
  }
  return Object.fromEntries(merged);
}

export function parseList(text: string | undefined | null): string[] {
  if (!text) return [];
  return text
    .split(",")
    .map((piece) => piece.trim())
    .filter((piece) => piece !== "");
}

export function isText(value: unknown): value is string {
  return typeof value === "string";
}

export function textOrEmpty(value: unknown): string {
  return typeof value === "string" ? value : "";
}

export function listOrEmpty(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Returns the texts in a list, or none if the value is no list. */
export function textsIn(value: unknown): string[] {
  return Array.isArray(value) ? value.filter(isText) : [];
}

/** Returns the members whose value is a text, or none if the value is no record. */
export function textMembers(value: unknown): Record<string, string> {
  const members = Object.entries(ensurePlainObject(value));
  return Object.fromEntries(members.filter((member): member is [string, string] => isText(member[1])));
}

/** Returns the trimmed text, or undefined if the value is blank or no text. */
export function nonBlank(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  return value.trim() || undefined;
}

/** Returns a plain value as text. Returns an empty text for a missing value, an object or a list. */
export function asText(value: unknown): string {
  return typeof value === "object" ? "" : String(value ?? "");
}

/** A loop, as a pattern would take quadratic time on a long run of slashes. */
export function withoutTrailingSlashes(text: string): string {
  let end = text.length;
  while (text[end - 1] === "/") end -= 1;
  return text.slice(0, end);
}

/**
 * Parses a text, or returns undefined if it is invalid. Accepts a byte order mark, with which some editors begin a
 * file.
 */
export function parseJsonOrNothing(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch {
    return undefined;
  }
}

/** Parses a text. The error lacks the parser's message, which quotes the text and any keys in it. */
export function parseJson(text: string): unknown {
  const value = parseJsonOrNothing(text);
  if (value === undefined) throw new Error("The text is not valid JSON");
  return value;
}
