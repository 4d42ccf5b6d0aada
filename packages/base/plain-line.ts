// Prepares texts of others for a person who decides about them: on one line, and showing what they really are.
import { ensurePlainObject, type JsonRecord } from "./values.ts";

const MAX_LENGTH = 300;

/** Removes line breaks, and characters that hide or reorder their neighbours. */
export function plainLine(text: string): string {
  const line = onOneLine(text);
  return line.length > MAX_LENGTH ? `${line.slice(0, MAX_LENGTH)}… (${line.length} characters)` : line;
}

/**
 * Describes the program that a configuration's entry starts, as a command line. A part with blanks or special
 * characters stands in quotes. The line is never shortened, and includes the variables, as some make the program load
 * code.
 */
export function programLine({ command, environment, env }: JsonRecord): string {
  const variables = Object.entries({ ...ensurePlainObject(environment), ...ensurePlainObject(env) });
  const settings = variables.map(([name, value]) => `${quoted(name)}=${quoted(value)}`);
  return onOneLine([...settings, ...[command].flat().map(quoted)].join(" "));
}

function quoted(part: unknown): string {
  const text = String(part);
  return /^[\w./:@%+=,~-]+$/.test(text) ? text : JSON.stringify(text);
}

function onOneLine(text: string): string {
  return text.replace(/[\p{C}\s]+/gu, " ").trim();
}
