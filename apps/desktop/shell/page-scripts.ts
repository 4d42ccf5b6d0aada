// The texts that run inside pages lie as plain JavaScript in `page-scripts`: in the source tree beside this folder, in
// the built app beside the program.
import { existsSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

const beside = new URL("page-scripts/", import.meta.url);
const FOLDER = existsSync(beside) ? beside : new URL("../page-scripts/", import.meta.url);
const texts = new Map<string, string>();

export function pageScriptPath(name: string): string {
  return fileURLToPath(new URL(name, FOLDER));
}

/** Each file is one function expression; this is its text. */
export function functionOf(name: string): string {
  let text = texts.get(name);
  if (text === undefined) {
    text = readFileSync(pageScriptPath(name), "utf8").replace(/;\s*$/, "");
    texts.set(name, text);
  }
  return text;
}

/** The text of its call. Arguments arrive as data, whatever they hold. */
export function callOf(name: string, ...args: unknown[]): string {
  return `(${functionOf(name)})(${args.map((arg) => JSON.stringify(arg)).join(", ")})`;
}
