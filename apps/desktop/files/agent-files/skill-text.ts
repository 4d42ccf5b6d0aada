// Reads what a skill says of itself from a few lines. No YAML parser, which a single mistake in the text would stop.

const MAX_DESCRIPTION = 180;

/** Returns the first line of the body that is no heading. */
export function extractDescription(text: string): string | undefined {
  let isInFrontMatter = false;
  for (const raw of text.split(/\r?\n/)) {
    const line = raw.trim();
    if (line === "---") isInFrontMatter = !isInFrontMatter;
    if (!line || line === "---" || isInFrontMatter || line.startsWith("#")) continue;
    const plain = line.replaceAll("`", "");
    return plain.length > MAX_DESCRIPTION ? `${plain.slice(0, MAX_DESCRIPTION)}...` : plain || undefined;
  }
  return undefined;
}

/** Returns when to use the skill: the first "trigger" or "when" of the front matter. */
export function extractTrigger(text: string): string | undefined {
  const [, frontMatter = ""] = /^---\n([\s\S]*?)\n---/.exec(text) ?? [];
  for (const line of frontMatter.split(/\r?\n/)) {
    const colon = line.indexOf(":");
    if (!/^(trigger|when)$/i.test(line.slice(0, Math.max(colon, 0)).trim())) continue;
    const value = line
      .slice(colon + 1)
      .trim()
      .replace(/^["']/, "")
      .replace(/["']$/, "");
    if (value) return value;
  }
  return undefined;
}

export function validSkillName(name: string): string {
  if (/^[a-z0-9]+(-[a-z0-9]+)*$/.test(name)) return name;
  throw new Error("skill name must be kebab-case");
}

export function requireProject(projectDir: string): void {
  if (!projectDir) throw new Error("projectDir is required");
}
