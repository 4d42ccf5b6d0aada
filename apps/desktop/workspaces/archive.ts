// A workspace's shareable setup as a ZIP file: skills, commands, agents, plugins and tools with the names of their
// packages, and a manifest. The engine's configuration belongs to the person and stays out.
import { mkdtemp, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { assertAbsolute, resolveWithinRoot } from "@tidewell/base/contain.ts";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { ifMissing, readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import { isRecord, nonBlank, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { DesktopWorkspace } from "@tidewell/types";
import { type Entry, fromBufferPromise, type ZipFile as ZipReader } from "yauzl";
import { ZipFile } from "yazl";
import {
  type ArchiveContents,
  isEmptyPackageList,
  isWelcome,
  MAX_CONTENT_BYTES,
  MAX_ENTRIES,
  type PackedFile,
  readContents,
} from "./archive-contents.ts";

export interface ArchiveExport extends Pick<ArchiveContents, "excluded" | "unpacked"> {
  outputPath: string;
  files: string[];
}

export interface WorkspaceArchive {
  name: string | undefined;
  preset: string;
  files: PackedFile[];
}

const MANIFEST = "manifest.json";
const VERSION = 1;
const MAX_ARCHIVE_BYTES = 64 * 1024 * 1024;
const [FILE_MODE, PROGRAM_MODE] = [0o100644, 0o100755];

export async function exportWorkspaceArchive(
  { path, name, displayName, preset }: DesktopWorkspace,
  outputPath: string,
): Promise<ArchiveExport> {
  assertAbsolute(outputPath);
  if (!(await stat(path)).isDirectory()) throw new Error(`${path} is no folder`);
  const { files, excluded, unpacked } = await readContents(path);
  const manifest = {
    version: VERSION,
    name: displayName ?? name,
    preset,
    exportedAt: new Date().toISOString(),
  };

  const zip = new ZipFile();
  zip.addBuffer(Buffer.from(jsonFileText(manifest)), MANIFEST);
  for (const { path, content, isProgram } of files) {
    zip.addBuffer(content, path, { mode: isProgram ? PROGRAM_MODE : FILE_MODE });
  }
  zip.end();
  const archive = await buffer(zip.outputStream);
  if (archive.length > MAX_ARCHIVE_BYTES)
    throw new Error("The workspace holds more than an archive can take");
  await writeFileAtomic(outputPath, archive);
  return { outputPath, files: files.map((file) => file.path), excluded, unpacked };
}

/** Reads an archive. Fails unless all of it is sound. */
export async function readWorkspaceArchive(archivePath: string): Promise<WorkspaceArchive> {
  const archive = await readBoundedRegularFile(archivePath, { maxBytes: MAX_ARCHIVE_BYTES });
  const files = await readEntries(await fromBufferPromise(archive, { strictFileNames: true }));
  const manifest = parseManifest(files.find(({ path }) => path === MANIFEST)?.content);
  return { ...manifest, files: files.filter(({ path }) => path !== MANIFEST) };
}

/** Unpacks an archive. Fails if a file exists with other content, and never writes over it. */
export async function unpackWorkspaceArchive({ files }: WorkspaceArchive, targetDir: string): Promise<void> {
  await ensureDir(targetDir);
  const missing: PackedFile[] = [];
  for (const file of files) {
    const path = await resolveWithinRoot(targetDir, file.path);
    const present = await readBoundedRegularFile(path, { maxBytes: MAX_CONTENT_BYTES }).catch(ifMissing);
    if (present === undefined || isEmptyPackageList(file.path, present)) missing.push({ ...file, path });
    else if (!present.equals(file.content))
      throw new Error(
        `Nothing was imported: ${path} exists already, with other content. Move it away first.`,
      );
  }
  for (const { path, content, isProgram } of missing) {
    await writeFileAtomic(path, content, isProgram ? { mode: 0o755 } : {});
  }
}

/** Unpacks the archive into a temporary folder, to look at what it would bring. */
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

/** Reads the files. The reader itself refuses absolute and climbing names, and entries that hold more than they say. */
async function readEntries(zip: ZipReader): Promise<PackedFile[]> {
  const contents: PackedFile[] = [];
  let room = MAX_CONTENT_BYTES;
  if (zip.entryCount > MAX_ENTRIES) throw new Error(`The archive holds more than ${MAX_ENTRIES} entries`);
  for await (const entry of zip.eachEntry()) {
    const { fileName, uncompressedSize } = entry;
    if (fileName.endsWith("/")) continue;
    if (!isPlainFile(entry)) throw new Error(`The archive holds a link or special file: ${fileName}`);
    if (fileName !== MANIFEST && !isWelcome(fileName)) {
      throw new Error(`The archive holds a file that is no part of a workspace's setup: ${fileName}`);
    }
    room -= uncompressedSize;
    if (room < 0) throw new Error(`The archive holds more than ${MAX_CONTENT_BYTES} bytes`);
    const content = await buffer(await zip.openReadStreamPromise(entry));
    const isProgram = ((entry.externalFileAttributes >>> 16) & 0o100) !== 0;
    contents.push({ path: fileName, content, isProgram });
  }
  return contents;
}

/** Tells whether the entry is a plain file. Archives from systems without file modes say 0. */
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
