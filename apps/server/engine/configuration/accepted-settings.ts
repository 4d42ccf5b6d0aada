// Leaves out settings that the engine would refuse, before TideWell writes them into one of the engine's files. For a
// single wrong value, the engine refuses the whole file, and with it every workspace that uses the file.
import { accessSync, constants, statSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, isAbsolute, join, resolve } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { editJsoncPath, parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { fromHome } from "@tidewell/paths";
import { describeRefusedValue, type RefusedValue } from "@tidewell/types/refused-settings.ts";
import { RESERVED_REASON, reservedEntries } from "./reserved-names.ts";
import { type Mistake, mistakesIn } from "./settings-schema.ts";

export interface AcceptedSettings {
  settings: JsonRecord;
  refused: RefusedValue[];
}

/**
 * Entries that are left out whole if a part is wrong. Half of one could do harm: a provider without its address, an
 * agent without its limits. "*" stands for any key.
 */
const WHOLE = [
  ["provider", "*", "models", "*"],
  ...["provider", "mcp", "agent", "mode", "command", "formatter", "lsp", "reference", "references"].map(
    (key) => [key, "*"],
  ),
];

/** Leaves out what the engine would refuse, and nothing else. Relative references to files start at `folder`. */
export function acceptedSettings(settings: JsonRecord, folder?: string): AcceptedSettings {
  const references = wrongTexts(settings, (text) => openReference(text) ?? missingFile(text, folder));
  const reserved = reservedEntries(settings).map((keys) => ({ keys, reason: RESERVED_REASON, part: keys }));
  const mistakes = [...mistakesIn(settings), ...references, ...reserved];
  return leaveOut(settings, [...mistakes, ...knownMistakesIn(settings)]);
}

/**
 * Leaves out references to files, and to all but the given variables. Somebody else has written these settings, and
 * could have the person's own files and variables sent anywhere.
 */
export function withoutForeignReads(settings: JsonRecord, variables: readonly string[]): AcceptedSettings {
  const readsMore = (text: string) =>
    [...text.matchAll(REFERENCE)].some(
      ([, kind, name = "", end]) => kind === "file" || !end || !variables.includes(name),
    );
  const reason = "names a file or a variable of this computer that it can't have";
  return leaveOut(
    settings,
    wrongTexts(settings, (text) => (readsMore(text) ? reason : undefined)),
  );
}

function leaveOut(settings: JsonRecord, mistakes: readonly Mistake[]): AcceptedSettings {
  if (mistakes.length === 0) return { settings, refused: [] };
  const accepted = without(
    settings,
    // Leave out only the value if it is null. Many programs write null where there is nothing, so the entry loses
    // nothing.
    mistakes.map(({ keys, part }) => (valueAt(settings, keys) === null ? part : wholeOf(part))),
  );
  const refused = mistakes.map(({ keys, reason }) => ({ key: plainLine(keys.join(".")), reason }));
  return { settings: isRecord(accepted) ? accepted : {}, refused };
}

/** Returns a file's text without what the engine would refuse. A text that can't be read as settings stays as it is. */
export function acceptedText(text: string, folder: string): { text: string; refused: RefusedValue[] } {
  const { value } = parseJsonc(text);
  if (!isRecord(value)) return { text, refused: [] };
  const { settings, refused } = acceptedSettings(value, folder);
  return { text: withChanges(text, value, settings), refused };
}

/** Changes the smallest possible parts of the text, as people's comments stand between them. */
function withChanges(text: string, before: JsonRecord, after: JsonRecord, holder: string[] = []): string {
  return Object.keys(before).reduce((left, key) => {
    const [old, kept] = [before[key], after[key]];
    if (isDeepStrictEqual(old, kept)) return left;
    const place = [...holder, key];
    return isRecord(old) && isRecord(kept)
      ? withChanges(left, old, kept, place)
      : editJsoncPath(left, place, kept);
  }, text);
}

/**
 * Throws if the engine would refuse any of the settings. For an author who waits for the answer, and can correct them.
 */
export function requireAcceptedSettings(settings: JsonRecord, folder?: string): void {
  const { refused } = acceptedSettings(settings, folder);
  if (refused.length === 0) return;
  const reasons = refused.map(describeRefusedValue).join("; ");
  throw new ApiError(400, "invalid_settings", `The engine doesn't take these settings: ${reasons}`, {
    refused,
  });
}

/** Throws if the engine would refuse any of the settings in a file's text. */
export function requireAcceptedText(text: string, folder: string): void {
  const { value } = parseJsonc(text);
  if (!isRecord(value)) {
    throw new ApiError(
      400,
      "invalid_settings",
      "The engine can't read this text: it must be one { } of JSON",
    );
  }
  requireAcceptedSettings(value, folder);
}

/**
 * Values that the engine has refused although they fit the schema. The schema is that of the engine with which TideWell
 * was built, and another one may refuse more.
 */
const knownRefusals: { keys: string[]; text: string | undefined }[] = [];

/** Notes refused values. Returns false if all of them were known, or if there is nothing that could be left out. */
export function noteRefusedValues(settings: JsonRecord, refused: readonly (readonly string[])[]): boolean {
  const known = knownRefusals.length;
  for (const keys of refused) {
    // If a key is missing, note its holder, which is then left out.
    const there = keys.filter((_, n) => valueAt(settings, keys.slice(0, n + 1)) !== undefined);
    const text = JSON.stringify(valueAt(settings, there));
    const isKnown = knownRefusals.some((one) => one.text === text && isDeepStrictEqual(one.keys, there));
    if (there.length > 0 && !isKnown) knownRefusals.push({ keys: there, text });
  }
  return knownRefusals.length > known;
}

function knownMistakesIn(settings: JsonRecord): Mistake[] {
  return knownRefusals
    .filter(({ keys, text }) => JSON.stringify(valueAt(settings, keys)) === text)
    .map(({ keys }) => ({ keys, reason: "isn't taken by this engine", part: keys }));
}

/**
 * Matches a reference to a file. The engine puts the file's text in its place, and refuses all settings if there is no
 * such file.
 */
export const FILE_REFERENCE = /\{file:([^}]+)\}/g;

