// Puts new skills into a project. An old skill of the same name stays until the new one is whole.
import { cp, lstat, realpath, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { liesWithin, realTarget, resolveWithinRoot } from "@tidewell/base/contain.ts";
import { shortId } from "@tidewell/base/digests.ts";
import { ensureDir, exists } from "@tidewell/base/own-files.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { projectLevels } from "@tidewell/base/repository.ts";
import type { ExecResult } from "@tidewell/types";
import { done, refused } from "../exec-result.ts";
import { isFolder, SKILL_FILE } from "./skill-roots.ts";
import { requireProject, validSkillName } from "./skill-text.ts";
import type { WithOwnWork } from "./with-own-work.ts";

/**
 * A bad name makes this throw, while a name already in use comes back as a refusal that the page
 * can show.
 */
export async function installSkillTemplate(
  projectDir: string,
  name: string,
  { content, overwrite }: { content: string; overwrite: boolean },
  withOwnWork: WithOwnWork,
): Promise<ExecResult> {
  // Checked before the root is made, so that a bad name leaves the project untouched.
  const folderName = validSkillName(name);
  const destination = join(await ensureProjectSkillRoot(projectDir), folderName);
  if (!overwrite && (await isTaken(destination))) return alreadyExists(destination);
  const fill = (folder: string) => writeFile(join(folder, SKILL_FILE), content);
  await withOwnWork(projectDir, destination, () => replaceFolder(destination, fill));
  return done(`Installed skill to ${destination}`);
}

export async function importSkill(
  projectDir: string,
  sourceDir: string,
  overwrite: boolean,
  withOwnWork: WithOwnWork,
): Promise<ExecResult> {
  if (!projectDir || !sourceDir) throw new Error("projectDir and sourceDir are required");
  const root = await ensureProjectSkillRoot(projectDir);
  // The skill takes its name from the source's last part: "/tmp/pdf-tools/" gives "pdf-tools",
  // while "/tmp/My Skill" throws.
  const destination = join(root, validSkillName(basename(sourceDir)));
  if (!overwrite && (await isTaken(destination))) return alreadyExists(destination);
  // Both paths are compared with their links resolved, since two different spellings may mean one
  // folder. The source must exist, but the destination may not yet.
  const [source, place] = await Promise.all([realpath(sourceDir), realTarget(destination)]);
  if (!(await isFolder(source))) throw new Error(`${sourceDir} is not a folder`);
  // If the destination held the source, replacing it would delete what was to be imported. If the
  // source held the destination, the copy would be made inside the folder being copied.
  if (liesWithin(source, place) || liesWithin(place, source)) {
    return refused(`${sourceDir} and ${destination} are one folder, or one lies in the other`);
  }
  // Links are copied as they are written, so a relative link within the skill points into the copy
  // and not back to the source.
  const fill = (folder: string) => cp(source, folder, { recursive: true, verbatimSymlinks: true });
  await withOwnWork(projectDir, destination, () => replaceFolder(destination, fill));
  return done(`Imported skill to ${destination}`);
}

/** Makes the project's folder of skills, and moves skills over from its older name. */
async function ensureProjectSkillRoot(projectDir: string): Promise<string> {
  requireProject(projectDir);
  const project = resolve(projectDir);
  await ensureDir(project);
  const root = join(project, ".opencode/skills");
  const { repository = project } = await projectLevels(project);
  // The result is dropped: the call stands here for its check, ahead of the rename and the making
  // of the root. Without a repository, the project itself is the limit.
  await resolveWithinRoot(repository, root);
  const older = join(project, ".opencode/skill");
  // Must come before the root is made, or the root would always exist and the older folder would
  // never move. If both exist, both stay as they are.
  if ((await isFolder(older)) && !(await exists(root))) await rename(older, root);
  await ensureDir(root);
  return root;
}

/**
 * Puts a new folder in the place of the old one. `fill` fills it outside the folder of skills, so that no listing sees
 * it half done.
 */
async function replaceFolder(destination: string, fill: (folder: string) => Promise<void>): Promise<void> {
  // For ".opencode/skills/pdf" this is a hidden folder directly in ".opencode". A rename can't
  // cross file systems, so the new folder is filled near its destination and not in a temporary
  // folder elsewhere.
  const fresh = join(dirname(dirname(destination)), `.skill-${shortId()}`);
  const old = `${fresh}-old`;
  try {
    await ensureDir(fresh);
    await fill(fresh);
    // True if an old folder was moved aside, and not true if there was none. Until here the old
    // skill is untouched, so a failing `fill` costs nothing.
    const hadOld = await rename(destination, old).then(() => true, ifMissing);
    // Puts the old skill back under its name, then passes the first error on.
    await rename(fresh, destination).catch(async (error) => {
      if (hadOld) await rename(old, destination);
      throw error;
    });
  } finally {
    // After a success nothing is left under this name, which `force` lets pass. After a failure
    // this clears the half-filled folder.
    await rm(fresh, { recursive: true, force: true });
  }
  // Kept out of `finally`: if the old skill couldn't be put back, this may be its last copy, and
  // the error skips this line.
  await rm(old, { recursive: true, force: true });
}

/**
 * Looks at the entry itself without following links, so a link that leads nowhere also counts as
 * taken.
 */
function isTaken(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  );
}

function alreadyExists(path: string): ExecResult {
  return refused(`Skill already exists at ${path}`);
}
