// Finds the Git repository to which a folder belongs, and makes folders that none shows.
import { writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { parentsOf } from "./contain.ts";
import { errorCode } from "./errors.ts";
import { ensureDir, exists } from "./own-files.ts";

/** Files that make Git ignore their folder. Search tools obey ".gitignore" too, unless ".ignore" says otherwise. */
const HIDING = { ".ignore": "!*\n", ".gitignore": "*\n" };

/**
 * Returns the top of the Git repository to which a folder belongs: of the innermost one, also if that is a submodule or
 * a worktree.
 */
export async function repositoryHolding(folder: string): Promise<string | undefined> {
  const levels = [folder, ...parentsOf(folder)];
  const areTops = await Promise.all(levels.map((level) => exists(join(level, ".git"))));
  return levels[areTops.indexOf(true)];
}

/**
 * Returns the folder and those above it, up to the top of its repository. Without a repository, up to the root of the
 * file system.
 */
export async function projectLevels(path: string): Promise<{ levels: string[]; repository?: string }> {
  const folder = resolve(path);
  const repository = await repositoryHolding(folder);
  const levels = [folder, ...parentsOf(folder)];
  if (repository === undefined) return { levels };
  return { levels: levels.slice(0, levels.indexOf(repository) + 1), repository };
}

/**
 * Makes a folder that no repository shows, not even one that is made around it later. What somebody has committed from
 * there stays committed.
 */
export async function makeFolderOutsideGit(folder: string): Promise<void> {
  await ensureDir(folder);
  for (const [name, text] of Object.entries(HIDING)) {
    await writeFile(join(folder, name), text, { flag: "wx" }).catch((error) => {
      if (errorCode(error) !== "EEXIST") throw error;
    });
  }
}
