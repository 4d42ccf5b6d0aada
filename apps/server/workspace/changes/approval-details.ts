// What the host reads of a write before it decides: long enough to judge it, and without any credential.
import type { JsonRecord } from "@tidewell/base/values.ts";
import { sanitizeDiagnosticString } from "../../platform/redaction/diagnostic-text.ts";
import { redactManagedRuntimeValue } from "../../platform/redaction/redaction.ts";

const MAX_LENGTH = 4_000;
/** Credentials are looked for in this much, so that none is cut in half where the text ends. */
const MAX_EXAMINED = 4 * MAX_LENGTH;

/** A text, or settings in the form that they have in the engine's configuration. */
export function approvalDetails(details: string | JsonRecord): string {
  const text =
    typeof details === "string" ? details : JSON.stringify(redactManagedRuntimeValue(details), null, 2);
  const shown = sanitizeDiagnosticString(text.slice(0, MAX_EXAMINED)).slice(0, MAX_LENGTH);
  const isWhole = text.length <= MAX_EXAMINED && shown.length < MAX_LENGTH;
  return isWhole ? shown : `${shown}\n… ${text.length} characters in all`;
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
