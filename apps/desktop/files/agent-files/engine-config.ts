// The engine's configuration file of a project or of the user, as a text.
import { resolve } from "node:path";
import { resolveWithinRoot } from "@tidewell/base/contain.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { ensureDir, exists } from "@tidewell/base/own-files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { globalOpencodeConfigDir, workspaceOpencodeConfigCandidates } from "@tidewell/paths";
import type { ExecResult } from "@tidewell/types";
import { done } from "../exec-result.ts";
import type { WithOwnWork } from "./with-own-work.ts";

/**
 * 16,777,216 bytes, the limit given to the bounded reading.
 */
const MAX_BYTES = 16 * 1024 * 1024;

export async function readOpencodeConfig(scope: string, projectDir: string) {
  const path = await selectOpencodeConfigPath(scope, projectDir);
  // A missing file is an ordinary answer with the path where one would be written, not an error.
  if (!(await exists(path))) return { path, exists: false, content: null };
  return { path, exists: true, content: await readBoundedRegularTextFile(path, { maxBytes: MAX_BYTES }) };
}

/** Writes to the file that a reading shows. */
export async function writeOpencodeConfig(
  scope: string,
  projectDir: string,
  content: string,
  withOwnWork: WithOwnWork,
): Promise<ExecResult> {
  const path = await selectOpencodeConfigPath(scope, projectDir);
  // Only a project is held to its own folder; the user's folder may be reached through links. The
  // check stands before the write, so a link that leads out of the project stops it.
  if (scope === "project") {
    await ensureDir(resolve(projectDir));
    await resolveWithinRoot(projectDir, path);
  }
  await withOwnWork(projectDir, path, () => writeFileAtomic(path, content));
  return done(`Wrote ${path}`);
}

async function selectOpencodeConfigPath(scope: string, projectDir: string): Promise<string> {
  const candidates = workspaceOpencodeConfigCandidates(folderOf(scope, projectDir));
  // The order of the candidates decides: the first that exists wins, and if none does, the first
  // is the one to create. Reading and writing both choose here, which keeps them on the same file.
  for (const path of candidates) if (await exists(path)) return path;
  return candidates[0] ?? "";
}

function folderOf(scope: string, projectDir: string): string {
  // The project's folder is ignored for the global scope, so it may be empty.
  if (scope === "global") return globalOpencodeConfigDir();
  if (scope !== "project") throw new Error("scope must be 'project' or 'global'");
  if (!projectDir) throw new Error("projectDir is required");
  return resolve(projectDir);
}
