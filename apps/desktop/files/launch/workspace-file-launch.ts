// Decides whether a file of a workspace may be opened in another program. Paths come from the agent's texts, and links
// in the workspace may lead anywhere, so the file's real path counts. Attached files may lie anywhere, as the person
// has chosen them.
import { realpath, stat } from "node:fs/promises";
import { dirname, isAbsolute } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { liesWithin } from "@tidewell/base/contain.ts";
import { asStored } from "@tidewell/base/stored-name.ts";
import { fromHome } from "@tidewell/paths";
import { attachedFile } from "@tidewell/server/engine/calls/kept-copies.ts";

export type WorkspaceFileLaunch =
  | { ok: true; path: string }
  | { ok: false; reason: "invalid" | "silent" | "outside" | "not-file" | "missing"; error: string };

const REFUSALS = {
  invalid: "A workspace and the full path of a file in it are required.",
  silent: "The drive with this workspace doesn't answer.",
  outside: "The file lies outside the workspace.",
  "not-file": "This is not a file.",
  missing: "The file was not found.",
};

export async function resolveWorkspaceFileLaunch(
  workspaceRoot: string,
  named: string,
): Promise<WorkspaceFileLaunch> {
  // Anything else would wait until the drive is back.
  if ((await askFolder(workspaceRoot)).isSilent) return refuse("silent");
  const attached = await attachedFile(fromHome(named));
  const target = attached ?? (await pathOnDisk(named));
  if (!workspaceRoot.trim() || !isAbsolute(target)) return refuse("invalid");
  try {
    const [root, path] = await Promise.all([realpath(workspaceRoot), realpath(target)]);
    if (!attached && (path === root || !liesWithin(root, path))) return refuse("outside");
    return (await stat(path)).isFile() ? { ok: true, path } : refuse("not-file");
  } catch {
    return refuse("missing");
  }
}

/**
 * Finds the real path for one that the agent has written: with "~" for the person's home, and letters with accents in
 * another form than on the disk. Also finds files that were attached. Throws if the file's drive hangs.
 */
export async function pathOnDisk(named: string): Promise<string> {
  const path = fromHome(named);
  const attached = await attachedFile(path);
  if (attached) return attached;
  if ((await askFolder(dirname(path))).isSilent) throw new Error(`The drive with ${path} doesn't answer.`);
  return asStored(path);
}

function refuse(reason: keyof typeof REFUSALS): WorkspaceFileLaunch {
  return { ok: false, reason, error: REFUSALS[reason] };
}
