// What a folder would have the engine do as soon as it is opened: whoever made the folder has decided on that.
import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, posix, resolve } from "node:path";
import { canonicalPath, liesWithin } from "@tidewell/base/contain.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { parseFrontmatter, withoutByteOrderMark, withoutFrontmatter } from "@tidewell/base/front-matter.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { resolveGlobalOpencodeConfigPath, workspaceOpencodeConfigCandidates } from "@tidewell/paths";
import type { Effect } from "../../platform/model/types.ts";
import { toolsWithoutQuestion } from "../records/agent-tools.ts";
import { programsOfCommand } from "../records/command-programs.ts";
import { readRawOpencodeConfig } from "../records/engine-config-file.ts";
import { readOpencodeConfig } from "../records/engine-config-view.ts";
import {
  allowsUnasked,
  cannotExamine,
  effectIn,
  loadsCode,
  placeholdersIn,
  settingsEffects,
  startsProgram,
} from "../records/settings-effects.ts";
import { npmEffects } from "./npm-effects.ts";

const CODE_FOLDERS = ["plugin", "plugins", "tool", "tools"];
const AGENT_FOLDERS = ["agent", "agents", "mode", "modes"];
const COMMAND_FOLDERS = ["command", "commands"];
const SKILL_FOLDERS = ["skill", "skills", "../.claude/skills", "../.agents/skills"];
const [TEXT, SKILL] = [/\.md$/i, /^SKILL\.md$/i];
const INNER_FILES = [".opencode/opencode.jsonc", ".opencode/opencode.json"];
const PACKAGES = ".opencode/package.json";
/** The engine loads no code from there by itself, but reads the texts. */
const INSTALLED_PACKAGES = "node_modules";
/** A mark that opens no block for us may do so for the engine, which runs one that begins "---js". */
const OTHER_FRONTMATTER = /^\uFEFF*---(?!-|\r?\n---)/;
/** Nobody reads more before deciding. */
const MAX_FILES = 200;
const MAX_FOLDERS = 1000;

/** Of its engine files, each by itself: their settings would hold for all workspaces. What can't be read never does. */
export function engineFileEffects(root: string): Promise<Effect[][]> {
  return Promise.all(
    workspaceOpencodeConfigCandidates(root).map(async (path) => (await examineFile(path)).effects),
  );
}

/** Of all else that the engine reads for it; this acts in the folder alone. */
export async function innerEffects(root: string): Promise<Effect[]> {
  const effects = await Promise.all([
    // An engine file that can't be taken out of the folder is read as it stands.
    ...workspaceOpencodeConfigCandidates(root).map(async (path) =>
      (await examineFile(path)).isClear ? [] : [cannotExamine(basename(path))],
    ),
    effectsIn(root),
    ...(await foldersAbove(root)).map(effectsAbove),
  ]);
  return effects.flat();
}

/**
 * The engine reads these as well, above a link and above where it leads. It stops only at a repository that git accepts
 * and whose settings name no other top, so none is trusted to stop it. The person's home and what is around it is no
 * stranger's.
 */
async function foldersAbove(root: string): Promise<string[]> {
  const folders = new Set([resolve(root), await canonicalPath(root)].flatMap(parentsOf));
  const homes = [homedir(), await canonicalPath(homedir())];
  return [...folders].filter((folder) => !homes.some((home) => liesWithin(folder, home)));
}

function parentsOf(folder: string): string[] {
  const parent = dirname(folder);
  return parent === folder ? [] : [parent, ...parentsOf(parent)];
}

async function effectsAbove(folder: string): Promise<Effect[]> {
  const settings = await Promise.all(
    workspaceOpencodeConfigCandidates(folder).map((path) => effectsOfFile(path, basename(path))),
  );
  const effects = [...settings.flat(), ...(await effectsIn(folder))];
  return effects.map((effect) => effectIn(plainLine(folder), effect));
}

