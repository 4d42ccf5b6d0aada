// Says whose engine files stay where they are. The engine reads them there, for that folder alone.
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { parentsOf } from "@tidewell/base/contain.ts";
import { canRemove } from "@tidewell/base/folder-access.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { workspaceOpencodeConfigCandidates } from "@tidewell/paths";

/** Each lies at the top of a team's checkout. For the engine itself, only the first makes a repository. */
const CHECKOUT_MARKS = [".git", ".hg", ".svn", ".jj"];

/**
 * Whether a folder keeps its engine files: a checkout belongs to its team, a read-only folder can't be changed, and what
 * another user of this computer has written holds for their agent, too.
 */
export async function keepsItsSettings(folder: string): Promise<boolean> {
  const levels = [folder, ...parentsOf(folder)];
  const marks = levels.flatMap((level) => CHECKOUT_MARKS.map((name) => join(level, name)));
  const reasons = [...marks.map(exists), ...workspaceOpencodeConfigCandidates(folder).map(isOfAnotherUser)];
  return (await Promise.all(reasons)).includes(true) || !(await canRemove(join(folder, "any")));
}

async function isOfAnotherUser(path: string): Promise<boolean> {
  const found = await lstat(path).catch(() => undefined);
  return found !== undefined && process.getuid !== undefined && found.uid !== process.getuid();
}
