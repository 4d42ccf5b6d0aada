// With each message the engine has git take a picture of the folder, and git looks into every repository that lies
// there. Their settings, which come with a copied or unpacked folder, can have it start programs.
import { join, relative } from "node:path";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { programLine } from "@tidewell/base/plain-line.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import type { Effect } from "../../platform/model/types.ts";
import { cannotExamine, loadsCode, startsProgram } from "../records/settings-effects.ts";
import { RUNS_AT_A_TIME } from "./git-runs.ts";
import { git, type Repository, repositoryAt } from "./repository-settings.ts";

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
/** Nobody waits with each message for a folder whose files can't be listed in time. */
const NEXT_TRY_MS = 60 * 60_000;
const MAX_HOOK_BYTES = 64 * 1024 * 1024;

/** Why the files of a folder could not be listed, and when. */
const unlisted = new Map<string, { error: unknown; at: number }>();

/** `isOwn` tells of a repository's folder whether it is the person's own, such as their home. */
export async function findsOfRepositories(
  root: string,
  isOwn: (folder: string) => Promise<boolean>,
): Promise<RepositoryFind[]> {
  const finds: RepositoryFind[] = [];
  const seen = new Set([root]);
  let general: Promise<string | undefined> | undefined;
  for (let folders = [root]; folders.length > 0; ) {
    if (folders[0] !== root) general ??= git(root, ["config", "--list", "-z"]).catch(() => undefined);
    const inner = await mapWithConcurrency(folders, RUNS_AT_A_TIME, async (folder) => {
      try {
        const repository = await repositoryAt(folder, isOwn, folder === root ? undefined : await general);
        if (repository) finds.push(...(await findsOfRepository(root, repository)));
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
  { home, hooks, settings }: Repository,
): Promise<RepositoryFind[]> {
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
  const hook = join(hooks, HOOK);
  const code = await readBoundedRegularTextFile(hook, { maxBytes: MAX_HOOK_BYTES }).catch(() => undefined);
  if (code === undefined) return finds;
  const place = relative(root, hook);
  return [...finds, { path: place, content: code, effect: loadsCode(place) }];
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
