// Says whose engine files stay where they are. The engine reads them there, for that folder alone.
import { join } from "node:path";
import { parentsOf } from "@tidewell/base/contain.ts";
import { canRemove } from "@tidewell/base/folder-access.ts";
import { exists } from "@tidewell/base/own-files.ts";

/** Each lies at the top of a team's checkout. For the engine itself, only the first makes a repository. */
const CHECKOUT_MARKS = [".git", ".hg", ".svn", ".jj"];

/** Whether a folder keeps its engine files: a checkout belongs to its team, and a read-only folder can't be changed. */
export async function keepsItsSettings(folder: string): Promise<boolean> {
  const levels = [folder, ...parentsOf(folder)];
  const marks = levels.flatMap((level) => CHECKOUT_MARKS.map((name) => join(level, name)));
  return (await Promise.all(marks.map(exists))).includes(true) || !(await canRemove(join(folder, "any")));
}
