// Finds the first generation's commands: its own, configured ones, those in files, and skills.
import { basename, join, relative } from "node:path";
import { readMarkdownFiles } from "./markdown.mjs";
import { asRecord } from "./records.mjs";

const BUILT_IN = [
  { name: "init", description: "guided AGENTS.md setup", template: "Create AGENTS.md. $ARGUMENTS" },
  { name: "review", description: "review changes", template: "Review the changes. $ARGUMENTS" },
];

/** Returns the commands. If two share a name, the later one counts. Any command replaces a skill. */
export function readCommands(config, directory, folders) {
  // All names of one folder come before the next folder: for A and B, A/skill, A/skills, B/skill,
  // B/skills. The last command of a name counts, so B beats A.
  const below = (...names) => folders.flatMap((folder) => names.map((name) => join(folder, name)));
  const skills = [join(directory, ".claude", "skills"), ...below("skill", "skills")]
    .flatMap(readMarkdownFiles)
    .filter(({ path, matter }) => basename(path) === "SKILL.md" && matter.name)
    .map(({ matter, content }) => ({ ...matter, source: "skill", template: content.trim() }));
  const configured = Object.entries(asRecord(config.command)).map(([name, entry]) => ({ name, ...entry }));
  // The path below the folder gives the name, so `git/push.md` becomes `git/push`, unless `matter`
  // has a `name` of its own, which is spread later and wins.
  const inFiles = below("command", "commands").flatMap((folder) =>
    readMarkdownFiles(folder).map(({ path, matter, content }) => ({
      name: relative(folder, path).replace(/\.md$/, ""),
      ...matter,
      template: content.trim(),
    })),
  );
  const all = [...skills, ...BUILT_IN, ...configured, ...inFiles].map(
    ({ name, description, source = "command", template }) => ({ name, description, source, template }),
  );
  // A Map keeps a repeated key at its first position but with its last value, so a configured
  // `review` takes the built-in one's place in the list.
  return [...new Map(all.map((command) => [command.name, command])).values()];
}

export function expand({ template }, given) {
  // The replacement is a function because `replaceAll` would interpret patterns such as `$&` in a
  // plain string. This way the given text goes in unchanged.
  if (template.includes("$ARGUMENTS")) return template.replaceAll("$ARGUMENTS", () => given).trim();
  return `${template}\n\n${given}`.trim();
}
