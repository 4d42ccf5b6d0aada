// The second generation's skill catalog, read from disk at each call.
import { readdirSync, readFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { parse } from "yaml";
import { asRecord } from "./config.mjs";

const WORKSPACE_FOLDERS = [".opencode/skills", ".opencode/skill", ".claude/skills"];
const FRONT_MATTER = /^---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)?---[ \t]*(?:\r?\n|$)/;

export function readSkills(directory, folders) {
  const roots = [...WORKSPACE_FOLDERS.map((folder) => join(directory, folder)), ...folders];
  return roots
    .flatMap((root) => skillFiles(root))
    .map(readSkill)
    .filter(Boolean);
}

/** Every `*.md` directly in the root, and every `SKILL.md` at any depth; links to folders are not followed. */
function skillFiles(folder, isRoot = true) {
  let entries;
  try {
    entries = readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
  return entries.flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return skillFiles(path, false);
    return entry.name === "SKILL.md" || (isRoot && entry.name.endsWith(".md")) ? [path] : [];
  });
}

/** Undefined for a file that is no valid skill. */
function readSkill(location) {
  try {
    const text = readFileSync(location, "utf8");
    const [block = "", yaml = ""] = FRONT_MATTER.exec(text) ?? [];
    const matter = asRecord(parse(yaml));
    const id = basename(location) === "SKILL.md" ? basename(dirname(location)) : basename(location, ".md");
    const { name = id, description = "", slash } = matter;
    const isValid =
      typeof name === "string" &&
      typeof description === "string" &&
      ["boolean", "undefined"].includes(typeof slash);
    return isValid
      ? { id, name, description, slash, location, content: text.slice(block.length) }
      : undefined;
  } catch {
    return undefined;
  }
}
