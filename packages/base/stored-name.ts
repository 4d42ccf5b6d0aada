// Finds the file that a text names. "ü" may be one letter, or a "u" with two dots behind it, as a Mac writes it. They
// look the same, but for Linux these are two names.
import { readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { exists } from "./own-files.ts";

/** Returns the path in the form in which it exists on the disk, unchanged as far as nothing is there in any form. */
export async function asStored(path: string): Promise<string> {
  if (/^[\0-\x7f]*$/.test(path) || (await exists(path))) return path;
  const [folder, name] = [await asStored(dirname(path)), basename(path)];
  // A folder may be open to those who know a name in it, but not say which names there are.
  for (const place of ["NFC", "NFD"].map((form) => join(folder, name.normalize(form)))) {
    if (await exists(place)) return place;
  }
  const names = await readdir(folder).catch(() => []);
  return join(folder, names.find((one) => one.normalize() === name.normalize()) ?? name);
}
