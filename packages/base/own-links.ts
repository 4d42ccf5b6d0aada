// Follows links as the system does, but none of another user of this computer: whoever may write in a folder on the way
// could have it lead anywhere.
import { lstat, readlink, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { isAbsolute, join, parse, sep } from "node:path";
import { MAX_LINKS } from "./contain.ts";

/**
 * Returns the path without links, or the first link that is neither this user's nor the administrator's. Neither if there
 * are too many links.
 */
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
    if (!(await isOwnOrAdministrators(found.uid))) return { foreignLink: next };
    if (++links > MAX_LINKS) return {};
    const target = await readlink(next);
    if (isAbsolute(target)) realPath = parse(target).root;
    names.unshift(...target.split(sep));
  }
  return { realPath };
}

/**
 * A container can show the administrator under another number, and a network drive this user. Both are known by the
 * folder that is theirs: whoever owns the home, or the top of all folders, could change everything anyway.
 */
async function isOwnOrAdministrators(uid: number): Promise<boolean> {
  if (uid === 0 || uid === process.getuid?.()) return true;
  const owned = await Promise.all([sep, homedir()].map((folder) => stat(folder).catch(() => undefined)));
  return owned.some((folder) => folder?.uid === uid);
}
