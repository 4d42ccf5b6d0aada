// Reads the engine's refusal of a settings file. For a single wrong value in such a file, or at the top of an agent or
// command, the engine refuses every call about that folder. With one in the global file, it doesn't start. The engine's
// words are not passed on, as they quote the file with its keys.

export interface RefusedSettings {
  file: string;
  /** The keys with refused values, or the line that can't be read. Empty if the engine names neither. */
  place: string;
  /** The path to each of these keys, if the answer tells it. */
  keys: string[][];
}

/**
 * A value that is left out of the engine's settings, so that the others can take effect. The value itself is never
 * quoted.
 */
export interface RefusedValue {
  /** Path from the top of the settings, such as "provider.acme.models.large.cost". */
  key: string;
  /** Continues a sentence that begins with the key. */
  reason: string;
}

/** A settings file with values that have no effect. */
export interface RefusedFile {
  file: string;
  /** Path of a copy of the original file. Absent if the file hasn't been changed. */
  copy?: string;
  values: RefusedValue[];
}

export function describeRefusedValue({ key, reason }: RefusedValue): string {
  return `${key} ${reason}`;
}

const MAX_KEYS = 3;

/** Reads the refusal from the body of an engine's answer. */
export function readRefusedSettings(body: unknown): RefusedSettings | undefined {
  const data = member(body, "data");
  const file = member(data, "path");
  if (!/^Config\w*Error$/.test(String(member(body, "name"))) || typeof file !== "string") return undefined;
  const keys = listed(member(data, "issues")).map((issue) => listed(member(issue, "path")).map(String));
  const names = keys.map((one) => one.join("."));
  return { file, place: placeOf(names, String(member(data, "message"))), keys };
}

/** Reads the refusal from the output of an engine that has ended. */
export function readRefusedSettingsInOutput(output: string): RefusedSettings | undefined {
  const [, invalid, unreadable] =
    /Configuration is invalid at (.+?)(?:: |$)|Config file at (.+) is not valid JSON/m.exec(output) ?? [];
  const file = invalid ?? unreadable;
  if (file === undefined) return undefined;
  const names = [...output.matchAll(/^↳ .* (\S+)$/gm)].map(([, key = ""]) => key);
  return { file, place: placeOf(names, output), keys: [] };
}

/**
 * Makes a body with only file and place, which may be passed on. Returns undefined for a body without such a refusal.
 */
export function withoutQuotedSettings(body: unknown): object | undefined {
  const refused = readRefusedSettings(body);
  if (!refused) return undefined;
  return {
    name: member(body, "name"),
    data: { path: refused.file, issues: [{ path: [refused.place] }] },
  };
}

export function describeRefusedSettings({ file, place }: Pick<RefusedSettings, "file" | "place">): string {
  if (place.startsWith(CONFLICT)) {
    return `${file} has a ${place}, so the engine can't read it. Once that is solved, all goes on by itself.`;
  }
  return `The engine doesn't accept the settings in ${file}${place && ` (${place})`}. Mend that file, or take it away.`;
}

const CONFLICT = "merge conflict";

/** Returns the place of the first marks that a merge has left in a text, or an empty text. */
export function conflictIn(text: string): string {
  const line = text.split("\n").findIndex((one) => one.startsWith("<<<<<<< "));
  return line < 0 ? "" : `${CONFLICT} at line ${line + 1}`;
}

function placeOf(names: string[], message: string): string {
  const named = [...new Set(names)].filter(Boolean).slice(0, MAX_KEYS).join(", ");
  const [, input = "", line = ""] =
    /--- JSONC Input ---\n([\s\S]*)--- Errors ---\n\w+ at (line \d+)/.exec(message) ?? [];
  return named || conflictIn(input) || line;
}

function member(value: unknown, key: string): unknown {
  return typeof value === "object" && value !== null ? Reflect.get(value, key) : undefined;
}

function listed(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
