// Tells whether files have changed that an engine reads only once. It reads texts again for each new instance of a
// folder, but code never, so that only a new process runs the changed code.
import { hash } from "node:crypto";
import { stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { mountPoints } from "@tidewell/base/mount-points.ts";
import { readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import { projectLevels } from "@tidewell/base/repository.ts";
import { globalOpencodeConfigDir } from "@tidewell/paths";
import { withStats } from "../files/file-stats.ts";
import { type Found, type Walk, walkFolder } from "../files/walk.ts";
import { type FindKind, kindOf, OWN_FOLDER } from "../trust/engine-places.ts";
import { leadsToSilence } from "../trust/engine-walk.ts";

const FOLDERS = [".opencode", ".claude/skills", ".agents/skills"];
const TEXTS = new Set<FindKind | undefined>(["agent", "command", "skill"]);
const SCRIPT = /\.[cm]?[jt]sx?$/;
const IN_SKILLS = /^\.\w+\/skills?\//;
/**
 * Installed packages don't change by themselves, and there are thousands of them. Git changes its own files all the
 * time.
 */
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
    const { found: entries } = await everythingIn(place);
    const scripts = entries.filter(({ kind, path }) => kind === "file" && SCRIPT.test(path));
    const found = await mapWithConcurrency(scripts, FILES_AT_A_TIME, ({ path }) => statOf(join(place, path)));
    return found.some((file) => (file?.ctimeMs ?? 0) > since);
  };
  return (await Promise.all([...places].map(isNewer))).includes(true);
}

/**
 * Returns a text that changes with each of these files of a folder, and of those above it. Of the user's own files only
 * the tools count: some plugins write commands there each time they load.
 */
export async function markOfReadOnce(workspaceRoot: string): Promise<string> {
  const { levels } = await projectLevels(workspaceRoot);
  const found = levels.flatMap((level) => FOLDERS.map((folder) => readOnceIn(level, folder)));
  found.push(...["tool", "tools"].map((folder) => readOnceIn(globalOpencodeConfigDir(), folder)));
  const places = await Promise.all(found);
  const files = places.flatMap((place) => place.files);
  return markOf(files, new Set(places.flatMap(({ links }) => links)));
}

/** What a place held at the last look. */
interface Look {
  folders: Found[];
  /** Changes with each entry that comes, goes or gets another name. */
  stamp: string;
  /** Whole paths of the files that the engine reads only once. */
  files: string[];
  /** Whole paths of the links. */
  links: string[];
}

const looks = new Map<string, Look>();
/** A folder that has changed more recently may change once more without a new time. */
const AT_REST_MS = 2000;

/** Lists the files of a place only after a change, as a skill can bring tens of thousands. */
async function readOnceIn(level: string, folder: string): Promise<Pick<Look, "files" | "links">> {
  const place = join(level, folder);
  if (!(await statOf(place))) return { files: [], links: [] };
  const known = looks.get(place);
  if (known && (await stampOf(place, known.folders)).stamp === known.stamp) return known;
  const begin = Date.now();
  const { found, skipped } = await everythingIn(place);
  const files = found
    .filter((one) => isReadOnce(folder, one))
    // A link may lead to the folder of a skill. Then the skill's text counts, too, as a change there leaves the link as
    // it is.
    .flatMap(({ path, isLink }) => [join(place, path), ...(isLink ? [join(place, path, "SKILL.md")] : [])]);
  const links = found.filter(({ isLink }) => isLink).map(({ path }) => join(place, path));
  const folders = found.filter(({ kind }) => kind === "dir");
  const { stamp, changedAt } = await stampOf(place, folders);
  if (skipped.length === 0 && changedAt < begin - AT_REST_MS)
    looks.set(place, { folders, stamp, files, links });
  else looks.delete(place);
  return { files, links };
}

async function stampOf(
  place: string,
  folders: readonly Found[],
): Promise<{ stamp: string; changedAt: number }> {
  const [top, below] = await Promise.all([statOf(place), withStats(place, folders)]);
  const times = [top?.mtimeMs ?? 0, ...below.map(({ mtimeMs }) => mtimeMs)];
  return {
    stamp: [top?.ino, ...times].join(),
    changedAt: times.reduce((one, other) => Math.max(one, other)),
  };
}

/**
 * Whether the engine reads the file only once. A link counts, as it may lead to a skill. A skill's scripts don't: the
 * engine never loads them, and each command that runs them reads them anew.
 */
function isReadOnce(folder: string, { path, kind, isLink }: Found): boolean {
  const whole = `${folder}/${path}`;
  if (kind === "dir") return false;
  return isLink || TEXTS.has(kindOf(whole)) || (SCRIPT.test(path) && !IN_SKILLS.test(whole));
}

/** Digests of files, each with the state in which the file was read. */
const digests = new Map<string, { state: string; digest: string }>();
/** Of a longer file, which the engine hardly reads, only the state counts. */
const MAX_BYTES = 16 * 1024 * 1024;

/**
 * Returns a text that changes with the content of each of these files. Their times don't count, as some plugins write
 * the same commands again each time they load. What lies behind one of the `links` counts as unchanged while its drive
 * doesn't answer, so that the agent can go on in the folder.
 */
export async function markOf(
  files: readonly string[],
  links: ReadonlySet<string> = new Set(),
): Promise<string> {
  const drives = links.size > 0 ? [...mountPoints()] : [];
  const marks = await mapWithConcurrency([...new Set(files)].sort(), FILES_AT_A_TIME, async (path) => {
    const known = digests.get(path);
    const link = [path, dirname(path)].find((one) => links.has(one));
    if (link && (await leadsToSilence(link, drives))) return known ? `${path} ${known.digest}` : [];
    const file = await statOf(path);
    if (!file) {
      digests.delete(path);
      return [];
    }
    const state = [file.ino, file.size, file.mtimeMs].join(" ");
    if (known?.state === state) return `${path} ${known.digest}`;
    const read = readBoundedRegularFile(path, { maxBytes: MAX_BYTES });
    const digest = await read.then((bytes) => hash("sha256", bytes)).catch(() => state);
    digests.set(path, { state, digest });
    return `${path} ${digest}`;
  });
  return marks.flat().join("\n");
}

/** Finds all files, as plugins and tools can load scripts from beside them. */
function everythingIn(place: string): Promise<Walk> {
  return walkFolder(place, { without: WITHOUT, withLinks: true }).catch(() => ({
    found: [],
    skipped: [place],
  }));
}

function statOf(path: string) {
  return stat(path).catch(() => undefined);
}
