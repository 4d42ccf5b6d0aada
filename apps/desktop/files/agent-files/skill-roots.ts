// Where skills lie: in the project, in the folders above it, and in the user's own folders.
import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { exists } from "@tidewell/base/own-files.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { projectLevels } from "@tidewell/base/repository.ts";
import { globalOpencodeConfigDir } from "@tidewell/paths";

export const SKILL_FILE = "SKILL.md";

export interface SkillRoot {
  path: string;
  /**
   * The folder that writing must not leave, whatever links a project holds. Absent for the user's own folders, which
   * may be linked to anywhere.
   */
  within?: string;
}

/** Lists the folders of skills, the nearest first and the user's own last. */
export async function collectSkillRoots(projectDir: string): Promise<SkillRoot[]> {
  const project = resolve(projectDir);
  // Fails for a path that no file system takes: such a path could have thousands of levels.
  await stat(project).catch(ifMissing);
  const { levels, repository } = await projectLevels(project);
  const own = [
    join(globalOpencodeConfigDir(), "skills"),
    ...[".claude/skills", ".agents/skills", ".agent/skills"].map((folder) => join(homedir(), folder)),
  ];
  const roots = new Map<string, SkillRoot>();
  for (const level of levels) {
    for (const folder of [".opencode/skills", ".opencode/skill", ".claude/skills"]) {
      const path = join(level, folder);
      roots.set(path, { path, within: own.includes(path) ? undefined : (repository ?? level) });
    }
  }
  for (const path of own) if (!roots.has(path)) roots.set(path, { path });
  const present = await Promise.all(
    [...roots.values()].map(async (root) => (await isFolder(root.path)) && root),
  );
  return present.filter((root) => root !== false);
}

/** Finds folders with a skill file. In a folder without one, looks one level deeper. */
export async function findSkillDirsInRoot(root: string): Promise<string[]> {
  const found: string[] = [];
  for (const folder of await subfolders(root)) {
    if (await hasSkill(folder)) found.push(folder);
    else for (const inner of await subfolders(folder)) if (await hasSkill(inner)) found.push(inner);
  }
  return found;
}

/** Returns the skill's folder and the root in which it was found. Links are followed. */
export async function findSkill(
  projectDir: string,
  name: string,
): Promise<{ folder: string; root: SkillRoot } | undefined> {
  for (const root of await collectSkillRoots(projectDir)) {
    const folders = [root.path, ...(await subfolders(root.path))].map((parent) => join(parent, name));
    for (const folder of folders) if (await hasSkill(folder)) return { folder, root };
  }
  return undefined;
}

export async function isFolder(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined))?.isDirectory() ?? false;
}

function hasSkill(folder: string): Promise<boolean> {
  return exists(join(folder, SKILL_FILE));
}

/** Lists the folders inside, without links, in the order of the listing. A folder that can't be read has none. */
async function subfolders(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
}
