// Values of any shape, as JSON brings them, read as what they should be.

export type JsonRecord = Record<string, unknown>;

export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function ensurePlainObject(value: unknown): JsonRecord {
  return isRecord(value) ? value : {};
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

/** The texts in a list; none if it is not a list. */
export function textsIn(value: unknown): string[] {
  return Array.isArray(value) ? value.filter(isText) : [];
}

/** The members of a record whose value is text; none if it is no record. */
export function textMembers(value: unknown): Record<string, string> {
  const members = Object.entries(ensurePlainObject(value));
  return Object.fromEntries(members.filter((member): member is [string, string] => isText(member[1])));
}

/** The trimmed text, or undefined if it is no text or blank. */
export function nonBlank(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  return value.trim() || undefined;
}

/** A plain value as text; empty for nothing, and for an object or a list, which stand for no text. */
export function asText(value: unknown): string {
  return typeof value === "object" ? "" : String(value ?? "");
}

/** In one pass: a pattern would take quadratic time on a long run of slashes. */
export function withoutTrailingSlashes(text: string): string {
  let end = text.length;
  while (text[end - 1] === "/") end -= 1;
  return text.slice(0, end);
}

/** The value of a JSON text; undefined if the text is not valid. Some editors begin a file with a byte order mark. */
export function parseJsonOrNothing(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch {
    return undefined;
  }
}

/** Fails without the parser's message, which quotes the text, and with it keys. */
export function parseJson(text: string): unknown {
  const value = parseJsonOrNothing(text);
  if (value === undefined) throw new Error("The text is not valid JSON");
  return value;
}
