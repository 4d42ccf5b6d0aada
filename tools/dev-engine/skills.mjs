// The second generation's skill catalog, read from the disk at each call.
import { basename, dirname, join, resolve } from "node:path";
import { readMarkdownFiles } from "./markdown.mjs";

const WORKSPACE_FOLDERS = [".opencode/skills", ".opencode/skill", ".claude/skills"];

/** Finds every `*.md` directly in one of the folders, and every `SKILL.md` at any depth. */
export function readSkills(directory, folders) {
  const roots = [...WORKSPACE_FOLDERS.map((folder) => join(directory, folder)), ...folders];
  const isSkill = (root, path) => basename(path) === "SKILL.md" || resolve(dirname(path)) === resolve(root);
  return roots
    .flatMap((root) => readMarkdownFiles(root).filter(({ path }) => isSkill(root, path)))
    .flatMap(toSkill);
}

/** Returns undefined for a file that is no valid skill. */
function toSkill({ path: location, matter, content }) {
  const id = basename(location) === "SKILL.md" ? basename(dirname(location)) : basename(location, ".md");
  const { name = id, description = "", slash } = matter;
  const isValid =
    typeof name === "string" &&
    typeof description === "string" &&
    ["boolean", "undefined"].includes(typeof slash);
  return isValid ? [{ id, name, description, slash, location, content }] : [];
}
