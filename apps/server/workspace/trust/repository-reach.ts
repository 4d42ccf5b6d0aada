// Keeps a Git repository from reaching beyond its folder. The engine asks Git for the top of the repository, and works
// below it without a question. The repository's own settings can name any other folder there, such as the person's home.
import { execFile } from "node:child_process";
import { dirname } from "node:path";
import { liesWithin } from "@tidewell/base/contain.ts";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { repositoryHolding } from "@tidewell/base/repository.ts";
import { NeverToOpen } from "./engine-walk.ts";

const ANSWER_MS = 10_000;

/** Throws `NeverToOpen` if the repository around the folder takes another place for its own. */
export async function assertRepositoryStays(folder: string): Promise<void> {
  const holder = await repositoryHolding(folder);
  if (holder === undefined) return;
  const top = await topFor(holder);
  if (top !== undefined) {
    if (liesWithin(holder, top)) return;
    throw new NeverToOpen(
      `The Git repository in ${plainLine(holder)} takes ${plainLine(top)} for its folder, so the agent would work there unasked. Remove "core.worktree" from its settings first.`,
    );
  }
  // Git passes over what only looks like a repository.
  if (dirname(holder) !== holder) await assertRepositoryStays(dirname(holder));
}

/** Asks Git for the top of this repository, as the engine does. Returns undefined if it isn't one for Git. */
function topFor(holder: string): Promise<string | undefined> {
  // Not started in the folder: if its drive falls silent, that would hold up this process.
  const question = ["-C", holder, "rev-parse", "--show-toplevel"];
  const env = { ...process.env, GIT_CEILING_DIRECTORIES: dirname(holder) };
  const ask = () =>
    new Promise<string | undefined>((resolve) => {
      const answer = (failure: unknown, text: string) =>
        resolve(failure ? undefined : text.replace(/\n$/, ""));
      execFile("git", question, { env, timeout: 2 * ANSWER_MS }, answer).unref();
    });
  const onTimeout = () => new NeverToOpen(`Git doesn't answer about the repository in ${plainLine(holder)}.`);
  return withDeadline(ANSWER_MS, ask, { onTimeout });
}
