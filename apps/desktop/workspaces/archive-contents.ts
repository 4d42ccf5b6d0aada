// Chooses the files of a workspace for its archive, and lists those left out, so that nobody shares an archive in the
// belief that it is complete.
import { readdir, realpath, stat } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { setImmediate as otherWork } from "node:timers/promises";
import { liesWithin } from "@tidewell/base/contain.ts";
import { ifMissing, readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import {
  holdsKey,
  stripSensitiveWorkspaceExportData,
} from "@tidewell/server/workspace/resources/export-safety.ts";
import { listSkills } from "@tidewell/server/workspace/resources/skills.ts";
import { namesOtherPackages } from "@tidewell/server/workspace/trust/installed-packages.ts";

export interface PackedFile {
  /** Path in the archive, and in the workspace that takes the file. */
  path: string;
  content: Buffer;
  isProgram: boolean;
}

export interface ArchiveContents {
  files: PackedFile[];
  /** Files left out because they hold something like a credential. */
  excluded: string[];
  /** Links, unreadable files, and files for which there is no room. */
  unpacked: string[];
}

/** Folders to pack. The engine accepts each name in the singular as well, and a mode is an agent. */
const FOLDERS = ["agent", "command", "mode", "plugin", "tool", "skill"].flatMap((name) => [
  `.opencode/${name}s`,
  `.opencode/${name}`,
]);
/** File that names the packages of plugins and tools. */
const PACKAGE_LIST = ".opencode/package.json";
/**
 * Tells whether an archive may bring this file. Nothing may come that acts outside the agent, and no configuration of
 * the engine. A `.git` folder, for instance, can start programs as soon as somebody looks at what has changed.
 */
export const isWelcome = (path: string): boolean =>
  path === PACKAGE_LIST ||
  (FOLDERS.some((folder) => path.startsWith(`${folder}/`)) && !/\\|\/\.git(?:\/|$)/i.test(path));
/** Tells whether the list names only the engine's own package. The engine makes such a list in every folder. */
export const isEmptyPackageList = (path: string, content: Buffer): boolean =>
  path === PACKAGE_LIST && !namesOtherPackages(content.toString("utf8"));
export const MAX_CONTENT_BYTES = 64 * 1024 * 1024;
export const MAX_ENTRIES = 5000;

/**
 * Folders to skip. Packages are installed anew where they are needed, and of a repository only the files are of use.
 */
const PASSED_OVER = new Set(["node_modules", ".git"]);
/**
 * Large files are searched in pieces, so that the app goes on meanwhile. The pieces overlap by more than the length of
 * any key.
 */
const [PIECE_BYTES, OVERLAP_BYTES] = [1024 * 1024, 8 * 1024];

export async function readContents(root: string): Promise<ArchiveContents> {
  const contents: ArchiveContents = { files: [], excluded: [], unpacked: [] };
  const packed = FOLDERS.map((path) => ({ folder: join(root, path), path }));
  const skills = (await listSkills(root, false)).filter(
    ({ path }) => !packed.some(({ folder }) => liesWithin(folder, path)),
  );
  const places = [
    ...packed,
    ...skills.map(({ name, path }) => ({ folder: dirname(path), path: `.opencode/skills/${name}` })),
    { folder: join(root, PACKAGE_LIST), path: PACKAGE_LIST },
  ];
  let room = MAX_CONTENT_BYTES;
  for (const place of places) {
    for (const name of await filesIn(root, place.folder)) {
      const path = name ? `${place.path}/${name}` : place.path;
      const file = isWelcome(path) ? await readFile(place.folder, name, room) : undefined;
      if (file && isEmptyPackageList(path, file.content)) continue;
      if (!file || contents.files.length + 1 >= MAX_ENTRIES) {
        contents.unpacked.push(path);
      } else if (await holdsSecret(path, file.content)) {
        contents.excluded.push(path);
      } else {
        room -= file.content.length;
        contents.files.push({ path, ...file });
      }
    }
  }
  return contents;
}

/**
 * Returns the names of all files below the folder. For a folder that is itself a link, and may lead to a whole disk,
 * returns one empty name.
 */
async function filesIn(root: string, folder: string): Promise<string[]> {
  const real = await realpath(folder).catch(ifMissing);
  if (real === undefined) return [];
  return real === join(await realpath(root), relative(root, folder)) ? filesBelow(folder) : [""];
}

/** Lists links and unreadable folders too, but nothing behind them. */
async function filesBelow(folder: string, below = ""): Promise<string[]> {
  const entries = await readdir(join(folder, below), { withFileTypes: true }).catch(() => undefined);
  if (!entries) return [below];
  const names = entries
    .filter(({ name }) => !PASSED_OVER.has(name))
    .sort((a, b) => (a.name < b.name ? -1 : 1))
    .map(async (entry) => {
      const path = below ? `${below}/${entry.name}` : entry.name;
      return entry.isDirectory() ? filesBelow(folder, path) : [path];
    });
  return (await Promise.all(names)).flat();
}

async function readFile(
  folder: string,
  name: string,
  maxBytes: number,
): Promise<Omit<PackedFile, "path"> | undefined> {
  try {
    const path = join(folder, name);
    const content = await readBoundedRegularFile(path, { maxBytes, within: folder });
    return { content, isProgram: ((await stat(path)).mode & 0o100) !== 0 };
  } catch {
    return undefined;
  }
}

/**
 * Texts for the agent, which may speak of secrets without holding any. Other files beside skills and commands are
 * searched like tools.
 */
const INSTRUCTIONS = /^\.opencode\/(?:(?:agent|mode)s?\/|(?:command|skill)s?\/.*\.md$)/;

async function holdsSecret(path: string, content: Buffer): Promise<boolean> {
  for (let start = 0; start < content.length; start += PIECE_BYTES) {
    await otherWork();
    const piece = content.toString("utf8", start, start + PIECE_BYTES + OVERLAP_BYTES);
    const files = [{ path: `.opencode/tools/${path}`, content: piece }];
    const isFound = INSTRUCTIONS.test(path)
      ? holdsKey(piece)
      : stripSensitiveWorkspaceExportData({ files }).files.length === 0;
    if (isFound) return true;
  }
  return false;
}
