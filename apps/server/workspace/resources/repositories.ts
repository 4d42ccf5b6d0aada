// With each message the engine has git take a picture of the folder, and git looks into every repository that lies
// there. Their settings, which come with a copied or unpacked folder, can have it start programs.
import { execFile } from "node:child_process";
import { dirname, join, relative, resolve } from "node:path";
import { promisify } from "node:util";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { programLine } from "@tidewell/base/plain-line.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import type { Effect } from "../../platform/model/types.ts";
import { cannotExamine, loadsCode, startsProgram } from "../records/settings-effects.ts";

export interface RepositoryFind {
  /** From the folder. */
  path: string;
  content: unknown;
  effect: Effect;
}

/** Whoever looks at a repository starts these. */
const PROGRAMS =
  /^(?:core\.fsmonitor|filter\..*\.(?:clean|smudge|process)|diff\.(?:external|.*\.(?:command|textconv)))$/s;
/** And these, where git fetches what it misses. */
const PROGRAMS_OF_FETCH =
  /^(?:core\.(?:sshcommand|gitproxy|askpass)|credential\.(?:.*\.)?helper|remote\..*\.uploadpack|protocol\..*allow)$/s;
const FETCHES = /^(?:extensions\.partialclone|remote\..*\.promisor)$/s;
/** A switch, or what everybody has who keeps large files beside a repository. */
const KNOWN_VALUES =
  /^(?:|true|false|yes|no|on|off|0|1|git-lfs (?:(?:clean|smudge(?: --skip)?) -- %f|filter-process(?: --skip)?))$/i;
/** The only one that git runs when it merely looks. */
const HOOK = "post-index-change";

const MAX_REPOSITORIES = 500;
const AT_A_TIME = 4;
/** Nobody waits with each message for a folder whose files can't be listed in time. */
const NEXT_TRY_MS = 60 * 60_000;
const LIMITS = { timeout: 20_000, maxBuffer: 64 * 1024 * 1024 };
const run = promisify(execFile);

/** Why the files of a folder could not be listed, and when. */
const unlisted = new Map<string, { error: unknown; at: number }>();

/** `isOwn` tells of a repository's folder whether it is the person's own, such as their home. */
export async function findsOfRepositories(
  root: string,
  isOwn: (folder: string) => Promise<boolean>,
): Promise<RepositoryFind[]> {
  const finds: RepositoryFind[] = [];
  const seen = new Set([root]);
  for (let folders = [root]; folders.length > 0; ) {
    const inner = await mapWithConcurrency(folders, AT_A_TIME, async (folder) => {
      try {
        finds.push(...(await findsOfRepository(root, folder, isOwn)));
        return await repositoriesBelow(folder);
      } catch (error) {
        // Without git, or in what git takes for no repository, the engine has none either.
        if (isWithoutGit(error) || isRefusal(error)) return [];
        const path = join(relative(root, folder), ".git");
        finds.push({ path, content: null, effect: cannotExamine(path) });
        return [];
      }
    });
    folders = inner.flat().filter((folder) => !seen.has(folder));
    for (const folder of folders) seen.add(folder);
    if (seen.size <= MAX_REPOSITORIES) continue;
    const effect = cannotExamine(`more than ${MAX_REPOSITORIES} repositories`);
    return [...finds, { path: ".git", content: MAX_REPOSITORIES, effect }];
  }
  return finds;
}

async function findsOfRepository(
  root: string,
  folder: string,
  isOwn: (folder: string) => Promise<boolean>,
): Promise<RepositoryFind[]> {
  const names = ["hooks", "config", "config.worktree"].flatMap((name) => ["--git-path", name]);
  const places = await git(folder, ["rev-parse", "--absolute-git-dir", ...names]);
  const [home = "", hooks = "", ...files] = places.trimEnd().split("\n");
  if (await isOwn(dirname(home))) return [];
  const settings = (await Promise.all(files.map((file) => settingsIn(folder, file)))).flat();
  const fetches = settings.some(([key]) => FETCHES.test(key));
  const path = relative(root, join(home, "config"));
  const programs = settings.filter(
    ([key, value]) =>
      !KNOWN_VALUES.test(value) && (PROGRAMS.test(key) || (fetches && PROGRAMS_OF_FETCH.test(key))),
  );
  const finds = programs.map(([key, value]) => {
    const effect = startsProgram(programLine({ command: ["sh", "-c", value] }));
    return { path, content: [key, value], effect };
  });
  const hook = join(resolve(folder, hooks), HOOK);
  const code = await readBoundedRegularTextFile(hook, { maxBytes: LIMITS.maxBuffer }).catch(() => undefined);
  if (code === undefined) return finds;
  const place = relative(root, hook);
  return [...finds, { path: place, content: code, effect: loadsCode(place) }];
}

/** With those that the file includes. */
async function settingsIn(folder: string, file: string): Promise<[key: string, value: string][]> {
  if (!(await exists(resolve(folder, file)))) return [];
  const list = ["config", "--file", file, "--includes", "--list", "-z"];
  const settings = await git(folder, list).catch((cause) => {
    // Not every one of them has to be right for git to work there.
    throw new Error(`git can't read ${file}`, { cause });
  });
  return settings.split("\0").map((setting) => {
    const [key = "", ...value] = setting.split("\n");
    return [key, value.join("\n")];
  });
}

/** Where nothing is known of a repository's own files, git names the repositories in it like folders. */
async function repositoriesBelow(folder: string): Promise<string[]> {
  const last = unlisted.get(folder);
  if (last && performance.now() - last.at < NEXT_TRY_MS) throw last.error;
  const list = ["-c", "core.fsmonitor=false", "ls-files", "--others", "--exclude-standard", "-z"];
  try {
    const files = await git(folder, list).catch((error) => {
      if (!isRefusal(error)) throw error;
      // Its settings say that it has no files, or has them elsewhere. The engine looks here all the same.
      return git(folder, list, { GIT_WORK_TREE: folder });
    });
    return files.split("\0").flatMap((path) => (path.endsWith("/") ? [join(folder, path, ".")] : []));
  } catch (error) {
    if (!isWithoutGit(error) && !isRefusal(error)) unlisted.set(folder, { error, at: performance.now() });
    throw error;
  }
}

/** A Mac without git has a program of that name, which ends with 1. */
function isWithoutGit(error: unknown): boolean {
  return errorCode(error) === "ENOENT" || Object(error).code === 1;
}

function isRefusal(error: unknown): boolean {
  return Object(error).code === 128;
}

async function git(folder: string, args: string[], more: NodeJS.ProcessEnv = {}): Promise<string> {
  const env = { ...process.env, GIT_OPTIONAL_LOCKS: "0", GIT_INDEX_FILE: "/nonexistent/index", ...more };
  return (await run("git", args, { cwd: folder, env, ...LIMITS })).stdout;
}
