// Finds the file that a text names. "ö" may be one character or two, and a file system keeps the form in which a name
// was written.
import { basename, dirname, join } from "node:path";
import { exists } from "./own-files.ts";

/** Returns the path in the form in which it exists on the disk. A path that leads nowhere is returned unchanged. */
export async function asStored(path: string): Promise<string> {
  if (path.normalize("NFC") === path.normalize("NFD") || (await exists(path))) return path;
  const folder = dirname(path) === path ? path : await asStored(dirname(path));
  for (const form of ["NFC", "NFD"]) {
    const place = join(folder, basename(path).normalize(form));
    if (await exists(place)) return place;
  }
  return path;
}
