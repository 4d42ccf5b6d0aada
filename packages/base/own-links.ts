// Follows links as the system does, but none of another user of this computer: whoever may write in a folder on the way
// could have it lead anywhere.
import { lstat, readlink } from "node:fs/promises";
import { isAbsolute, join, parse, sep } from "node:path";
import { MAX_LINKS } from "./contain.ts";

/** Returns the path without links, or the first link that is neither this user's nor the administrator's. */
export async function followOwnLinks(path: string): Promise<{ realPath?: string; foreignLink?: string }> {
  let { root: realPath } = parse(path);
  const names = path.slice(realPath.length).split(sep);
  for (let links = 0; names.length > 0; ) {
    const next = join(realPath, names.shift() ?? "");
    const found = await lstat(next);
    if (!found.isSymbolicLink()) {
      realPath = next;
      continue;
    }
    if (found.uid !== 0 && found.uid !== process.getuid?.()) return { foreignLink: next };
    if (++links > MAX_LINKS) return {};
    const target = await readlink(next);
    if (isAbsolute(target)) realPath = parse(target).root;
    names.unshift(...target.split(sep));
  }
  return { realPath };
}
