// Skills: folders with a file SKILL.md. It has a name, a description, and instructions that the agent loads on demand.
import type { Dirent } from "node:fs";
import { readdir, realpath, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, resolve, sep } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { canonicalPath, liesWithin, resolveWithinRoot, writtenPath } from "@tidewell/base/contain.ts";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import {
  buildFrontmatter,
  changeFrontmatter,
  parseFrontmatter,
  withoutByteOrderMark,
} from "@tidewell/base/front-matter.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { fileTooLarge, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { projectLevels } from "@tidewell/base/repository.ts";
import { projectSkillsDir } from "../records/files.ts";
import { fileInTheWay, validateDescription, validateSkillName } from "./validators.ts";

export type SkillScope = "project" | "global";

export interface SkillItem {
  name: string;
  description: string;
  /** The `SKILL.md` file. */
  path: string;
  scope: SkillScope;
  /** Tells the agent when to use the skill. */
  trigger?: string;
  /** Why the front matter can't be parsed. */
  error?: string;
}

export interface SkillPayload {
  name: string;
  content: string;
  description?: string;
}

const SKILL_FILE = "SKILL.md";
const MAX_SKILL_BYTES = 1024 * 1024;
/** Limited, as a folder may hold more skills than a process may have files open. */
const SKILLS_AT_A_TIME = 16;
const PROJECT_DIRS = [".opencode/skills", ".opencode/skill", ".claude/skills", ".agents/skills"];
const GLOBAL_DIRS = [".config/opencode/skills", ".claude/skills", ".agents/skills", ".agent/skills"];

/**
 * Lists the skills. If several share a name, only the nearest is listed: inner folders come first, the user's own last.
 */
export async function listSkills(workspaceRoot: string, includeGlobal: boolean): Promise<SkillItem[]> {
  const { levels, repository } = await projectLevels(workspaceRoot);
  const places: SkillPlace[] = levels.flatMap((level) =>
    PROJECT_DIRS.map((dir) => ({
      directory: join(level, dir),
      scope: "project",
      within: repository ?? level,
    })),
  );
  if (includeGlobal) {
    places.push(...GLOBAL_DIRS.map((dir) => ({ directory: join(homedir(), dir), scope: "global" as const })));
  }
  const found = await Promise.all(places.map(listDirectory));
  const byName = new Map<string, SkillItem>();
  for (const item of found.flat()) if (!byName.has(item.name)) byName.set(item.name, item);
  return [...byName.values()];
}

export async function readSkillText(workspaceRoot: string, { path, scope }: SkillItem): Promise<string> {
  const { levels, repository } = await projectLevels(workspaceRoot);
  const level = levels.find((folder) => PROJECT_DIRS.some((dir) => liesWithin(join(folder, dir), path)));
  return readSkillFile(path, scope === "global" ? undefined : (repository ?? level));
}

interface SkillPlace {
  directory: string;
  scope: SkillScope;
  /** Folder that must contain linked files. Absent for the user's own skills, which may lie anywhere. */
  within?: string;
}

/** Reads a skill. A link may lead to any folder with a skill, but not to any file: that could be a key. */
async function readSkillFile(path: string, within: string | undefined): Promise<string> {
  const folder = await canonicalPath(dirname(path));
  const isFileItself = (await canonicalPath(path)) === join(folder, SKILL_FILE);
  const options = { maxBytes: MAX_SKILL_BYTES, within: isFileItself ? folder : within };
  return readBoundedRegularTextFile(path, options);
}

async function listDirectory(place: SkillPlace): Promise<SkillItem[]> {
  const names = await subfolders(place.directory);
  const items = await mapWithConcurrency(names, SKILLS_AT_A_TIME, async (name) => {
    const folder = join(place.directory, name);
    const path = join(folder, SKILL_FILE);
    return (await exists(path)) ? parseSkillEntry(path, name, place) : listDomain(folder, place);
  });
  return items.flat();
}

