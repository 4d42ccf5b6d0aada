// Reads skills and commands: Markdown files with front matter.
import { readdirSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { asRecord } from "./records.mjs";

const FRONT_MATTER = /^---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)?---[ \t]*(?:\r?\n|$)/;

/** Loaded with the first file, as most engines never read one. */
const parse = (text) => createRequire(import.meta.url)("yaml").parse(text);

/** Reads the files at any depth. Skips those whose front matter is no YAML, and doesn't follow links to folders. */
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
