// Scripts that run inside pages. They lie as plain JavaScript in `page-scripts`: in the source tree beside this folder,
// in the built app beside the program.
import { existsSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

const beside = new URL("page-scripts/", import.meta.url);
const FOLDER = existsSync(beside) ? beside : new URL("../page-scripts/", import.meta.url);
const texts = new Map<string, string>();

export function pageScriptPath(name: string): string {
  return fileURLToPath(new URL(name, FOLDER));
}

/** Returns the text of a file. Each file is one function expression. */
export function functionOf(name: string): string {
  let text = texts.get(name);
  if (text === undefined) {
    text = readFileSync(pageScriptPath(name), "utf8").replace(/;\s*$/, "");
    texts.set(name, text);
  }
  return text;
}

/** Returns the text of a call of that function. Arguments become data, never code. */
export function callOf(name: string, ...args: unknown[]): string {
  return `(${functionOf(name)})(${args.map((arg) => JSON.stringify(arg)).join(", ")})`;
}
