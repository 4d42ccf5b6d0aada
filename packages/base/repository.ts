import { join } from "node:path";
import { parentsOf } from "./contain.ts";
import { exists } from "./own-files.ts";

/**
 * Returns the top of the Git repository to which a folder belongs: of the innermost one, also if that is a submodule or
 * a worktree.
 */
export async function repositoryHolding(folder: string): Promise<string | undefined> {
  const levels = [folder, ...parentsOf(folder)];
  const areTops = await Promise.all(levels.map((level) => exists(join(level, ".git"))));
  return levels[areTops.indexOf(true)];
}
