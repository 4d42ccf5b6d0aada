// Keeps what the app has in a workspace's folder out of the person's repository. Attached files lie there, which must
// never be committed by accident.
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { exists } from "@tidewell/base/own-files.ts";
import { excludeFromGit, makeFolderOutsideGit } from "@tidewell/base/repository.ts";
import { OWN_FOLDER } from "../trust/engine-places.ts";

/** Entries of ".opencode" that are not the person's: the app's document, and the packages that the engine installs. */
const ENTRIES = ["tidewell.json", "node_modules"];
/** Paths of those that no repository shows any more. */
const hidden = new Set<string>();

/**
 * Hides the files. Asked before each request, as the agent makes files there as well, and any folder may become a
 * repository.
 */
export async function hideOwnFiles(workspaceRoot: string): Promise<void> {
  const folder = join(workspaceRoot, ".opencode", OWN_FOLDER);
  const [found, isHidden] = await Promise.all([
    lstat(folder).catch(() => undefined),
    exists(join(folder, ".gitignore")),
  ]);
  if (found?.isDirectory() && !isHidden) await makeFolderOutsideGit(folder);
  for (const name of ENTRIES) {
    const path = join(workspaceRoot, ".opencode", name);
    if (hidden.has(path) || !(await exists(path))) continue;
    if (await excludeFromGit(workspaceRoot, `**/.opencode/${name}`)) hidden.add(path);
  }
}
