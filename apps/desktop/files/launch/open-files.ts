// Opens files with the program that the system has for them, and shows them in their folder. Refusals are answers: the
// page tells them to the person.
import { dirname, isAbsolute } from "node:path";
import { fileURLToPath } from "node:url";
import { errorMessage } from "@tidewell/base/errors.ts";
import { exists } from "@tidewell/base/own-files.ts";
import type { OpenedFile } from "@tidewell/types";
import { lookup } from "mime-types";
import type { Desk } from "../../shell/index.ts";
import { pathOnDisk, resolveWorkspaceFileLaunch } from "./workspace-file-launch.ts";

type Opener = Pick<Desk, "openPath" | "showInFolder">;

const NO_PATH = "Path is required.";

/**
 * Types of files that no system runs as a program when they are opened. A file of any other type could be a program
 * that the agent has written, or whoever made the folder.
 */
const DOCUMENTS = new RegExp(
  [
    "^(?:audio|font|image|video)/",
    "^model/(?!vnd\\.pytha)",
    "^text/(?!javascript|x-(?:lua|suse))",
    "^message/rfc822$",
    "^application/(?:epub|gpx|gzip|json|msword|pdf|rtf|sql|toml|xml|zip|x-(?:7z|bzip|ipynb|tar|tex|xz))",
    "^application/vnd\\.(?:apple\\.(?:keynote|numbers|pages)|google-earth|ms-(?:excel|outlook|powerpoint|word)|oasis|openxml|rar|visio)",
  ].join("|"),
);

/** Opens the path. Returns what went wrong, or an empty text. */
export async function openPath(desk: Opener, target: string): Promise<string> {
  if (!target) return NO_PATH;
  return problemOf(async () => {
    const path = await pathOnDisk(localPathOf(target));
    if (!(await exists(path))) throw new Error(notFound(path));
    await desk.openPath(path);
  });
}

/**
 * Opens a workspace's file. A file outside the workspace, or one that may be a program, is only shown in its folder.
 */
export async function openFileInWorkspace(
  desk: Opener,
  workspaceRoot: string,
  target: string,
): Promise<OpenedFile> {
  let action: "opened" | "revealed" = "opened";
  const error = await problemOf(async () => {
    const named = localPathOf(target);
    const launch = await resolveWorkspaceFileLaunch(workspaceRoot, named);
    if (launch.ok && DOCUMENTS.test(lookup(launch.path) || "")) return desk.openPath(launch.path);
    if (!launch.ok && launch.reason !== "outside") throw new Error(launch.error);
    action = "revealed";
    await desk.showInFolder(await pathOnDisk(named));
  });
  return error ? { ok: false, error } : { ok: true, action };
}

/** Shows the file in its folder, or the folder alone when the file is gone. Returns what went wrong, or nothing. */
export async function revealItemInDir(desk: Opener, target: string): Promise<string | undefined> {
  if (!target) return NO_PATH;
  const problem = await problemOf(async () => {
    const path = await pathOnDisk(target);
    if (await exists(path)) return desk.showInFolder(path);
    const folder = dirname(path);
    if (!isAbsolute(path) || !(await exists(folder))) throw new Error(notFound(path));
    await desk.openPath(folder);
  });
  return problem || undefined;
}

async function problemOf(act: () => Promise<void>): Promise<string> {
  try {
    await act();
    return "";
  } catch (error) {
    return errorMessage(error).trim() || "The system could not open it.";
  }
}

/**
 * Returns a local path, and refuses other addresses: the system would open them with any program that claims their
 * scheme. A single letter before the colon names a drive.
 */
function localPathOf(target: string): string {
  const [, scheme] = /^([a-z][a-z\d+.-]+):/i.exec(target) ?? [];
  if (!scheme) return target;
  if (scheme.toLowerCase() === "file") return fileURLToPath(target);
  throw new Error("Only files can be opened here.");
}

function notFound(path: string): string {
  return `Could not find "${path}" on disk.`;
}
