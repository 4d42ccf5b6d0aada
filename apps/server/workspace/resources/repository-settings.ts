// What git says of a repository's settings. A folder can hold hundreds, and they are looked at before each turn: as long
// as their files stay as they are, git is asked once.
import { stat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { runGit } from "./git-runs.ts";

export interface Repository {
  /** Its ".git", wherever that lies. */
  home: string;
  hooks: string;
  settings: [key: string, value: string][];
}

/** Git runs nothing of the repository's own meanwhile, and changes nothing. */
export function git(folder: string, args: string[], more: Record<string, string> = {}): Promise<string> {
  return runGit(folder, args, { GIT_OPTIONAL_LOCKS: "0", GIT_INDEX_FILE: "/nonexistent/index", ...more });
}

interface Known {
  repository: Repository;
  /** All that has decided on it. */
  paths: string[];
  state: string;
}

const MAX_KNOWN = 2000;
/** Of a file that was changed just before, nobody can tell whether it has been changed since. */
const SETTLED_MS = 2000;

const known = new Map<string, Known>();

/**
 * Undefined for one that is the person's own. `general` is what else decides, such as their settings for all
 * repositories; without it nothing is remembered.
 */
export async function repositoryAt(
  folder: string,
  isOwn: (folder: string) => Promise<boolean>,
  general: string | undefined,
): Promise<Repository | undefined> {
  const last = known.get(folder);
  if (last && general !== undefined && (await stateOf(last.paths, general)).text === last.state) {
    return (await isOwn(dirname(last.repository.home))) ? undefined : last.repository;
  }
  known.delete(folder);
  const start = Date.now();
  const names = ["hooks", "config", "config.worktree"].flatMap((name) => ["--git-path", name]);
  const places = await git(folder, ["rev-parse", "--absolute-git-dir", ...names]);
  const [home = "", hooks = "", ...files] = places.trimEnd().split("\n");
  if (await isOwn(dirname(home))) return undefined;
  const settings = (await Promise.all(files.map((file) => settingsIn(folder, file)))).flat();
  const repository = { home, hooks: resolve(folder, hooks), settings };
  const includesOthers = settings.some(([key]) => /^include/.test(key));
  if (general === undefined || includesOthers || !(await liesIn(folder, home))) return repository;
  const configs = files.map((file) => resolve(folder, file));
  const heads = ["HEAD", "commondir"].map((name) => join(home, name));
  const paths = [join(folder, ".git"), home, ...heads, ...configs, ...configs.map(dirname)];
  const { text, changedAt } = await stateOf(paths, general);
  if (known.size >= MAX_KNOWN) known.clear();
  if (changedAt < start - SETTLED_MS) known.set(folder, { repository, paths, state: text });
  return repository;
}

/** Else git has passed over a ".git" that may become one it takes. */
async function liesIn(folder: string, home: string): Promise<boolean> {
  const path = join(folder, ".git");
  const found = await stat(path).catch(() => undefined);
  return found?.isFile() === true || (await canonicalPath(path)) === (await canonicalPath(home));
}

/** The time of a file's last change can't be set by whoever brings it. */
async function stateOf(paths: string[], general: string): Promise<{ text: string; changedAt: number }> {
  const found = await Promise.all(paths.map((path) => stat(path, { bigint: true }).catch(() => undefined)));
  const states = found.map((file) => file && [file.dev, file.ino, file.size, file.ctimeNs].join());
  const changedAt = Math.max(...found.map((file) => Number(file?.ctimeMs ?? 0)));
  return { text: [...states, general].join("\n"), changedAt };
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
