// Skills as the page lists, reads, writes and removes them, without the server.
import { rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { resolveWithinRoot } from "@tidewell/base/contain.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import type { ExecResult, LocalSkill } from "@tidewell/types";
import { done, refused } from "../exec-result.ts";
import { collectSkillRoots, findSkill, findSkillDirsInRoot, SKILL_FILE } from "./skill-roots.ts";
import { extractDescription, extractTrigger, requireProject, validSkillName } from "./skill-text.ts";
import type { WithOwnWork } from "./with-own-work.ts";

/**
 * 8,388,608 bytes, for the listing as well as for reading one skill.
 */
const MAX_SKILL_BYTES = 8 * 1024 * 1024;
const read = (path: string) => readBoundedRegularTextFile(path, { maxBytes: MAX_SKILL_BYTES });

export async function listLocalSkills(projectDir: string): Promise<LocalSkill[]> {
  requireProject(projectDir);
  const skills = new Map<string, LocalSkill>();
  // The order of the roots decides which of two skills with one name is kept, so it must run from
  // the nearest to the farthest.
  for (const root of await collectSkillRoots(projectDir)) {
    for (const path of await findSkillDirsInRoot(root.path)) {
      const name = basename(path);
      // The nearest skill of a name hides the others.
      if (skills.has(name)) continue;
      // A file that can't be read gives an empty text, so one bad skill stays in the list by its
      // name and doesn't fail the whole listing.
      const text = await read(join(path, SKILL_FILE)).catch(() => "");
      skills.set(name, { name, path, description: extractDescription(text), trigger: extractTrigger(text) });
    }
  }
  return [...skills.values()].sort((one, other) => one.name.localeCompare(other.name));
}

export async function readLocalSkill(projectDir: string, name: string) {
  const skill = await findSkill(projectDir, validSkillName(name));
  if (!skill) throw new Error("Skill not found");
  const path = join(skill.folder, SKILL_FILE);
  // Unlike in the listing, a failed read reaches the caller here.
  return { path, content: await read(path) };
}

export async function writeLocalSkill(
  projectDir: string,
  name: string,
  content: string,
  withOwnWork: WithOwnWork,
): Promise<ExecResult> {
  const skill = await findSkill(projectDir, validSkillName(name));
  if (!skill) return refused("Skill not found");
  const path = join(skill.folder, SKILL_FILE);
  const { within } = skill.root;
  // The check applies only to roots that name a folder to stay within. It covers the file itself,
  // as a write must not pass through a link to the outside.
  if (within) await resolveWithinRoot(within, path);
  // Ends the file with a line break: "New" becomes "New\n", and a text that has one stays as it
  // is.
  const text = content.endsWith("\n") ? content : `${content}\n`;
  await withOwnWork(projectDir, path, () => writeFileAtomic(path, text));
  return done(`Saved skill ${basename(skill.folder)}`);
}

/** Removes a skill. If a link stands in the place of its folder, only the link goes. */
export async function uninstallSkill(projectDir: string, name: string): Promise<ExecResult> {
  const skill = await findSkill(projectDir, validSkillName(name));
  if (!skill) return refused("Skill not found in .opencode/skills or .claude/skills");
  const { folder, root } = skill;
  // Checks the parent and not the skill's folder: that may be a link to the outside, and then only
  // the link is removed. A parent that leads outside would make rm delete there.
  if (root.within) await resolveWithinRoot(root.within, dirname(folder));
  await rm(folder, { recursive: true, force: true });
  return done(`Removed skill ${name}`);
}
