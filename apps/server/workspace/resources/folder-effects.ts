// What a folder would have the engine do as soon as it is opened: whoever made the folder has decided on that. What
// isn't known to be harmless counts.
import { type Dirent, type Stats, statSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { devNull, homedir } from "node:os";
import { basename, dirname, join, relative, resolve } from "node:path";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { canonicalPath, liesWithin, parentsOf } from "@tidewell/base/contain.ts";
import { hashToken } from "@tidewell/base/digests.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { parseFrontmatter, withoutByteOrderMark, withoutFrontmatter } from "@tidewell/base/front-matter.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isRecord, type JsonRecord, textOrEmpty, textsIn } from "@tidewell/base/values.ts";
import {
  globalEngineConfigEnabled,
  resolveGlobalOpencodeConfigPath,
  workspaceOpencodeConfigCandidates,
} from "@tidewell/paths";
import { linkedPath } from "../../engine/calls/attached-files.ts";
import type { Effect, FolderFind } from "../../platform/model/types.ts";
import { agentEffects } from "../records/agent-tools.ts";
import { filesOfCommand, programsOfCommand } from "../records/command-programs.ts";
import { readRawOpencodeConfig } from "../records/engine-config-file.ts";
import { readOpencodeConfig } from "../records/engine-config-view.ts";
import { ENGINE_FILES, ROOT_TEXTS, SKILL_FOLDERS, useOf } from "../records/engine-places.ts";
import {
  cannotExamine,
  effectIn,
  loadsCode,
  placeholdersIn,
  settingsEffects,
  startsProgram,
} from "../records/settings-effects.ts";
import { settingsForAll } from "../records/settings-for-all.ts";
import { findOf, findsBehindCode, findsBehindPrograms, findsOfHelpers } from "./code-finds.ts";
import { holdsTooMuch, installLeadsOut, installsPackages, otherPackages } from "./installed-packages.ts";
import { readCode } from "./loaded-code.ts";
import { createModuleSearch } from "./module-places.ts";
import { commandLinesIn } from "./named-programs.ts";
import { findsOfRepositories } from "./repositories.ts";

/** A mark that opens no block for us may do so for the engine, which runs one that begins "---js". */
const OTHER_FRONTMATTER = /^\uFEFF*---(?!-|\r?\n---)/;
/** Far above any that a model could take in. */
const MAX_TEXT_BYTES = 10 * 1024 * 1024;
const MAX_FILES = 5000;
const MAX_FOLDERS = 10_000;
const FILES_AT_A_TIME = 8;
const MAX_LOOKS = 3;

/** What acts with something else that lies here, or that it names. */
interface Acting extends FolderFind {
  /** Files that the engine loads for it. */
  code?: string[];
  /** Command lines that it has started here. */
  lines?: string[];
  /** Files that it has the agent read, whoever asks it what. */
  texts?: string[];
}

export interface FolderContents {
  /** Why an engine must never load it, whatever anybody agrees to. */
  reason: string | undefined;
  /** All that acts there. */
  finds: FolderFind[];
}

/** Its message tells why. */
class NeverToOpen extends Error {}

/** Of its engine files, each by itself: their settings would hold for all workspaces. What can't be read never does. */
export function engineFileEffects(root: string): Promise<Effect[][]> {
  return Promise.all(
    workspaceOpencodeConfigCandidates(root).map(async (path) => (await examineSettings(path, root)).effects),
  );
}

/** What comes while it looks, as with a pull, is looked at as well. */
export async function lookIntoFolder(root: string): Promise<FolderContents> {
  for (let looks = 1; ; looks++) {
    const stamp = await stampOf(root);
    const contents = await lookOnce(root);
    if (looks === MAX_LOOKS || (await stampOf(root)) === stamp) return contents;
  }
}

/** Another one after each change. */
async function stampOf(root: string): Promise<string> {
  const { paths } = await listPlaces(root).catch(() => ({ paths: [] }));
  const states = paths.map(async (path) => [path, await stateOf(join(root, path))]);
  return JSON.stringify(await Promise.all(states));
}