async function effectsIn(root: string): Promise<Effect[]> {
  const [settings, npm, code, agents, commands, skills] = await Promise.all([
    Promise.all(INNER_FILES.map((path) => effectsOfFile(join(root, path), path))),
    npmEffects(root),
    listFiles(root, CODE_FOLDERS, { skipped: INSTALLED_PACKAGES }),
    listFiles(root, AGENT_FOLDERS, { wanted: TEXT }),
    listFiles(root, COMMAND_FOLDERS, { wanted: TEXT }),
    listFiles(root, SKILL_FOLDERS, { wanted: SKILL }),
  ]);
  return [
    ...settings.flat(),
    ...npm,
    ...code.map(loadsCode),
    ...(code.length === MAX_FILES ? [loadsCode("more files than can be listed")] : []),
    ...(await effectsOfTexts(root, agents, allowancesOf)),
    ...(await effectsOfTexts(root, commands, programsOf)),
    // A skill can be called as a command.
    ...(await effectsOfTexts(root, skills, programsOf)),
  ];
}

function allowancesOf(agent: string): Effect[] {
  const { permission, tools } = parseFrontmatter(agent).data;
  return [
    ...(permission === undefined ? [] : settingsEffects({ permission })),
    ...toolsWithoutQuestion(tools).map((name) => allowsUnasked(plainLine(name))),
  ];
}

/** Nothing in its settings acts, and those of many a skill are no valid YAML. */
function programsOf(command: string): Effect[] {
  return programsOfCommand(withoutFrontmatter(command)).map(startsProgram);
}

/** In a folder that it has worked in, the engine has written this list itself. */
export async function packageEffects(root: string): Promise<Effect[]> {
  const paths = [PACKAGES, ...(await foldersAbove(root)).map((folder) => join(folder, PACKAGES))];
  const found = await Promise.all(paths.map((path) => exists(resolve(root, path))));
  return paths
    .filter((_, index) => found[index])
    .map((path) => ({ kind: "runs", text: `Installs the packages of ${plainLine(path)}` }));
}

async function effectsOfFile(path: string, name: string): Promise<Effect[]> {
  const { effects, isClear } = await examineFile(path);
  return isClear ? effects : [...effects, cannotExamine(name)];
}

/** It is not clear when the engine may make more of it than its effects tell: unreadable, or with a hidden placeholder. */
async function examineFile(path: string): Promise<{ effects: Effect[]; isClear: boolean }> {
  const { exists: isThere, content } = await readRawOpencodeConfig(path);
  const text = content ?? "";
  const { value } = parseJsonc(text);
  if (value === undefined) return { effects: [], isClear: !isThere };
  const inForce = await readOpencodeConfig(resolveGlobalOpencodeConfigPath());
  const settings = ensurePlainObject(value);
  const told = placeholdersIn(JSON.stringify(settings));
  const isClear = placeholdersIn(text).every((placeholder) => told.includes(placeholder));
  return { effects: settingsEffects(settings, inForce), isClear };
}

/** Of agents, commands or skills, each with its settings above the text. */
async function effectsOfTexts(
  root: string,
  paths: readonly string[],
  effectsOf: (text: string) => Effect[],
): Promise<Effect[]> {
  const effects = await Promise.all(
    paths.map(async (path) => {
      try {
        const text = await readBoundedRegularTextFile(join(root, path), { maxBytes: MAX_CONFIG_BYTES });
        const hasBlock = withoutFrontmatter(text) !== withoutByteOrderMark(text);
        if (!hasBlock && OTHER_FRONTMATTER.test(text)) return [cannotExamine(path)];
        return effectsOf(text).map((effect) => effectIn(plainLine(path), effect));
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

/** Links as well: the engine follows them. A folder that nobody has looked into stands for what is in it. */
async function listFiles(
  root: string,
  folders: readonly string[],
  { wanted = /./, skipped = "" },
): Promise<string[]> {
  const files: string[] = [];
  const waiting = folders.map((folder) => posix.join(".opencode", folder));
  for (let count = 0; count < MAX_FOLDERS && waiting.length > 0 && files.length < MAX_FILES; count++) {
    const folder = waiting.pop() ?? "";
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch((error): Dirent[] => {
      if (errorCode(error) !== "ENOENT" && errorCode(error) !== "ENOTDIR") files.push(folder);
      return [];
    });
    for (const entry of entries) {
      const path = `${folder}/${entry.name}`;
      if (entry.name === skipped) continue;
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
