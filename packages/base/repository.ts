// Finds the Git repository to which a folder belongs, and keeps our own files out of it.
import { writeFile } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { parentsOf } from "./contain.ts";
import { errorCode } from "./errors.ts";
import { editTextFile } from "./files.ts";
import { ensureDir, exists } from "./own-files.ts";
import { ifMissing, readBoundedRegularTextFile } from "./read-file.ts";

/** Far above the length of a path, and of a list of patterns. */
const MAX_BYTES = 1024 * 1024;

/** Has Git ignore a folder with all that is in it, but not searches, which obey the same file. */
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

/**
 * Has the repository that holds a folder ignore files by this pattern, on this computer alone. Returns false if there is
 * no repository.
 */
export async function excludeFromGit(folder: string, pattern: string): Promise<boolean> {
  const top = await repositoryHolding(folder);
  if (top === undefined) return false;
  const path = join(await commonGitFolder(join(top, ".git")), "info/exclude");
  const add = (text = "") => {
    if (text.split(/\r?\n/).includes(pattern)) return undefined;
    return `${text}${text === "" || text.endsWith("\n") ? "" : "\n"}${pattern}\n`;
  };
  await editTextFile(path, add, { maxBytes: MAX_BYTES });
  return true;
}

/** A worktree and a submodule have a file that names their folder, and a worktree's folder names the common one. */
async function commonGitFolder(path: string): Promise<string> {
  const read = (file: string) => readBoundedRegularTextFile(file, { maxBytes: MAX_BYTES });
  const named = await read(path).catch(() => "");
  const [, place] = /^gitdir: (.+?)\r?\n?$/.exec(named) ?? [];
  const folder = place === undefined ? path : resolve(dirname(path), place);
  const common = await read(join(folder, "commondir")).catch(ifMissing);
  return common === undefined ? folder : resolve(folder, common.trimEnd());
}
