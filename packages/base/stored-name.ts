// Finds the file that a text names. "ü" may be stored as one character, or as a "u" with two dots behind it, as on a
// Mac. The two look the same, but for Linux they are different names.
import { readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { exists } from "./own-files.ts";

/** Returns the path with each name as the disk has it. Names that don't exist there in any form stay as given. */
export async function asStored(path: string): Promise<string> {
  if (/^[\0-\x7f]*$/.test(path) || (await exists(path))) return path;
  const [folder, name] = [await asStored(dirname(path)), basename(path)];
  // Try the two usual forms first. Some folders let people open a file, but don't list their names.
  for (const place of ["NFC", "NFD"].map((form) => join(folder, name.normalize(form)))) {
    if (await exists(place)) return place;
  }
  const names = await readdir(folder).catch(() => []);
  return join(folder, names.find((one) => one.normalize() === name.normalize()) ?? name);
}
