// What of a workspace goes into its archive, and what is left out: whoever shares it must not believe that all is in.
import { readdir, realpath, stat } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { ifMissing, readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import { stripSensitiveWorkspaceExportData } from "@tidewell/server/workspace/resources/export-safety.ts";
import { listSkills } from "@tidewell/server/workspace/resources/skills.ts";

export interface PackedFile {
  /** In the archive, and in the workspace that it becomes part of. */
  path: string;
  content: Buffer;
  isProgram: boolean;
}

export interface ArchiveContents {
  files: PackedFile[];
  /** They hold something like a credential. */
  excluded: string[];
  /** Links, files that can't be read, and those for which there is no room. */
  unpacked: string[];
}

/** What an archive may bring: nothing that acts outside the agent, and no configuration of the engine. */
export const WELCOME = /^\.opencode\/(?:agents|commands|plugins|skills|tools)\/[^\\]+$/;
export const MAX_CONTENT_BYTES = 64 * 1024 * 1024;
export const MAX_ENTRIES = 5000;

const FOLDERS = ["agents", "commands", "plugins", "tools"].map((name) => `.opencode/${name}`);
/** They are installed anew where they are needed. */
const INSTALLED_PACKAGES = "node_modules";

export async function readContents(root: string): Promise<ArchiveContents> {
  const contents: ArchiveContents = { files: [], excluded: [], unpacked: [] };
  const skills = await listSkills(root, false);
  const places = [
    ...FOLDERS.map((path) => ({ folder: join(root, path), path })),
    ...skills.map(({ name, path }) => ({ folder: dirname(path), path: `.opencode/skills/${name}` })),
  ];
  let room = MAX_CONTENT_BYTES;
  for (const place of places) {
    for (const name of await filesIn(root, place.folder)) {
      const path = name ? `${place.path}/${name}` : place.path;
      const file = WELCOME.test(path) ? await readFile(place.folder, name, room) : undefined;
      if (!file || contents.files.length + 1 >= MAX_ENTRIES) {
        contents.unpacked.push(path);
      } else if (holdsSecret(path, file.content)) {
        contents.excluded.push(path);
      } else {
        room -= file.content.length;
        contents.files.push({ path, ...file });
      }
    }
  }
  return contents;
}

/** Their names below the folder; an empty one for a folder that is itself a link, which may lead to a whole disk. */
async function filesIn(root: string, folder: string): Promise<string[]> {
  const real = await realpath(folder).catch(ifMissing);
  if (real === undefined) return [];
  return real === join(await realpath(root), relative(root, folder)) ? filesBelow(folder) : [""];
}

/** With links and unreadable folders, but nothing behind them. */
async function filesBelow(folder: string, below = ""): Promise<string[]> {
  const entries = await readdir(join(folder, below), { withFileTypes: true }).catch(() => undefined);
  if (!entries) return [below];
  const names = entries
    .filter(({ name }) => name !== INSTALLED_PACKAGES)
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

/** What lies beside the instructions of skills and commands is looked at like a tool. Instructions only speak of secrets. */
function holdsSecret(path: string, content: Buffer): boolean {
  const judged = path.endsWith(".md") ? path : path.replace(/\/(?:commands|skills)\//, "/tools/");
  const files = [{ path: judged, content: content.toString("utf8") }];
  return stripSensitiveWorkspaceExportData({ files }).files.length === 0;
}
