// Tells whether files have changed that an engine reads only once: texts once for each instance, and code once for all,
// so that only a new process runs the new one.
import { stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { projectLevels } from "@tidewell/base/repository.ts";
import { globalOpencodeConfigDir } from "@tidewell/paths";
import { walkFolder } from "../files/walk.ts";
import { type FindKind, kindOf, OWN_FOLDER } from "../trust/engine-places.ts";

const FOLDERS = [".opencode", ".claude/skills", ".agents/skills"];
const TEXTS = new Set<FindKind | undefined>(["agent", "command", "skill"]);
const SCRIPT = /\.[cm]?[jt]sx?$/;
/** Installed packages don't change by themselves, and there are thousands of them. Git changes its own files all the time. */
const WITHOUT = new Set(["node_modules", ".git", OWN_FOLDER]);
const FILES_AT_A_TIME = 16;

/** Looks in the workspaces' folders, in those above them, and in the user's own. `since` is in epoch milliseconds. */
export async function hasNewCode(workspaceRoots: readonly string[], since: number): Promise<boolean> {
  const places = new Set([globalOpencodeConfigDir()]);
  for (const root of workspaceRoots) {
    if ((await askFolder(root)).isSilent) continue;
    for (const level of (await projectLevels(root)).levels) places.add(join(level, ".opencode"));
  }
  const isNewer = async (place: string) => {
    // The time of the entry's change, as a file may be put there with an older date.
    const scripts = (await filesIn(place)).filter((path) => SCRIPT.test(path));
    const found = await mapWithConcurrency(scripts, FILES_AT_A_TIME, (path) => statOf(join(place, path)));
    return found.some((file) => (file?.ctimeMs ?? 0) > since);
  };
  return (await Promise.all([...places].map(isNewer))).includes(true);
}

/** Returns a text that changes with each of these files of a folder, and of those above it. */
export async function markOfReadOnce(workspaceRoot: string): Promise<string> {
  const { levels } = await projectLevels(workspaceRoot);
  const places = levels.flatMap((level) => FOLDERS.map((folder) => ({ level, folder })));
  const found = places.map(async ({ level, folder }) => {
    const paths = (await filesIn(join(level, folder))).map((path) => `${folder}/${path}`);
    return paths.filter(isReadOnce).map((path) => join(level, path));
  });
  return markOf((await Promise.all(found)).flat());
}

/** A name without a dot is a link to a folder, as of a skill that lies elsewhere. */
function isReadOnce(path: string): boolean {
  return SCRIPT.test(path) || TEXTS.has(kindOf(path)) || !basename(path).includes(".");
}

/** Returns a text that changes with each of these files. */
export async function markOf(files: readonly string[]): Promise<string> {
  const marks = await mapWithConcurrency([...new Set(files)].sort(), FILES_AT_A_TIME, async (path) => {
    const file = await statOf(path);
    return file ? [path, file.ino, file.size, file.mtimeMs].join(" ") : [];
  });
  return marks.flat().join("\n");
}

/** Finds all files, as plugins and tools can load scripts from beside them. */
async function filesIn(place: string): Promise<string[]> {
  const { found } = await walkFolder(place, { without: WITHOUT, withLinks: true }).catch(() => ({
    found: [],
  }));
  return found.flatMap(({ kind, path }) => (kind === "file" ? path : []));
}

function statOf(path: string) {
  return stat(path).catch(() => undefined);
}
