// Engine files of a workspace that are worth sharing with a copy of the workspace.
import { isUtf8 } from "node:buffer";
import { isAbsolute, join, posix } from "node:path";
import { resolveWithinRoot } from "@tidewell/base/contain.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { ifMissing, readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import { walkFolder } from "../files/walk.ts";

export interface PortableFile {
  /** Path from the workspace's root, with "/" as separator. */
  path: string;
  content: string;
}

export interface PlannedFile extends PortableFile {
  absolutePath: string;
}

/** Limit for all files together, as they are sent in one document. */
const MAX_TOTAL_BYTES = 32 * 1024 * 1024;

const INSTALLED_PACKAGES = new Set(["node_modules"]);
const PORTABLE_FOLDERS = [".opencode/agents", ".opencode/plugins", ".opencode/tools"];

/**
 * Returns the files. Leaves out targets of links outside the workspace. Also leaves out pictures and the like, which
 * would not survive as text. Throws if the files are too large for one document.
 */
export async function listPortableFiles(workspaceRoot: string): Promise<PortableFile[]> {
  const lists = await Promise.all(PORTABLE_FOLDERS.map((folder) => listFolder(workspaceRoot, folder)));
  const files: PortableFile[] = [];
  let room = MAX_TOTAL_BYTES;
  for (const path of lists.flat().sort()) {
    const options = { maxBytes: room, within: workspaceRoot };
    const content = await readBoundedRegularFile(join(workspaceRoot, path), options).catch(ifNotOurs);
    if (!content || !isUtf8(content)) continue;
    room -= content.length;
    files.push({ path, content: content.toString("utf8") });
  }
  return files;
}

function ifNotOurs(error: unknown): undefined {
  const code = errorCode(error);
  if (code !== "path_escape" && code !== "NOT_REGULAR_FILE") ifMissing(error);
}

/** Checks the files before any is written. Throws at the first one that isn't allowed. */
export function planPortableFiles(workspaceRoot: string, files: readonly PortableFile[]): PlannedFile[] {
  return files.map((file) => {
    const path = posix.normalize(file.path.replaceAll("\\", "/"));
    if (path.startsWith("../") || isAbsolute(path))
      throw new Error(`Invalid portable file path: ${file.path}`);
    const folder = PORTABLE_FOLDERS.find((portable) => path.startsWith(`${portable}/`));
    if (!folder || path.includes("/node_modules/")) {
      throw new Error(`Portable file path is not allowed: ${file.path}`);
    }
    return { ...file, path, absolutePath: join(workspaceRoot, path) };
  });
}

export async function writePortableFiles(
  workspaceRoot: string,
  files: readonly PortableFile[],
): Promise<void> {
  const planned = planPortableFiles(workspaceRoot, files);
  for (const { absolutePath } of planned) await resolveWithinRoot(workspaceRoot, absolutePath);
  for (const { absolutePath, content } of planned) await writeFileAtomic(absolutePath, content);
}

/** Returns the paths of the regular files in the folder, at any depth. */
async function listFolder(workspaceRoot: string, folder: string): Promise<string[]> {
  // Check first, as a link in the folder's place may lead to a whole disk.
  const place = await resolveWithinRoot(workspaceRoot, folder).catch(ifNotOurs);
  if (place === undefined) return [];
  const walk = await walkFolder(place, { without: INSTALLED_PACKAGES }).catch(ifMissing);
  return (walk?.found ?? []).filter(({ kind }) => kind === "file").map(({ path }) => `${folder}/${path}`);
}