/**
 * Whether the drives answer on which the files lie that a text names. The check of settings looks at these files at once,
 * so all other work would wait for a drive that hangs.
 */
export async function filesAnswer(text: string, folder: string): Promise<boolean> {
  const files = [...text.matchAll(FILE_REFERENCE)].map(([, path = ""]) => resolve(folder, fromHome(path)));
  const answers = await Promise.all(files.map((file) => askFolder(dirname(file))));
  return answers.every(({ isSilent }) => !isSilent);
}

/**
 * Matches references with and without their end. If the end is missing, the engine takes everything up to the next "}"
 * in the file for the name.
 */
const REFERENCE = /\{(file|env):([^}]*)(\}?)/g;

function openReference(text: string): string | undefined {
  const open = [...text.matchAll(REFERENCE)].find(([, , , end]) => !end);
  return open && `has a "{${open[1]}:" without its "}"`;
}

function missingFile(text: string, folder: string | undefined): string | undefined {
  const missing = [...text.matchAll(FILE_REFERENCE)].find(([, path = ""]) => !isFile(path, folder));
  return missing && `names a file that isn't there: ${missing[1]}`;
}

/** Checks all texts, those of keys included. */
function wrongTexts(value: unknown, problemOf: (text: string) => string | undefined): Mistake[] {
  if (typeof value === "string") {
    const reason = problemOf(value);
    return reason ? [{ keys: [], reason, part: [] }] : [];
  }
  if (typeof value !== "object" || value === null) return [];
  return Object.entries(value).flatMap(([key, member]) =>
    [...wrongTexts(key, problemOf), ...wrongTexts(member, problemOf)].map((mistake) => ({
      ...mistake,
      keys: [key, ...mistake.keys],
      part: [key, ...mistake.part],
    })),
  );
}

function isFile(path: string, folder: string | undefined): boolean {
  const place = path.startsWith("~/") ? join(homedir(), path.slice(2)) : path;
  // Refuse paths with signs that JSON escapes. The engine looks for the file before it parses the text, so it would
  // look for the escaped path.
  if (JSON.stringify(path) !== `"${path}"` || (!folder && !isAbsolute(place))) return false;
  return isReadableFile(resolve(folder ?? "", place));
}

export function isReadableFile(path: string): boolean {
  try {
    accessSync(path, constants.R_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

function wholeOf(part: readonly string[]): readonly string[] {
  const whole = WHOLE.find((keys) =>
    keys.every((key, n) => part[n] !== undefined && [part[n], "*"].includes(key)),
  );
  return whole ? part.slice(0, whole.length) : part;
}

function valueAt(settings: unknown, keys: readonly string[]): unknown {
  return keys.reduce<unknown>(
    (holder, key) => (typeof holder === "object" && holder !== null ? Reflect.get(holder, key) : undefined),
    settings,
  );
}

function without(value: unknown, parts: readonly (readonly string[])[]): unknown {
  if (parts.length === 0) return value;
  const kept = ([key, member]: [string, unknown]): [string, unknown][] => {
    const inner = parts.filter(([first]) => first === key).map(([, ...rest]) => rest);
    return inner.some((rest) => rest.length === 0) ? [] : [[key, without(member, inner)]];
  };
  if (Array.isArray(value)) {
    return value.flatMap((item, n) => kept([String(n), item]).map(([, member]) => member));
  }
  return isRecord(value) ? Object.fromEntries(Object.entries(value).flatMap(kept)) : value;
}
