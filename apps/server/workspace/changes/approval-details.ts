// Prepares what the host reads before it decides on a write: the whole content, with the programs that it starts at the
// top. The writer must not be able to push anything out of sight.
import { ApiError } from "@tidewell/base/errors.ts";
import { programLine } from "@tidewell/base/plain-line.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import {
  configForDecision,
  settingsForDecision,
  textForDecision,
} from "../../platform/redaction/decision-text.ts";

/** Nobody reads more than this before a decision. */
const MAX_LENGTH = 50_000;
const MAX_BEGINNING = 4_000;

/**
 * Returns the text for the host. Settings are given as in the engine's configuration. Throws if the text is too long to
 * be read.
 */
export function approvalDetails(details: string | JsonRecord): string {
  const size = (typeof details === "string" ? details : JSON.stringify(details, null, 2)).length;
  if (size > MAX_LENGTH) {
    const message = "This is too long for the host to read before it decides. Change less at once.";
    throw new ApiError(413, "approval_too_long", message, { maxCharacters: MAX_LENGTH, size });
  }
  return typeof details === "string" ? textForDecision(details) : settingsText(details);
}

export function isReadable(text: string): boolean {
  return text.length <= MAX_LENGTH;
}

function settingsText(settings: JsonRecord): string {
  const shown = settingsForDecision(settings);
  return [...programsIn(shown), JSON.stringify(shown, null, 2)].join("\n");
}

/**
 * Describes the changes of a new text for the engine's configuration file. Comments are left out, as people keep old
 * keys in them.
 */
export function configChange(before: string, after: string): string {
  const [old, now] = [before, after].map(configForDecision);
  const known = new Set(programsIn(old?.value));
  const added = programsIn(now?.value).filter((program) => !known.has(program));
  const lines = changedLines(old?.text ?? "", now?.text ?? "");
  return [...added, lines || "Only comments or credentials change"].join("\n");
}

/**
 * Lists the programs that the settings start. The engine may take any member called "command" for one, wherever it
 * stands.
 */
function programsIn(value: unknown): string[] {
  if (typeof value !== "object" || value === null) return [];
  const inner = Object.values(value).flatMap(programsIn);
  if (!isRecord(value) || value.command === undefined || isRecord(value.command)) return inner;
  return [`Starts ${programLine(value)}`, ...inner];
}

/**
 * Shortens a text that must not be refused for its length: one that is only removed, or that the engine never loads.
 */
export function beginningOf(text: string): string {
  return text.length > MAX_BEGINNING
    ? `${text.slice(0, MAX_BEGINNING)}\n… ${text.length} characters in all`
    : text;
}

/** Returns the removed and the added lines, or the whole text if there was none before. */
export function changedLines(before: string, after: string): string {
  if (before === "") return after;
  const [old, now] = [before.split("\n"), after.split("\n")];
  const shorter = Math.min(old.length, now.length);
  let start = 0;
  while (start < shorter && old[start] === now[start]) start += 1;
  let end = 0;
  while (end < shorter - start && old.at(-1 - end) === now.at(-1 - end)) end += 1;
  const changed = (lines: string[], sign: string) =>
    lines.slice(start, lines.length - end).map((line) => `${sign} ${line}`);
  return [...changed(old, "-"), ...changed(now, "+")].join("\n");
}
