// The engine files of a workspace that are worth sharing with another copy of it.
import { readdir, readFile } from "node:fs/promises";
import { isAbsolute, join, posix } from "node:path";
import { errorCode } from "../../platform/base/errors.ts";
import { writeFileAtomic } from "../../platform/base/files.ts";

export interface PortableFile {
  /** From the workspace's root, with "/" as separator. */
  path: string;
  content: string;
}

export interface PlannedFile extends PortableFile {
  absolutePath: string;
}

const PORTABLE_FOLDERS = [".opencode/agents", ".opencode/plugins", ".opencode/tools"];

export async function listPortableFiles(workspaceRoot: string): Promise<PortableFile[]> {
  const lists = await Promise.all(PORTABLE_FOLDERS.map((folder) => listFolder(workspaceRoot, folder)));
  return lists.flat().sort((a, b) => (a.path < b.path ? -1 : 1));
}

/** Fails on the first file that may not be written, before anything is. */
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
  for (const { absolutePath, content } of planPortableFiles(workspaceRoot, files)) {
    await writeFileAtomic(absolutePath, content);
  }
}

/** Links are not followed: they may lead out of the workspace. */
async function listFolder(workspaceRoot: string, folder: string): Promise<PortableFile[]> {
  const entries = await readdir(join(workspaceRoot, folder), { withFileTypes: true }).catch(
    (error: unknown) => {
      if (errorCode(error) === "ENOENT" || errorCode(error) === "ENOTDIR") return [];
      throw error;
    },
  );
  const files = await Promise.all(
    entries.map(async (entry) => {
      const path = `${folder}/${entry.name}`;
      if (entry.isDirectory()) return entry.name === "node_modules" ? [] : listFolder(workspaceRoot, path);
      if (!entry.isFile()) return [];
      return [{ path, content: await readFile(join(workspaceRoot, path), "utf8") }];
    }),
  );
  return files.flat();
}
