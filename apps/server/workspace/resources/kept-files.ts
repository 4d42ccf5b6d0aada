// What git keeps of a folder is what a pull can change. All else has been built or installed there.
import { exists } from "@tidewell/base/own-files.ts";
import { runGit } from "./git-runs.ts";

/** What a repository lacks, git would fetch, and with that start whatever program its settings name. */
const NO_FETCH = { GIT_ALLOW_PROTOCOL: "none", GIT_NO_LAZY_FETCH: "1", GIT_OPTIONAL_LOCKS: "0" };

/** A list of the files that are kept in a folder, with a digest of each; empty where there are none. */
export async function listKept(folder: string): Promise<string> {
  return (await exists(folder)) ? git(folder, "ls-files", "--stage", "-z") : "";
}

/** Those that it passes over. */
export async function ignoredAmong(paths: readonly string[], folder: string): Promise<Set<string>> {
  if (paths.length === 0) return new Set();
  return new Set((await git(folder, "check-ignore", "--", ...paths)).split("\n"));
}

/** Nothing where it refuses, or finds no repository. */
function git(folder: string, ...args: string[]): Promise<string> {
  // A program that the folder brings must not start for this.
  const all = ["-c", "core.fsmonitor=false", "-c", "core.quotePath=false", ...args];
  return runGit(folder, all, NO_FETCH).catch(() => "");
}
