// Keeps what the app has in a workspace's folder out of the person's repository. Attached files lie there, which must
// never be committed by accident.
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { exists } from "@tidewell/base/own-files.ts";
import { excludeFromGit, makeFolderOutsideGit } from "@tidewell/base/repository.ts";
import { OWN_FOLDER } from "../trust/engine-places.ts";
import { tidewellConfigPath } from "./files.ts";

/** Workspaces whose document is out of the way. */
const excluded = new Set<string>();

/**
 * Hides the files. Asked before each request, as the agent makes files there as well, and any folder may become a
 * repository.
 */
export async function hideOwnFiles(workspaceRoot: string): Promise<void> {
  const folder = join(workspaceRoot, ".opencode", OWN_FOLDER);
  const [found, isHidden, hasDocument] = await Promise.all([
    lstat(folder).catch(() => undefined),
    exists(join(folder, ".gitignore")),
    excluded.has(workspaceRoot) ? false : exists(tidewellConfigPath(workspaceRoot)),
  ]);
  if (found?.isDirectory() && !isHidden) await makeFolderOutsideGit(folder);
  if (hasDocument && (await excludeFromGit(workspaceRoot, "**/.opencode/tidewell.json"))) {
    excluded.add(workspaceRoot);
  }
}
