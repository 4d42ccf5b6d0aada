// One wrong value in a file of settings, or in the head of an agent or command, makes the engine refuse every call
// about that folder; with one in the global file it doesn't start. Its own words are not passed on: they quote the file,
// keys included.

export interface RefusedSettings {
  file: string;
  /** The keys whose values it does not take, or the line that it cannot read; empty when it names neither. */
  place: string;
  /** The way to each of these keys, where an answer tells it. */
  keys: string[][];
}

/** One value that is left out of the engine's settings, so that the rest can come into force. It is never quoted. */
export interface RefusedValue {
  /** From the top of the settings: "provider.acme.models.large.cost". */
  key: string;
  /** What follows the key in a sentence. */
  reason: string;
}

/** A file of settings of which these values are not in force. */
export interface RefusedFile {
  file: string;
  /** Where it lies as it was; none when it hasn't been changed. */
  copy?: string;
  values: RefusedValue[];
}

export function describeRefusedValue({ key, reason }: RefusedValue): string {
  return `${key} ${reason}`;
}

const MAX_KEYS = 3;

/** From the body of an engine's answer. */
export function readRefusedSettings(body: unknown): RefusedSettings | undefined {
  const data = member(body, "data");
  const file = member(data, "path");
  if (!/^Config\w*Error$/.test(String(member(body, "name"))) || typeof file !== "string") return undefined;
  const keys = listed(member(data, "issues")).map((issue) => listed(member(issue, "path")).map(String));
  const names = keys.map((one) => one.join("."));
  return { file, place: placeOf(names, String(member(data, "message"))), keys };
}

/** From what an engine has printed before it ended. */
export function readRefusedSettingsInOutput(output: string): RefusedSettings | undefined {
  const [, invalid, unreadable] =
    /Configuration is invalid at (.+?)(?:: |$)|Config file at (.+) is not valid JSON/m.exec(output) ?? [];
  const file = invalid ?? unreadable;
  if (file === undefined) return undefined;
  const names = [...output.matchAll(/^↳ .* (\S+)$/gm)].map(([, key = ""]) => key);
  return { file, place: placeOf(names, output), keys: [] };
}

/** The same refusal with nothing but file and place, to be passed on; undefined for any other body. */
export function withoutQuotedSettings(body: unknown): object | undefined {
  const refused = readRefusedSettings(body);
  if (!refused) return undefined;
  return {
    name: member(body, "name"),
    data: { path: refused.file, issues: [{ path: [refused.place] }] },
  };
}

export function describeRefusedSettings({ file, place }: Pick<RefusedSettings, "file" | "place">): string {
  return `The engine doesn't accept the settings in ${file}${place && ` (${place})`}. Mend that file, or take it away.`;
}

function placeOf(names: string[], message: string): string {
  const named = [...new Set(names)].filter(Boolean).slice(0, MAX_KEYS).join(", ");
  return named || (/--- Errors ---\n\w+ at (line \d+)/.exec(message)?.[1] ?? "");
}

function member(value: unknown, key: string): unknown {
  return typeof value === "object" && value !== null ? Reflect.get(value, key) : undefined;
}

function listed(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
