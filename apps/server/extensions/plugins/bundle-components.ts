// Finds a plugin's skills, commands and agents among the files of a repository.
import { nonBlank, withoutTrailingSlashes } from "@tidewell/base/values.ts";

export interface ComponentPath {
  objectType: "skill" | "command" | "agent";
  path: string;
}

const SKILL_ENDING = "/SKILL.md";

/** Returns a declared path from the repository's root, or undefined if it leads out of the plugin's folder. */
export function pathInPlugin(root: string, declared: string): string | undefined {
  if (declared.split("/").includes("..")) return undefined;
  return root + declared.replace(/^\.\//, "").replace(/^\/+/, "");
}

/** Returns the Markdown files in the declared places, or else in the usual folder. */
export function collectMarkdown(
  objectType: "command" | "agent",
  paths: readonly string[],
  { root, declared }: { root: string; declared: unknown },
): ComponentPath[] {
  const given = textsOf(declared);
  const places = given.length > 0 ? allowed(root, given) : [`${root}${objectType}s`];
  const files = new Set(paths);
  const isSingleFile = (place: string) => place.endsWith(".md") && files.has(place);
  const single = new Set(places.filter(isSingleFile));
  const folders = places.filter((place) => !isSingleFile(place)).map(folderPrefix);
  return paths
    .filter((path) => path.endsWith(".md"))
    .filter((path) => single.has(path) || folders.some((folder) => path.startsWith(folder)))
    .sort()
    .map((path) => ({ objectType, path }));
}

/** Finds the skills. `withExtraFiles` names the folders with more files than the skill's own. */
export function collectSkills(
  paths: readonly string[],
  { root, declared }: { root: string; declared: unknown },
): { skills: ComponentPath[]; withExtraFiles: string[] } {
  const given = allowed(root, textsOf(declared));
  const folders = (given.length > 0 ? given : [`${root}skills`]).map(folderPrefix);
  const sorted = [...paths].sort();
  const skills: ComponentPath[] = [];
  const withExtraFiles: string[] = [];
  sorted.forEach((path, index) => {
    if (!path.endsWith(SKILL_ENDING) || !folders.some((folder) => path.startsWith(folder))) return;
    skills.push({ objectType: "skill", path });
    // Compare the neighbours: in sorted order, the files of one folder stand side by side.
    const folder = path.slice(0, 1 - SKILL_ENDING.length);
    const neighbours = [sorted[index - 1], sorted[index + 1]];
    if (neighbours.some((other) => other?.startsWith(folder))) withExtraFiles.push(skillFolderName(path));
  });
  return { skills, withExtraFiles };
}

export function skillFolderName(path: string): string {
  return path.split("/").at(-2) ?? "";
}

function textsOf(declared: unknown): string[] {
  const list: unknown[] = Array.isArray(declared) ? declared : [declared];
  return list.map(nonBlank).filter((text) => text !== undefined);
}

function allowed(root: string, declared: readonly string[]): string[] {
  return declared.map((path) => pathInPlugin(root, path)).filter((path) => path !== undefined);
}

/** Returns the text with which the paths of all files in the folder begin. */
function folderPrefix(folder: string): string {
  const name = withoutTrailingSlashes(folder);
  return name && `${name}/`;
}