async function lookOnce(root: string): Promise<FolderContents> {
  const reason = await whyNeverToOpen(root);
  if (reason !== undefined) return { reason, finds: [] };
  const own = resolve(root);
  const folders = await withoutHome([own, ...(await foldersAbove(root))]);
  const finds = folders.map(async (folder) =>
    folder === own ? findsIn(folder) : (await findsIn(folder, "")).map((find) => findAbove(folder, find)),
  );
  if (folders.includes(own)) finds.push(findsForAll(folders), programsOfRepositories(own));
  try {
    return { reason, finds: (await Promise.all(finds)).flat() };
  } catch (error) {
    return { reason: reasonOf(error), finds: [] };
  }
}

/** The engine has git start these with each message, also when they have come since it loaded the folder. */
export async function programsOfRepositories(root: string): Promise<FolderFind[]> {
  // The head of a repository can lie in the folder itself.
  const heads = [root, ...(await foldersAbove(root))].flatMap((folder) =>
    [".git", "HEAD"].map((name) => join(folder, name)),
  );
  if (!(await Promise.all(heads.map(exists))).includes(true)) return [];
  const isOwn = async (folder: string) => (await withoutHome([folder])).length === 0;
  if (await isOwn(root)) return [];
  const finds = await findsOfRepositories(root, isOwn);
  return finds.map(({ path, content, effect }) => findOf(path, content, [effectIn(plainLine(path), effect)]));
}

/** By itself this is the quicker look. */
export async function whyNeverToOpen(root: string): Promise<string | undefined> {
  const folders = [resolve(root), ...(await withoutHome(await foldersAbove(root)))];
  const reasons = folders.map(async (folder) => {
    const reason = await installLeadsOut(folder);
    return reason ?? (await assertReadable(folder).then(() => undefined, reasonOf));
  });
  return (await Promise.all(reasons)).find((reason) => reason !== undefined);
}

function reasonOf(error: unknown): string {
  if (error instanceof NeverToOpen) return error.message;
  throw error;
}

/** For what would hold up the engine, and with it all other workspaces, or fail all that it does here. */
async function assertReadable(root: string): Promise<void> {
  const check = async (path: string, isFine: (found: Stats) => boolean) => {
    const found = await stat(join(root, path)).catch(() => undefined);
    if (found && !isFine(found)) throw new NeverToOpen(cannotBeRead(join(root, path)));
  };
  await Promise.all([
    check(".opencode", (found) => found.isDirectory()),
    ...ENGINE_FILES.map((path) => check(path, (found) => found.isFile() && isShort(found))),
    ...ROOT_TEXTS.map((path) => check(path, (found) => isOrdinary(found) && isShort(found))),
    ...[".git", ".git/HEAD", ".git/config"].map((path) => check(path, isOrdinary)),
  ]);
  await listPlaces(root);
}

/** A pipe may never end, nor does many a device. With a link to the empty one people switch a file off. */
function isOrdinary(found: Stats): boolean {
  if (found.isCharacterDevice()) return found.rdev === statSync(devNull, { throwIfNoEntry: false })?.rdev;
  return !found.isFIFO() && !found.isBlockDevice();
}

function isShort({ size }: Stats): boolean {
  return size <= MAX_TEXT_BYTES;
}

function cannotBeRead(path: string): string {
  return `The agent's engine can't read ${plainLine(path)}: it is too large, or of another kind than belongs there. Remove it first.`;
}

function findAbove(folder: string, { print, effects }: FolderFind): FolderFind {
  const told = effects.map((effect) => effectIn(plainLine(folder), effect));
  return { print: hashToken(`${folder}\n${print}`), effects: told };
}

/**
 * The engine reads these as well, above a link and above where it leads. It stops only at a repository that git accepts
 * and whose settings name no other top, so none is trusted to stop it.
 */
export async function foldersAbove(root: string): Promise<string[]> {
  return [...new Set([resolve(root), await canonicalPath(root)].flatMap(parentsOf))];
}

/** What lies in the person's home itself, and around it, is no stranger's. */
async function withoutHome(folders: readonly string[]): Promise<string[]> {
  const homes = [homedir(), await canonicalPath(homedir())];
  return folders.filter((folder) => !homes.some((home) => liesWithin(folder, home)));
}

/** Of one folder alone. `workspace` is the one whose settings would hold everywhere. */
export async function findsIn(root: string, workspace = root): Promise<FolderFind[]> {
  const { paths, links } = await listPlaces(root);
  const found = await mapWithConcurrency(paths, FILES_AT_A_TIME, (path) =>
    findsOfFile(root, path, workspace),
  );
  const finds = found.flat();
  const texts = new Set(finds.flatMap((find) => find.texts ?? []));
  return [
    ...(await withAllBehind(finds, [root])),
    ...[...links, ...(await textsElsewhere([...texts], root))].map(({ path, place }) =>
      findOf(path, place, [readsElsewhere(path, place)]),
    ),
  ];
}

