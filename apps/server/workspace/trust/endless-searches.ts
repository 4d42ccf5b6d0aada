// Finds pipes and other endless files that are called ".gitignore" or the like. The engine reads all files of these
// names whole, in a folder and below it, with each message and with each search of the agent.
import { relative } from "node:path";
import { Shells } from "@tidewell/base/shells.ts";
import { assertReadable, IGNORES, MAX_TEXT_BYTES } from "./engine-walk.ts";

/**
 * Limit before an engine loads the folder. Enough for ten thousand folders; beyond them, only `memory-guard.ts` helps.
 */
const BEFORE_LOADING_MS = 1000;
/** Limit while somebody waits for an answer. Mostly the search takes some milliseconds. */
const DURING_WORK_MS = 400;
const PASSED_OVER = ["node_modules", ".venv", ".git"];

const beforeLoading = searches(BEFORE_LOADING_MS, "");
/** Skips packages. Most of a project's folders lie there, and no such file is put there while people work. */
const duringWork = searches(DURING_WORK_MS, `${oneOf(PASSED_OVER)} -prune -o`);

/**
 * Throws `NeverToOpen` for such a file. A program looks for them, which is faster and can be ended. `isLoaded` tells
 * that the folder was examined before, and that somebody waits for an answer.
 */
export async function assertSearchesEnd(root: string, isLoaded = false): Promise<void> {
  const { shells, limitMs } = isLoaded ? duringWork : beforeLoading;
  const found = await shells.ask(root, limitMs).catch(() => "");
  const paths = found.split("\0").filter((path) => path !== "");
  await Promise.all(paths.map((path) => assertReadable(root, relative(root, path), "text")));
}

function searches(limitMs: number, passingOver: string) {
  // Counted in blocks of 512 bytes.
  const unusual = `\\( ! -type f -o -size +${MAX_TEXT_BYTES / 512} \\)`;
  const search = `find "$line" ${passingOver} ${oneOf(IGNORES)} ${unusual} -print0`;
  return { limitMs, shells: new Shells(search) };
}

function oneOf(names: readonly string[]): string {
  return `\\( ${names.map((name) => `-name ${name}`).join(" -o ")} \\)`;
}
