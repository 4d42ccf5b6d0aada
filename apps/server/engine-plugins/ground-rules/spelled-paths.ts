// Finds files whose names have their letters in the other form. A Mac writes "ü" as a "u" with two dots behind it, and
// models write it as one letter. They look the same, but for Linux these are two names.
import { readdir } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { exists } from "@tidewell/base/own-files.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { PATH_ARGUMENTS } from "./linked-paths.ts";

/** Changes a tool's paths to the names that are there. */
export async function spellAsThere(args: JsonRecord, folder: string): Promise<void> {
  for (const name of PATH_ARGUMENTS) {
    const path = resolve(folder, asText(args[name]));
    const found = await pathAsThere(path);
    if (found !== path) args[name] = found;
  }
}

/** Returns the path unchanged as far as nothing is there in either form. */
export async function pathAsThere(path: string): Promise<string> {
  if (/^[\0-\x7f]*$/.test(path) || (await exists(path))) return path;
  const [folder, name] = [await pathAsThere(dirname(path)), basename(path)];
  const names = await readdir(folder).catch(() => []);
  return join(folder, names.find((one) => one.normalize() === name.normalize()) ?? name);
}
