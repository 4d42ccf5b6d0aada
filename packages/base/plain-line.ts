// Texts of others in front of a person who decides about them: on one line, and reading as what they are.
import { ensurePlainObject, type JsonRecord } from "./values.ts";

const MAX_LENGTH = 300;

/** Without line breaks and signs that hide or turn what stands beside them. */
export function plainLine(text: string): string {
  const line = onOneLine(text);
  return line.length > MAX_LENGTH ? `${line.slice(0, MAX_LENGTH)}… (${line.length} characters)` : line;
}

/**
 * What an entry of a configuration starts, as one would type it: a part with blanks or signs of its own stands in
 * quotes. Never shortened, and with its variables: some have the program load code.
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
