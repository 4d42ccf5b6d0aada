// Skills and commands: Markdown files with front matter.
import { readdirSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { asRecord } from "./records.mjs";

const FRONT_MATTER = /^---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)?---[ \t]*(?:\r?\n|$)/;

/** Loaded with the first file: most engines never see one. */
const parse = (text) => createRequire(import.meta.url)("yaml").parse(text);

/** At any depth, without those whose front matter is no YAML. Links to folders are not followed. */
export function readMarkdownFiles(folder) {
  let entries;
  try {
    entries = readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
  return entries.flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return readMarkdownFiles(path);
    return entry.name.endsWith(".md") ? readMarkdown(path) : [];
  });
}

function readMarkdown(path) {
  try {
    const text = readFileSync(path, "utf8");
    const [block = "", yaml = ""] = FRONT_MATTER.exec(text) ?? [];
    return [{ path, matter: asRecord(parse(yaml)), content: text.slice(block.length) }];
  } catch {
    return [];
  }
}