/** Lists skills one level deeper, where bundles install theirs. */
async function listDomain(folder: string, place: SkillPlace): Promise<SkillItem[]> {
  const items = await mapWithConcurrency(await subfolders(folder), SKILLS_AT_A_TIME, async (name) => {
    const path = join(folder, name, SKILL_FILE);
    return (await exists(path)) ? parseSkillEntry(path, name, place) : [];
  });
  return items.flat();
}

/**
 * Returns the folders inside. An unreadable folder counts as empty: folders above the workspace may belong to others.
 */
async function subfolders(directory: string): Promise<string[]> {
  const entries = await readdir(directory, { withFileTypes: true }).catch((): Dirent[] => []);
  const areFolders = await mapWithConcurrency(entries, SKILLS_AT_A_TIME, async (entry) => {
    const path = join(directory, entry.name);
    if (!entry.isSymbolicLink()) return entry.isDirectory();
    return !(await askFolder(path)).isSilent && exists(join(path, sep));
  });
  return entries.filter((_, index) => areFolders[index]).map((entry) => entry.name);
}

/** Returns one item, or none if the engine would not load the file as a skill. */
async function parseSkillEntry(
  path: string,
  entryName: string,
  { scope, within }: SkillPlace,
): Promise<SkillItem[]> {
  let text: string;
  try {
    text = await readSkillFile(path, within);
  } catch (error) {
    const facts = { path, entryName, scope, error: errorMessage(error) };
    console.warn("[tidewell:skills] Skipping unreadable skill file", facts);
    return [];
  }
  let parsed: ReturnType<typeof parseFrontmatter>;
  try {
    parsed = parseFrontmatter(text);
  } catch (failure) {
    if (!passes(validateSkillName, entryName)) return [];
    const error = errorMessage(failure) || "Unknown error";
    console.warn("[tidewell:skills] Found invalid skill frontmatter", { path, entryName, scope, error });
    const description = `ERROR: Invalid skill frontmatter: ${error.split("\n")[0]}`;
    return [{ name: entryName, description, path, scope, error }];
  }

  const { data, body } = parsed;
  const name = textOf(data.name) ?? entryName;
  const description = textOf(data.description) ?? "";
  if (name !== entryName || !passes(validateSkillName, name) || !passes(validateDescription, description)) {
    return [];
  }
  const trigger = (textOf(data.trigger) ?? textOf(data.when) ?? triggerFromBody(body)).trim();
  return [{ name, description, path, scope, ...(trigger && { trigger }) }];
}

function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

function passes(validate: (text: string) => void, text: string): boolean {
  try {
    validate(text);
    return true;
  } catch {
    return false;
  }
}

/** Returns the first line under a heading "When to use", without its list marker. */
function triggerFromBody(body: string): string {
  let inSection = false;
  for (const line of body.split("\n").map((raw) => raw.trim())) {
    const heading = /^#{1,6}\s+(.*)$/.exec(line);
    if (heading) inSection = heading[1]?.toLowerCase() === "when to use";
    else if (inSection && line) return line.replace(/^(?:[-*+]|\d+[.)])(?:\s+|$)/, "");
  }
  return "";
}

/** Returns the text for clients. If a skill can't be parsed, its error comes first. */
export function renderSkillContentForResponse(item: SkillItem, content: string): string {
  if (!item.error) return content;
  return [
    "ERROR: This skill has invalid YAML frontmatter and may not load correctly.",
    "",
    item.error,
    "",
    "Original SKILL.md:",
    "",
    content,
  ].join("\n");
}

export function buildSkillContent(payload: SkillPayload): { name: string; content: string } {
  const name = payload.name.trim();
  validateSkillName(name);
  if (!payload.content) throw new ApiError(400, "invalid_skill_content", "Skill content is required");

  const { data, body } = parseFrontmatter(payload.content);
  const hasKeys = Object.keys(data).length > 0;
  if (typeof data.name === "string" && data.name !== name) {
    throw new ApiError(400, "invalid_skill_name", "Skill frontmatter name must match payload name");
  }
  const description = textOf(data.description) || payload.description;
  validateDescription(description);
  const text = (hasKeys ? body : withoutByteOrderMark(payload.content)).replace(/^\r?\n/, "");
  const head = hasKeys
    ? changeFrontmatter(payload.content, { name, description })
    : buildFrontmatter({ name, description });
  const content = head + text;
  return { name, content: content.endsWith("\n") ? content : `${content}\n` };
}

