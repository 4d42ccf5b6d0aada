// Writes the organisation's skills to disk. Each appears in one step, as an engine that watches the folder must never
// see half of a skill.
import { randomBytes } from "node:crypto";
import { chmod, mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { hashToken } from "@tidewell/base/digests.ts";
import {
  CLOUD_NATIVE_SKILL_ID_PREFIX,
  type CloudNativeSkill,
  type CloudNativeSkillState,
} from "../../../engine/v2/cloud-skills.ts";
import type { CloudSkillBody } from "./skill-bodies.ts";

const STAGE_PREFIX = ".stage-";
const SKILL_FILE = "SKILL.md";

/** Returns the skill's id. It depends on the address only, so a changed text keeps it. */
export function cloudNativeSkillId(uri: string): string {
  return CLOUD_NATIVE_SKILL_ID_PREFIX + hashToken(uri).slice(0, 16);
}

/** Writes the skills into the folder of this scope. All other folders below `root` are removed. */
export async function materializeCloudNativeSkills(
  root: string,
  scopeKey: string,
  bodies: readonly CloudSkillBody[],
): Promise<CloudNativeSkillState> {
  const scope = join(root, scopeKey);
  const skills = bodies
    .map(({ uri, content }): CloudNativeSkill => {
      const id = cloudNativeSkillId(uri);
      return { id, uri, location: join(scope, id, SKILL_FILE), content };
    })
    .sort((a, b) => (a.id < b.id ? -1 : 1));
  await ensurePrivateFolder(root);
  const stage = join(root, STAGE_PREFIX + randomBytes(6).toString("hex"));
  try {
    await ensurePrivateFolder(stage);
    const changed: CloudNativeSkill[] = [];
    for (const skill of skills) {
      if ((await readSkill(skill)) !== skill.content) changed.push(skill);
    }
    for (const { id, content } of changed) {
      await ensurePrivateFolder(join(stage, id));
      await writeFile(join(stage, id, SKILL_FILE), content, { flag: "wx", mode: 0o600 });
    }

    await ensurePrivateFolder(scope);
    const ids = new Set(skills.map(({ id }) => id));
    await removeFolders(scope, (name) => !ids.has(name));
    for (const skill of changed) await publish(skill, join(scope, skill.id), join(stage, skill.id));
    await removeFolders(root, (name) => name !== scopeKey && !name.startsWith(STAGE_PREFIX));
  } finally {
    await rm(stage, { recursive: true, force: true });
  }
  return { root: scope, skills };
}

/** Publishes a skill in one step: a new one by moving its folder, a changed one by moving its file. */
async function publish(skill: CloudNativeSkill, folder: string, staged: string): Promise<void> {
  if ((await readSkill(skill)) !== undefined) return rename(join(staged, SKILL_FILE), skill.location);
  await rm(folder, { recursive: true, force: true });
  await rename(staged, folder);
}

function readSkill({ location }: CloudNativeSkill): Promise<string | undefined> {
  return readFile(location, "utf8").catch(() => undefined);
}

async function ensurePrivateFolder(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 });
  await chmod(path, 0o700);
}

async function removeFolders(parent: string, isObsolete: (name: string) => boolean): Promise<void> {
  for (const entry of await readdir(parent, { withFileTypes: true })) {
    if (entry.isDirectory() && isObsolete(entry.name)) {
      await rm(join(parent, entry.name), { recursive: true, force: true });
    }
  }
}