/** `folders` are that of the finds, and those above it that count. */
async function withAllBehind(finds: Acting[], folders: readonly string[]): Promise<FolderFind[]> {
  const behind = [
    ...(await findsBehindCode(
      finds.flatMap(({ code = [] }) => code),
      folders,
    )),
    ...(await findsBehindPrograms(
      finds.flatMap(({ lines = [] }) => lines),
      folders,
    )),
  ];
  const known = new Set(finds.map(({ print }) => print));
  const told = finds
    .map(({ print, effects }) => ({ print, effects }))
    .filter(({ effects }) => effects.length > 0);
  return [...told, ...behind.filter(({ print }) => !known.has(print))];
}

async function textsElsewhere(names: readonly string[], root: string): Promise<Places["links"]> {
  const home = await canonicalPath(root);
  const found = names.map(async (path) => {
    const place = await canonicalPath(resolve(root, path.replace(/^~(?=\/)/, homedir)));
    return liesWithin(home, place) || !(await exists(place)) ? [] : [{ path, place }];
  });
  return (await Promise.all(found)).flat();
}

function readsElsewhere(path: string, place: string): Effect {
  return { kind: "sends", text: `Has the agent read ${plainLine(place)}, to which ${plainLine(path)} leads` };
}

async function findsOfFile(root: string, path: string, workspace: string): Promise<Acting[]> {
  const use = useOf(path);
  if (use === "settings") return findsOfSettings(root, path, workspace);
  const text = await readBoundedRegularTextFile(join(root, path), { maxBytes: MAX_CONFIG_BYTES }).catch(
    (error) => (["ENOENT", "ENOTDIR"].includes(errorCode(error) ?? "") ? undefined : null),
  );
  if (text === undefined) return [];
  const code = use === "code" ? [join(root, path)] : [];
  if (text === null) return [{ ...findOf(path, await stateOf(join(root, path)), [unreadable(path)]), code }];
  if (use === "code") return [{ ...findOf(path, text, [loadsCode(path)]), code }];
  if (use === "packages") {
    const others = otherPackages(text);
    return others === undefined ? [] : [findOf(path, others, [installsPackages(path)])];
  }
  // One line for a folder of which nobody knows what it is for.
  if (use === undefined) return [findOf(path, text, [cannotExamine(topOf(path))])];
  const effects = effectsOfText(path, text);
  // The app mends the heads of commands, which act in no way.
  const told = use === "command" ? withoutFrontmatter(text) : text;
  const template = isCommand(path) ? withoutFrontmatter(text) : "";
  const behind = { lines: programsOfCommand(template), texts: filesOfCommand(template) };
  return [{ ...findOf(path, told, effects), ...behind }];
}

/** A skill can be called as one. */
function isCommand(path: string): boolean {
  return ["command", "skill"].includes(useOf(path) ?? "");
}

function unreadable(path: string): Effect {
  return useOf(path) === "code" ? loadsCode(path) : cannotExamine(path);
}

/** For what is too large to be read, or no file. */
async function stateOf(path: string): Promise<unknown> {
  const found = await stat(path).catch(() => undefined);
  return found && [found.size, found.mtimeMs, found.ino];
}

export function opensOtherFrontmatter(text: string): boolean {
  return withoutFrontmatter(text) === withoutByteOrderMark(text) && OTHER_FRONTMATTER.test(text);
}

function effectsOfText(path: string, text: string): Effect[] {
  if (opensOtherFrontmatter(text)) return [cannotExamine(path)];
  const use = useOf(path);
  if (use === "agent") {
    try {
      return agentEffects(parseFrontmatter(text).data).map((effect) => effectIn(plainLine(path), effect));
    } catch {
      return [cannotExamine(path)];
    }
  }
  // Nothing in the settings of a skill acts, and those of many a one are no valid YAML.
  if (!isCommand(path)) return [];
  const programs = programsOfCommand(withoutFrontmatter(text));
  return programs.map((line) => effectIn(plainLine(path), startsProgram(line)));
}

