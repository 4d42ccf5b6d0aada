// A workspace's shareable setup as a ZIP file: skills, commands, agents, plugins and tools, and a manifest. The
// engine's configuration is the person's own and no part of it, and neither is anything that looks like a credential.
import { mkdtemp, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { assertAbsolute, resolveWithinRoot } from "@tidewell/base/contain.ts";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { ifMissing, readBoundedRegularFile, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, nonBlank, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { projectCommandsDir } from "@tidewell/server/workspace/records/files.ts";
import { listCommands } from "@tidewell/server/workspace/resources/commands.ts";
import { stripSensitiveWorkspaceExportData } from "@tidewell/server/workspace/resources/export-safety.ts";
import { listPortableFiles, type PortableFile } from "@tidewell/server/workspace/resources/portable-files.ts";
import { listSkills, readSkillText } from "@tidewell/server/workspace/resources/skills.ts";
import type { DesktopWorkspace } from "@tidewell/types";
import { type Entry, fromBufferPromise, type ZipFile as ZipReader } from "yauzl";
import { ZipFile } from "yazl";

export interface ArchiveExport {
  outputPath: string;
  files: string[];
  /** Left out, because they hold something like a credential. */
  excluded: string[];
}

export interface WorkspaceArchive {
  name: string | undefined;
  preset: string;
  /** By the path in the workspace. */
  files: Map<string, Buffer>;
}

const MANIFEST = "manifest.json";
const VERSION = 1;
const MAX_ARCHIVE_BYTES = 64 * 1024 * 1024;
const MAX_CONTENT_BYTES = 64 * 1024 * 1024;
const MAX_ENTRIES = 5000;

/** What an archive may bring: nothing that acts outside the agent, and no configuration of the engine. */
const WELCOME = /^\.opencode\/(?:(?:agents|plugins|tools)\/.+|skills\/[^/]+\/SKILL\.md|commands\/[^/]+\.md)$/;

export async function exportWorkspaceArchive(
  { path, name, displayName, preset }: DesktopWorkspace,
  outputPath: string,
): Promise<ArchiveExport> {
  assertAbsolute(outputPath);
  if (!(await stat(path)).isDirectory()) throw new Error(`${path} is no folder`);
  const lists = await Promise.all([readSkills(path), readCommands(path), listPortableFiles(path)]);
  const all = lists.flat().filter((file) => WELCOME.test(file.path));
  const { files } = stripSensitiveWorkspaceExportData({ files: all });
  const manifest = {
    version: VERSION,
    name: displayName ?? name,
    preset,
    exportedAt: new Date().toISOString(),
  };

  const zip = new ZipFile();
  zip.addBuffer(Buffer.from(jsonFileText(manifest)), MANIFEST);
  for (const file of files) zip.addBuffer(Buffer.from(file.content), file.path);
  zip.end();
  await writeFileAtomic(outputPath, await buffer(zip.outputStream));

  const included = new Set(files.map((file) => file.path));
  const excluded = all.map((file) => file.path).filter((file) => !included.has(file));
  return { outputPath, files: [...included], excluded };
}

/** Fails unless all of the archive is sound. */
export async function readWorkspaceArchive(archivePath: string): Promise<WorkspaceArchive> {
  const archive = await readBoundedRegularFile(archivePath, { maxBytes: MAX_ARCHIVE_BYTES });
  const files = await readEntries(await fromBufferPromise(archive, { strictFileNames: true }));
  const manifest = parseManifest(files.get(MANIFEST));
  files.delete(MANIFEST);
  return { ...manifest, files };
}

/** Never writes over a file that says something else. */
export async function unpackWorkspaceArchive({ files }: WorkspaceArchive, targetDir: string): Promise<void> {
  await ensureDir(targetDir);
  const missing: [path: string, content: Buffer][] = [];
  for (const [name, content] of files) {
    const path = await resolveWithinRoot(targetDir, name);
    const present = await readBoundedRegularFile(path, { maxBytes: MAX_CONTENT_BYTES }).catch(ifMissing);
    if (present === undefined) missing.push([path, content]);
    else if (!present.equals(content)) throw new Error(`${path} exists already and is left as it is`);
  }
  for (const [path, content] of missing) await writeFileAtomic(path, content);
}

/** For a look at what it would bring. */
export async function withUnpackedArchive<T>(
  archive: WorkspaceArchive,
  use: (folder: string) => Promise<T>,
): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), "tidewell-archive-"));
  try {
    await unpackWorkspaceArchive(archive, folder);
    return await use(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function readSkills(root: string): Promise<PortableFile[]> {
  const skills = await listSkills(root, false);
  return Promise.all(
    skills.map(async (skill) => {
      return { path: `.opencode/skills/${skill.name}/SKILL.md`, content: await readSkillText(root, skill) };
    }),
  );
}

async function readCommands(root: string): Promise<PortableFile[]> {
  const commands = await listCommands(root, "workspace", { repair: false });
  return Promise.all(
    commands.map(async ({ name }) => {
      const options = { maxBytes: MAX_CONTENT_BYTES, within: root };
      const content = await readBoundedRegularTextFile(join(projectCommandsDir(root), `${name}.md`), options);
      return { path: `.opencode/commands/${name}.md`, content };
    }),
  );
}

/** The reader itself refuses names that are absolute or climb, and entries that hold more than they say. */
async function readEntries(zip: ZipReader): Promise<Map<string, Buffer>> {
  const contents = new Map<string, Buffer>();
  let room = MAX_CONTENT_BYTES;
  if (zip.entryCount > MAX_ENTRIES) throw new Error(`The archive holds more than ${MAX_ENTRIES} entries`);
  for await (const entry of zip.eachEntry()) {
    const { fileName, uncompressedSize } = entry;
    if (fileName.endsWith("/")) continue;
    if (!isPlainFile(entry)) throw new Error(`The archive holds a link or special file: ${fileName}`);
    if (fileName !== MANIFEST && !WELCOME.test(fileName)) {
      throw new Error(`The archive holds a file that is no part of a workspace's setup: ${fileName}`);
    }
    room -= uncompressedSize;
    if (room < 0) throw new Error(`The archive holds more than ${MAX_CONTENT_BYTES} bytes`);
    contents.set(fileName, await buffer(await zip.openReadStreamPromise(entry)));
  }
  return contents;
}

/** Archives from systems without such modes say 0. */
function isPlainFile({ externalFileAttributes }: Entry): boolean {
  const type = (externalFileAttributes >>> 16) & 0o170000;
  return type === 0 || type === 0o100000;
}

function parseManifest(content: Buffer | undefined): Omit<WorkspaceArchive, "files"> {
  const manifest = parseJsonOrNothing(content?.toString("utf8") ?? "");
  if (!isRecord(manifest)) throw new Error("The archive is no workspace configuration: it has no manifest");
  if (manifest.version !== VERSION) {
    throw new Error("The archive was made by another version of the app, and cannot be read");
  }
  return { name: nonBlank(manifest.name), preset: nonBlank(manifest.preset) ?? "starter" };
}
