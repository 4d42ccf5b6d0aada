// Finds the reasons to ask the person before an engine first loads a folder. These are files for the engine in the
// folder or above it, by their mere presence, and programs that the person's own settings start in every folder. The
// content of the files is not judged.
import { lstat, readdir } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { canonicalPath, liesWithin, parentsOf } from "@tidewell/base/contain.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { openRegularFile, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { readOwnEngineSettings } from "../../engine/configuration/own-settings.ts";
import { assertSearchesEnd } from "./endless-searches.ts";
import { type EngineFile, type FindKind, isProgram } from "./engine-places.ts";
import { listEngineFiles, NeverToOpen, SilentLink } from "./engine-walk.ts";
import { assertInstallStays, namesOtherPackages } from "./installed-packages.ts";
import { assertRepositoryStays } from "./repository-reach.ts";

/**
 * A file for the engine that lies in a folder or above it, or a program of the person's own settings that starts there.
 */
export interface FolderFind {
  /** The kind. "started" stands for a program that the person's own settings start in every folder. */
  kind: FindKind | "repository" | "started";
  /** Whole path of the file, or the name of a started program. */
  name: string;
  /** The folder that contains the file. */
  folder: string;
  /** True if the find runs as soon as an engine loads the folder. */
  isProgram: boolean;
  /** True if the file belongs to another user of this computer. */
  isForeign: boolean;
}

export interface FolderContents {
  /** Why an engine must never load the folder, whatever anybody agrees to. */
  reason?: string;
  /** True if the reason goes away by itself, with the drive behind a link. */
  isPassing?: boolean;
  finds: FolderFind[];
}

/**
 * Matches a text that begins with "---js" or the like. The engine runs the lines behind this, so the text is a program
 * as well.
 */
const CODE_AT_THE_HEAD = /^\uFEFF*---[^\S\n]*[^\s-]/;
const HEAD_BYTES = 256;
const FILES_AT_A_TIME = 16;

export async function lookIntoFolder(path: string): Promise<FolderContents> {
  const root = await canonicalPath(path);
  const above = await withoutHome(parentsOf(root));
  try {
    await Promise.all([assertSearchesEnd(root), ...[root, ...above].map(assertInstallStays)]);
    const found = await Promise.all([root, ...above].map(findsIn));
    await assertRepositoryStays(root);
    // The folder is the person's own home, or lies around it, so its files are the person's.
    const isOwn = (await withoutHome([root])).length === 0;
    return { finds: isOwn ? [] : [...found.flat(), ...(await findsOfOwnSettings(root))] };
  } catch (error) {
    if (error instanceof NeverToOpen)
      return { reason: error.message, isPassing: error instanceof SilentLink, finds: [] };
    throw error;
  }
}

/** Searches a single folder, without those above. */
export async function findsIn(folder: string): Promise<FolderFind[]> {
  const files = await listEngineFiles(folder);
  const found = await mapWithConcurrency(files, FILES_AT_A_TIME, (file) => findOf(folder, file));
  // A bare repository has its HEAD in the folder itself.
  const marks = [".git", "HEAD"];
  const areThere = await Promise.all(marks.map((name) => exists(join(folder, name))));
  const mark = marks[areThere.indexOf(true)];
  if (mark) found.push([await asFind(folder, "repository", mark, false)]);
  return found.flat();
}

async function findOf(folder: string, { kind, path }: EngineFile): Promise<FolderFind[]> {
  const name = join(folder, path);
  if (kind === "packages" && !(await hasOtherPackages(name))) return [];
  const runs = isProgram(kind) || (await beginsWithCode(name));
  return [await asFind(folder, kind, path, runs)];
}

async function asFind(
  folder: string,
  kind: FolderFind["kind"],
  path: string,
  runs: boolean,
): Promise<FolderFind> {
  const name = join(folder, path);
  return { kind, name, folder, isProgram: runs, isForeign: await isForeign(name) };
}

async function hasOtherPackages(path: string): Promise<boolean> {
  const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_CONFIG_BYTES }).catch(() => "");
  return namesOtherPackages(text);
}

async function beginsWithCode(path: string): Promise<boolean> {
  if (!path.toLowerCase().endsWith(".md")) return false;
  const file = await openRegularFile(path).catch(() => undefined);
  try {
    const head = await file?.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
    return CODE_AT_THE_HEAD.test(head?.buffer.toString("utf8", 0, head.bytesRead) ?? "");
  } finally {
    await file?.close();
  }
}

/** Files of the administrator don't count as foreign: the administrator can change anything anyway. */
async function isForeign(path: string): Promise<boolean> {
  const { uid = 0 } = (await lstat(path).catch(() => undefined)) ?? {};
  return uid !== 0 && uid !== process.getuid?.();
}

/**
 * Removes the person's home and the folders around it. The engine reads there too, but those files are no stranger's.
 * Folders in which everybody may write stay: a throw-away home lies among the temporary files of all users. The home
 * itself is always the person's, as some drives show everything as writable.
 */
export async function withoutHome(folders: readonly string[]): Promise<string[]> {
  const home = await canonicalPath(homedir());
  const areStrange = await Promise.all(
    folders.map(async (folder) => !liesWithin(folder, home) || (folder !== home && (await isForAll(folder)))),
  );
  return folders.filter((_, index) => areStrange[index]);
}

async function isForAll(folder: string): Promise<boolean> {
  const { mode = 0 } = (await lstat(folder).catch(() => undefined)) ?? {};
  return (mode & 0o002) !== 0;
}

/**
 * Lists the programs that the person's own settings start in the folder. They load what they find there, so an empty
 * folder has none.
 */
async function findsOfOwnSettings(folder: string): Promise<FolderFind[]> {
  const own = readOwnEngineSettings();
  const settings: JsonRecord = Object.assign({}, ...own);
  const entries: JsonRecord = Object.assign({}, ...own.map(({ mcp }) => ensurePlainObject(mcp)));
  const servers = Object.entries(entries).filter(
    ([, entry]) => isRecord(entry) && entry.command !== undefined && entry.enabled !== false,
  );
  const helpers = ["formatter", "lsp"].filter((key) => isOn(settings[key]));
  const names = [...servers.map(([name]) => `the MCP server ${name}`), ...helpers];
  const hasFiles =
    names.length > 0 && (await readdir(folder).catch(() => [])).some((name) => name !== ".opencode");
  if (!hasFiles) return [];
  return names.map((name) => ({ kind: "started", name, folder, isProgram: false, isForeign: false }));
}

function isOn(helpers: unknown): boolean {
  if (!isRecord(helpers)) return Boolean(helpers);
  return Object.values(helpers).some((one) => ensurePlainObject(one).disabled !== true);
}