async function findsOfSettings(root: string, path: string, workspace: string): Promise<Acting[]> {
  const { effects, isClear, content } = await examineSettings(join(root, path), workspace);
  const all = isClear ? effects : [...effects, cannotExamine(path)];
  if (all.length === 0) return [];
  const isOwn = path === basename(path);
  const told = isOwn ? all : all.map((effect) => effectIn(plainLine(path), effect));
  const settings = ensurePlainObject(isClear ? content : parseJsonc(String(content)).value);
  const code = await findsOfCode(filesOfPlugins(settings, join(root, path)), root);
  const commands = Object.values(ensurePlainObject(settings.command)).map((command) =>
    textOrEmpty(ensurePlainObject(command).template),
  );
  // Of a pattern, the folder in which it begins.
  const instructions = textsIn(settings.instructions).map((name) => {
    const start = name.search(/[*?[{(]/);
    return start === -1 ? name : name.slice(0, name.lastIndexOf("/", start) + 1);
  });
  const texts = [...commands.flatMap(filesOfCommand), ...instructions];
  return [{ ...findOf(path, content, told), lines: commandLinesIn(settings), texts }, ...code];
}

/** Of settings that hold in all workspaces: their plugins, and programs that find here what they run. */
async function findsForAll(folders: readonly string[]): Promise<FolderFind[]> {
  const [root = ""] = folders;
  const path = resolveGlobalOpencodeConfigPath();
  const settings = await readOpencodeConfig(path);
  const plugins = filesOfPlugins(settings, path);
  const inFolder = plugins.filter((file) => liesWithin(root, file));
  const others = plugins.filter((file) => !inFolder.includes(file));
  const elsewhere = others.map(async (file) => {
    // Another workspace has brought it, which is one of these. Where none is, it is the person's own.
    const above = await withoutHome(parentsOf(file));
    const found = above.map(async (folder) => findsElsewhere(folder, await findsOfCode([file], folder)));
    return (await Promise.all(found)).flat();
  });
  return [
    ...(await withAllBehind(await findsOfCode(inFolder, root), folders)),
    ...(await findsOfStarted(settings, folders)),
    ...(await findsOfHelpers(settings, folders)),
    ...(await Promise.all(elsewhere)).flat(),
  ];
}

/** What lies in a folder and is run there by servers that the person has set up themselves. */
export async function findsOfServers(mcp: unknown, root: string): Promise<FolderFind[]> {
  const folders = await withoutHome([root, ...(await foldersAbove(root))]);
  return folders.includes(root) ? findsOfStarted({ mcp }, folders) : [];
}

async function findsOfStarted(settings: JsonRecord, folders: readonly string[]): Promise<FolderFind[]> {
  const [root = ""] = folders;
  const finds = [...linesByFolder(settings, root)].map(([folder, lines]) => {
    const programs = [{ print: "", effects: [], lines }];
    return folder === root ? withAllBehind(programs, folders) : findsElsewhere(folder, programs);
  });
  return (await Promise.all(finds)).flat();
}

/** What settings have started, by where. */
function linesByFolder({ mcp, ...others }: JsonRecord, root: string): Map<string, string[]> {
  const lines = new Map([[root, commandLinesIn(others)]]);
  for (const entry of Object.values(ensurePlainObject(mcp)).filter(isRecord)) {
    const folder = resolve(root, textOrEmpty(entry.cwd));
    lines.set(folder, [...(lines.get(folder) ?? []), ...commandLinesIn(entry)]);
  }
  return lines;
}

async function findsElsewhere(folder: string, finds: Acting[]): Promise<FolderFind[]> {
  return (await withAllBehind(finds, [folder])).map(({ print, effects }) => ({
    print,
    effects: effects.map((effect) => effectIn(plainLine(folder), effect)),
    folder,
  }));
}

/** A yes to their names is none to whatever they come to hold. */
function findsOfCode(files: readonly string[], root: string): Promise<Acting[]> {
  const { filesAt } = createModuleSearch();
  return mapWithConcurrency(files, FILES_AT_A_TIME, async (file) => {
    const path = relative(root, file);
    return { ...findOf(path, await readCode(file), [loadsCode(path)]), code: await filesAt(file) };
  });
}

/** Of the plugins that are files. */
function filesOfPlugins(settings: unknown, file: string): string[] {
  const names = textsIn([ensurePlainObject(settings).plugin].flat(2));
  return names
    .filter((name) => /^(?:\.|\/|file:)/.test(name))
    .map((name) => linkedPath({ type: "file", url: name }) ?? resolve(dirname(file), name));
}

/** It is not clear when the engine may make more of it than its effects tell: unreadable, or with a hidden placeholder. */
async function examineSettings(
  path: string,
  workspace: string,
): Promise<{ effects: Effect[]; isClear: boolean; content: unknown }> {
  const unreadable = { exists: true, content: null };
  const { exists: isThere, content } = await readRawOpencodeConfig(path).catch(() => unreadable);
  const text = content ?? "";
  const { value } = parseJsonc(text);
  if (value === undefined) return { effects: [], isClear: !isThere, content };
  const inForce = await readOpencodeConfig(resolveGlobalOpencodeConfigPath());
  const settings = ensurePlainObject(value);
  const told = placeholdersIn(JSON.stringify(settings));
  const isClear = placeholdersIn(text).every((placeholder) => told.includes(placeholder));
  // The engine adds the address of their schema.
  const { $schema: _schema, ...own } = settings;
  const isForAll = globalEngineConfigEnabled() && dirname(path) === workspace;
  const effects = isForAll
    ? settingsForAll(settings, workspace, inForce).effects
    : settingsEffects(settings, inForce);
  return { effects, isClear, content: isClear ? own : text };
}

interface Places {
  /** Files of which the engine makes something, or nobody knows what. */
  paths: string[];
  /** Those that lead out of the folder. */
  links: { path: string; place: string }[];
}

/** Links as well: the engine follows them. */
export async function listPlaces(root: string): Promise<Places> {
  const home = await canonicalPath(root);
  const found: Places = { paths: [...ENGINE_FILES], links: [] };
  const follow = async (path: string) => {
    const place = await canonicalPath(join(root, path));
    if (!liesWithin(home, place)) found.links.push({ path, place });
    return place;
  };
  await Promise.all(ROOT_TEXTS.map(follow));
  const folders = [".opencode", ...SKILL_FOLDERS];
  const waiting = await Promise.all(folders.map(async (path) => ({ path, place: await follow(path) })));
  /** By what the engine looks for there: links may lead in a circle. */
  const seen = new Set<string>();
  for (let folder = waiting.pop(); folder; folder = waiting.pop()) {
    if (seen.size === MAX_FOLDERS || found.paths.length > MAX_FILES)
      throw new NeverToOpen(holdsTooMuch(join(root, topOf(folder.path))));
    const known = `${topOf(folder.path)}\n${folder.place}`;
    if (seen.has(known)) continue;
    seen.add(known);
    const entries = await entriesOf(join(root, folder.path));
    // It stands for what is in it.
    if (!entries) found.paths.push(folder.path);
    for (const entry of entries?.sort((one, other) => (one.name < other.name ? -1 : 1)) ?? []) {
      const path = `${folder.path}/${entry.name}`;
      // Undefined for a link that leads nowhere.
      const target = await stat(join(root, path)).catch(() => undefined);
      const isFolder = target?.isDirectory() ?? false;
      const isFine = !target || (isOrdinary(target) && (isFolder || !isReadWhole(path) || isShort(target)));
      if (!isFine) throw new NeverToOpen(cannotBeRead(join(root, path)));
      if (isFolder ? !mayHoldPlaces(path) : useOf(path) === "none") continue;
      const place = entry.isSymbolicLink() ? await follow(path) : join(folder.place, entry.name);
      if (isFolder) waiting.push({ path, place });
      else found.paths.push(path);
    }
  }
  return found;
}

/** Undefined for a folder that nobody can look into. */
async function entriesOf(folder: string): Promise<Dirent[] | undefined> {
  return readdir(folder, { withFileTypes: true }).catch((error) =>
    ["ENOENT", "ENOTDIR", "ELOOP"].includes(errorCode(error) ?? "") ? [] : undefined,
  );
}

/** In ".opencode", what is named there decides what the engine takes it for. */
function topOf(path: string): string {
  return path.split("/", 2).join("/");
}

function mayHoldPlaces(folder: string): boolean {
  return ["SKILL.md", "other"].some((name) => useOf(`${folder}/${name}`) !== "none");
}

function isReadWhole(path: string): boolean {
  return ["settings", "agent", "command", "skill"].includes(useOf(path) ?? "");
}
