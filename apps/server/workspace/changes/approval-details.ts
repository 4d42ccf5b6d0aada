// What the host reads of a write before it decides: all of it, and first the programs that it starts. Whoever writes
// must not be able to push something out of sight.
import { ApiError } from "@tidewell/base/errors.ts";
import { programLine } from "@tidewell/base/plain-line.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import {
  configForDecision,
  settingsForDecision,
  textForDecision,
} from "../../platform/redaction/decision-text.ts";

/** Nobody reads more before deciding. */
const MAX_LENGTH = 50_000;
const MAX_BEGINNING = 4_000;

/** A text, or settings in the form that they have in the engine's configuration. Fails when it is too long to be read. */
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

/** What a new text of the engine's configuration file changes. Comments are left out: people keep old keys in them. */
export function configChange(before: string, after: string): string {
  const [old, now] = [before, after].map(configForDecision);
  const known = new Set(programsIn(old?.value));
  const added = programsIn(now?.value).filter((program) => !known.has(program));
  const lines = changedLines(old?.text ?? "", now?.text ?? "");
  return [...added, lines || "Only comments or credentials change"].join("\n");
}

/** Wherever the engine may take a member called "command" for one. */
function programsIn(value: unknown): string[] {
  if (typeof value !== "object" || value === null) return [];
  const inner = Object.values(value).flatMap(programsIn);
  if (!isRecord(value) || value.command === undefined || isRecord(value.command)) return inner;
  return [`Starts ${programLine(value)}`, ...inner];
}

/** For what must not be refused because it is long: what is only taken away, and what the engine never loads. */
export function beginningOf(text: string): string {
  return text.length > MAX_BEGINNING
    ? `${text.slice(0, MAX_BEGINNING)}\n… ${text.length} characters in all`
    : text;
}

/** The lines that a new text takes out of the old one and puts in; all of it where there was none. */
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
