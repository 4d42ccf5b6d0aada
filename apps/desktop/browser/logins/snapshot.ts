// Copies a browser's cookie database for one read, so that no write can tear it. The browser's own file is never opened
// as a database.
import { hash } from "node:crypto";
import { rmSync } from "node:fs";
import { copyFile, lstat, mkdtemp, readdir, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { ifMissing, notRegularFile } from "@tidewell/base/read-file.ts";
import { sqliteCompanionFiles } from "@tidewell/browser-logins/files";

export interface SourceFile {
  filePath: string;
  /** The file's ending after the path of the database, such as "-wal". */
  suffix: string;
  size: number;
  mtimeMs: number;
}

export interface Snapshot {
  folder: string;
  path: string;
  fingerprint: string;
}

/** Lists the files of a database. The fingerprint changes with every write, and needs no reading. */
export async function describeSourceFiles(
  path: string,
): Promise<{ files: SourceFile[]; fingerprint: string }> {
  const files = await Promise.all(
    [path, ...sqliteCompanionFiles(path)].map(async (filePath) => {
      const found = await stat(filePath);
      if (!found.isFile()) throw notRegularFile(filePath);
      return { filePath, suffix: filePath.slice(path.length), size: found.size, mtimeMs: found.mtimeMs };
    }),
  );
  const lines = files.map(({ suffix, size, mtimeMs }) => `${suffix}\0${size}\0${mtimeMs}\n`);
  return { files, fingerprint: hash("sha256", lines.join("")) };
}

const ATTEMPTS = 3;
const PREFIX = "tidewell-login-sync-";

/** Folders of the present copies. They are removed at exit, as the app may end in the middle of a read. */
const open = new Set<string>();
process.on("exit", () => {
  for (const folder of open) rmSync(folder, { recursive: true, force: true });
});

/** Copies the database. The caller must remove the folder. */
export async function copyStableSource(path: string): Promise<Snapshot> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    const before = await describeSourceFiles(path);
    // `mkdtemp` makes a folder that only this user can look into. The process id in its name tells later processes
    // whether the copy is still in use.
    const folder = await mkdtemp(join(tmpdir(), `${PREFIX}${process.pid}-`));
    open.add(folder);
    const copy = join(folder, "cookies.sqlite");
    try {
      for (const { filePath, suffix } of before.files) await copyFile(filePath, copy + suffix);
      const { fingerprint } = await describeSourceFiles(path);
      if (fingerprint === before.fingerprint) return { folder, path: copy, fingerprint };
    } catch (error) {
      await removeSnapshot(folder);
      if (attempt === ATTEMPTS) throw error;
      continue;
    }
    await removeSnapshot(folder);
  }
  throw new Error("source-changing");
}

export async function removeSnapshot(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  open.delete(folder);
}

/** Removes the copies of processes that were killed while they read. Call this before this process reads anything. */
export async function removeLeftSnapshots(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    const owner = name.startsWith(PREFIX) ? Number.parseInt(name.slice(PREFIX.length), 10) : Number.NaN;
    // The system reuses process ids, soonest where few programs run. A copy with our own id is therefore an old one.
    if (Number.isNaN(owner) || (owner !== process.pid && processAlive(owner))) continue;
    const folder = join(tmpdir(), name);
    const found = await lstat(folder).catch(ifMissing);
    // Other users may put a folder here, and change it while it is being removed. So only our own folders go.
    if (found?.isDirectory() && found.uid === (process.getuid?.() ?? 0)) await removeSnapshot(folder);
  }
}