/**
 * Returns the path to which `upsertSkill` writes. Throws for a name that leads elsewhere. A plugin's skill is changed
 * in its place, as a second skill of the same name would outlive it.
 */
export async function skillFilePath(workspaceRoot: string, name: string): Promise<string> {
  const own = join(projectSkillsDir(workspaceRoot), name.trim(), SKILL_FILE);
  const item = (await listSkills(workspaceRoot, false)).find((candidate) => candidate.name === name.trim());
  if (item && liesWithin(resolve(workspaceRoot), item.path)) return item.path;
  // No list shows this file, so nobody has agreed to lose it.
  if (await exists(own)) throw fileInTheWay(workspaceRoot, own);
  return own;
}

export async function upsertSkill(
  workspaceRoot: string,
  payload: SkillPayload,
  agreedPath?: string,
): Promise<{ path: string; action: "added" | "updated" }> {
  const { name, content } = buildSkillContent(payload);
  const path = agreedPath ?? (await skillFilePath(workspaceRoot, name));
  if (Buffer.byteLength(content) > MAX_SKILL_BYTES) throw fileTooLarge(path, MAX_SKILL_BYTES);
  const { repository = workspaceRoot } = await projectLevels(workspaceRoot);
  await resolveWithinRoot(repository, path);
  const action = (await exists(path)) ? "updated" : "added";
  await writeFileAtomic(path, content);
  return { path, action };
}

export interface DeleteSkillOptions {
  /** Further folders, besides the repository, in which skills may be deleted. */
  authorizedRoots?: readonly string[];
  /** Asks for consent with the real place of the folder. If this throws, nothing is deleted. */
  confirm?: (path: string) => Promise<void>;
}

/** Removes a skill's folder with everything in it. */
export async function deleteSkill(
  workspaceRoot: string,
  skillName: string,
  { authorizedRoots = [], confirm }: DeleteSkillOptions = {},
): Promise<{ path: string }> {
  const name = skillName.trim();
  validateSkillName(name);
  const path = await findDeletableFolder(workspaceRoot, name, authorizedRoots);
  if (confirm) {
    const place = await placeOf(workspaceRoot, path);
    await confirm(place);
    // By now another folder may have the name. Nobody has agreed to delete that one.
    const found = await findDeletableFolder(workspaceRoot, name, authorizedRoots);
    if ((await placeOf(workspaceRoot, found)) !== place) throw skillNotFound(name);
  }
  await rm(path, { recursive: true, force: true });
  return { path };
}

/** Returns the folder's own place. If it is a link, only the link is deleted, so its target doesn't matter. */
async function placeOf(workspaceRoot: string, folder: string): Promise<string> {
  return join(await writtenPath(workspaceRoot, dirname(folder)), basename(folder));
}

async function findDeletableFolder(
  workspaceRoot: string,
  name: string,
  authorizedRoots: readonly string[],
): Promise<string> {
  const folder = await findSkillFolder(workspaceRoot, name);
  const { repository = workspaceRoot } = await projectLevels(workspaceRoot);
  const place = join(await realpath(dirname(folder)), basename(folder));
  for (const root of [repository, ...authorizedRoots.filter((candidate) => candidate.trim())]) {
    if (liesWithin(await canonicalPath(root), place)) return folder;
  }
  const message = `Skill ${name} lies outside the repository and the authorized folders`;
  throw new ApiError(403, "skill_unauthorized", message, { path: folder });
}

async function findSkillFolder(workspaceRoot: string, name: string): Promise<string> {
  const own = join(projectSkillsDir(workspaceRoot), name);
  if (await exists(join(own, SKILL_FILE))) return own;
  const item = (await listSkills(workspaceRoot, false)).find((candidate) => candidate.name === name);
  if (!item) throw skillNotFound(name);
  return dirname(item.path);
}

export function skillNotFound(name: string): ApiError {
  return new ApiError(404, "skill_not_found", `Skill not found: ${name}`);
}
