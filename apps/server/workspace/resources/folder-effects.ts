// What a folder would have the engine do as soon as it is opened: whoever made the folder has decided on that.
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { resolveGlobalOpencodeConfigPath, workspaceOpencodeConfigCandidates } from "@tidewell/paths";
import { readRawOpencodeConfig } from "../records/engine-config-file.ts";
import { readOpencodeConfig } from "../records/engine-config-view.ts";
import { settingsEffects } from "../records/settings-effects.ts";

const CODE_FOLDERS = ["plugin", "plugins", "tool", "tools"];
const AGENT_FOLDERS = ["agent", "agents"];
const INNER_FILES = [".opencode/opencode.jsonc", ".opencode/opencode.json"];
const PACKAGES = ".opencode/package.json";
const INSTALLED_PACKAGES = "node_modules";
/** Nobody reads more before deciding. */
const MAX_FILES = 200;

/** Of its engine files, each by itself: their settings would hold for all workspaces. What can't be read never does. */
export function engineFileEffects(root: string): Promise<string[][]> {
  return Promise.all(
    workspaceOpencodeConfigCandidates(root).map(async (path) => (await effectsOfFile(path)) ?? []),
  );
}

/** Of all else that the engine reads there; it acts in this folder alone. */
export async function innerEffects(root: string): Promise<string[]> {
  const [settings, code, agents] = await Promise.all([
    Promise.all(
      INNER_FILES.map(async (path) => (await effectsOfFile(join(root, path))) ?? [cannotExamine(path)]),
    ),
    listFiles(root, CODE_FOLDERS),
    listFiles(root, AGENT_FOLDERS),
  ]);
  return [
    ...settings.flat(),
    ...code.map((path) => `Loads the code of ${plainLine(path)}`),
    ...(code.length === MAX_FILES ? ["Loads the code of more files than can be listed"] : []),
    ...(await Promise.all(agents.map((path) => effectsOfAgent(root, path)))).flat(),
  ];
}

/** In a folder that it has worked in, the engine has written this list itself. */
export async function packageEffects(root: string): Promise<string[]> {
  return (await exists(join(root, PACKAGES))) ? [`Installs the packages of ${PACKAGES}`] : [];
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

async function effectsOfAgent(root: string, path: string): Promise<string[]> {
  try {
    const text = await readBoundedRegularTextFile(join(root, path), { maxBytes: MAX_CONFIG_BYTES });
    const { permission } = parseFrontmatter(text).data;
    if (permission === undefined) return [];
    return settingsEffects({ permission }).map((effect) => `${plainLine(path)}: ${effect}`);
  } catch {
    return [cannotExamine(path)];
  }
}

function cannotExamine(path: string): string {
  return `Sets what can't be examined: ${plainLine(path)}`;
}

/** Links as well: the engine follows them. */
async function listFiles(root: string, folders: readonly string[]): Promise<string[]> {
  const files: string[] = [];
  const waiting = folders.map((folder) => `.opencode/${folder}`);
  for (let folder = waiting.pop(); folder !== undefined && files.length < MAX_FILES; folder = waiting.pop()) {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch((): Dirent[] => []);
    for (const entry of entries) {
      const path = `${folder}/${entry.name}`;
      if (entry.name === INSTALLED_PACKAGES) continue;
      if (entry.isDirectory()) waiting.push(path);
      else files.push(path);
    }
  }
  return files.sort().slice(0, MAX_FILES);
}
