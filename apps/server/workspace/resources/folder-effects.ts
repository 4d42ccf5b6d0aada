// What a folder would have the engine do as soon as it is opened: whoever made the folder has decided on that.
import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join, posix, resolve } from "node:path";
import { liesWithin } from "@tidewell/base/contain.ts";
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { resolveGlobalOpencodeConfigPath, workspaceOpencodeConfigCandidates } from "@tidewell/paths";
import { toolsWithoutQuestion } from "../records/agent-tools.ts";
import { programsOfCommand } from "../records/command-programs.ts";
import { readRawOpencodeConfig } from "../records/engine-config-file.ts";
import { readOpencodeConfig } from "../records/engine-config-view.ts";
import { settingsEffects } from "../records/settings-effects.ts";
import { projectLevels } from "./skills.ts";

const CODE_FOLDERS = ["plugin", "plugins", "tool", "tools"];
const AGENT_FOLDERS = ["agent", "agents", "mode", "modes"];
const COMMAND_FOLDERS = ["command", "commands"];
const SKILL_FOLDERS = ["skill", "skills", "../.claude/skills"];
const [TEXT, SKILL] = [/\.md$/i, /^SKILL\.md$/i];
const INNER_FILES = [".opencode/opencode.jsonc", ".opencode/opencode.json"];
const PACKAGES = ".opencode/package.json";
const INSTALLED_PACKAGES = "node_modules";
/** A mark with more on its line is none to us, but may be one to the engine, and name another language than YAML. */
const OTHER_FRONTMATTER = /^\uFEFF?---[^-\r\n]/;
/** Nobody reads more before deciding. */
const MAX_FILES = 200;
const MAX_FOLDERS = 1000;

/** Of its engine files, each by itself: their settings would hold for all workspaces. What can't be read never does. */
export function engineFileEffects(root: string): Promise<string[][]> {
  return Promise.all(
    workspaceOpencodeConfigCandidates(root).map(async (path) => (await effectsOfFile(path)) ?? []),
  );
}

/** Of all else that the engine reads for it; this acts in the folder alone. */
export async function innerEffects(root: string): Promise<string[]> {
  const effects = await Promise.all([effectsIn(root), ...(await foldersAbove(root)).map(effectsAbove)]);
  return effects.flat();
}

/** Up to the top of a repository the engine reads these as well. The person's home and what is around it is no stranger's. */
async function foldersAbove(root: string): Promise<string[]> {
  const { levels } = await projectLevels(root);
  return levels.slice(1).filter((level) => !liesWithin(level, homedir()));
}

async function effectsAbove(folder: string): Promise<string[]> {
  const settings = await Promise.all(
    workspaceOpencodeConfigCandidates(folder).map(
      async (path) => (await effectsOfFile(path)) ?? [cannotExamine(basename(path))],
    ),
  );
  const effects = [...settings.flat(), ...(await effectsIn(folder))];
  return effects.map((effect) => `${plainLine(folder)}: ${effect}`);
}

async function effectsIn(root: string): Promise<string[]> {
  const [settings, code, agents, commands, skills] = await Promise.all([
    Promise.all(
      INNER_FILES.map(async (path) => (await effectsOfFile(join(root, path))) ?? [cannotExamine(path)]),
    ),
    listFiles(root, CODE_FOLDERS),
    listFiles(root, AGENT_FOLDERS, TEXT),
    listFiles(root, COMMAND_FOLDERS, TEXT),
    listFiles(root, SKILL_FOLDERS, SKILL),
  ]);
  return [
    ...settings.flat(),
    ...code.map((path) => `Loads the code of ${plainLine(path)}`),
    ...(code.length === MAX_FILES ? ["Loads the code of more files than can be listed"] : []),
    ...(await effectsOfTexts(root, agents, ({ permission, tools }) => [
      ...(permission === undefined ? [] : settingsEffects({ permission })),
      ...toolsWithoutQuestion(tools).map((name) => `Allows without asking: ${plainLine(name)}`),
    ])),
    ...(await effectsOfTexts(root, commands, (_settings, body) =>
      programsOfCommand(body).map((line) => `Starts ${line}`),
    )),
    ...(await effectsOfTexts(root, skills, () => [])),
  ];
}

/** In a folder that it has worked in, the engine has written this list itself. */
export async function packageEffects(root: string): Promise<string[]> {
  const paths = [PACKAGES, ...(await foldersAbove(root)).map((folder) => join(folder, PACKAGES))];
  const found = await Promise.all(paths.map((path) => exists(resolve(root, path))));
  return paths
    .filter((_, index) => found[index])
    .map((path) => `Installs the packages of ${plainLine(path)}`);
}

/** Nothing for a file that can't be read or doesn't parse: the engine may make more of it than we do. */
async function effectsOfFile(path: string): Promise<string[] | undefined> {
  const { exists: isThere, content } = await readRawOpencodeConfig(path);
  if (!isThere) return [];
  const { value } = parseJsonc(content ?? "");
  if (value === undefined) return undefined;
  return settingsEffects(
    ensurePlainObject(value),
    await readOpencodeConfig(resolveGlobalOpencodeConfigPath()),
  );
}

/** Of agents, commands or skills, each with its settings above the text. */
async function effectsOfTexts(
  root: string,
  paths: readonly string[],
  effectsOf: (settings: JsonRecord, body: string) => string[],
): Promise<string[]> {
  const effects = await Promise.all(
    paths.map(async (path) => {
      try {
        const text = await readBoundedRegularTextFile(join(root, path), { maxBytes: MAX_CONFIG_BYTES });
        if (OTHER_FRONTMATTER.test(text)) return [cannotExamine(path)];
        const { data, body } = parseFrontmatter(text);
        return effectsOf(data, body).map((effect) => `${plainLine(path)}: ${effect}`);
      } catch {
        return [cannotExamine(path)];
      }
    }),
  );
  return [
    ...effects.flat(),
    ...(paths.length === MAX_FILES ? [cannotExamine("more than can be listed")] : []),
  ];
}

function cannotExamine(path: string): string {
  return `Sets what can't be examined: ${plainLine(path)}`;
}

/** Links as well: the engine follows them. A folder that nobody has looked into stands for what is in it. */
async function listFiles(root: string, folders: readonly string[], wanted = /./): Promise<string[]> {
  const files: string[] = [];
  const waiting = folders.map((folder) => posix.join(".opencode", folder));
  for (let count = 0; count < MAX_FOLDERS && waiting.length > 0 && files.length < MAX_FILES; count++) {
    const folder = waiting.pop() ?? "";
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch((): Dirent[] => []);
    for (const entry of entries) {
      const path = `${folder}/${entry.name}`;
      if (entry.name === INSTALLED_PACKAGES) continue;
      if (await isFolder(join(root, path), entry)) waiting.push(path);
      else if (wanted.test(entry.name)) files.push(path);
    }
  }
  return [...files.sort(), ...waiting].slice(0, MAX_FILES);
}

async function isFolder(path: string, entry: Dirent): Promise<boolean> {
  if (!entry.isSymbolicLink()) return entry.isDirectory();
  const target = await stat(path).catch(() => undefined);
  return target?.isDirectory() ?? false;
}
