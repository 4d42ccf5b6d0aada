// Finds files whose names have their letters in the other form. A Mac writes "ü" as a "u" with two dots behind it, and
// models write it as one letter. They look the same, but for Linux these are two names.
import { readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { exists } from "@tidewell/base/own-files.ts";

/** Returns the path unchanged as far as nothing is there in either form. */
export async function pathAsThere(path: string): Promise<string> {
  if (/^[\0-\x7f]*$/.test(path) || (await exists(path))) return path;
  const [folder, name] = [await pathAsThere(dirname(path)), basename(path)];
  const names = await readdir(folder).catch(() => []);
  return join(folder, names.find((one) => one.normalize() === name.normalize()) ?? name);
}
