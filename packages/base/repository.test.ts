/*
 * Builds real repositories with the git command and compares the results with what Git itself
 * reports. Each test works in its own temporary root, where the repository, its worktree or the
 * origin of its submodule lie side by side.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { makeFolderOutsideGit, repositoryHolding } from "./repository.ts";

let root: string;
beforeEach(async () => {
  // Git reports the top of a repository with links resolved, while repositoryHolding keeps the
  // path as given. Without realpath, the two would differ where the temporary folder is reached
  // through a link.
  root = await realpath(await mkdtemp(join(tmpdir(), "repository-")));
});
afterEach(() => rm(root, { recursive: true, force: true }));

function git(folder: string, ...args: string[]): string {
  // The name and address let commits work without any settings of the user. Git by default refuses
  // to fetch a submodule from a local path, hence the last setting.
  const settings = ["user.name=A", "user.email=a@b.example", "protocol.file.allow=always"];
  return execFileSync("git", [...settings.flatMap((one) => ["-c", one]), ...args], {
    cwd: folder,
    encoding: "utf8",
    stdio: ["ignore", "pipe", "ignore"],
  });
}

/** Makes a repository, and returns one of its kinds of folders. */
const places: Record<string, (repository: string) => Promise<string>> = {
  "the top of a repository": async (repository) => repository,
  "a folder in a repository": async (repository) => {
    // In Git's patterns, brackets stand for a set of characters. The ignore file lies inside the
    // folder and doesn't name it, so nothing needs escaping.
    await mkdir(join(repository, "letters [old]"));
    return join(repository, "letters [old]");
  },
  "a worktree": async (repository) => {
    git(repository, "worktree", "add", "-q", "../worktree");
    return join(root, "worktree");
  },
  "a submodule": async (repository) => {
    git(root, "clone", "-q", repository, "origin");
    git(repository, "submodule", "--quiet", "add", "../origin", "module");
    // Without this commit, the new module itself would show up in the status that must be empty
    // below.
    git(repository, "commit", "-qm", "With a module");
    return join(repository, "module");
  },
};

it.each(Object.entries(places))("keeps files out of git in %s", async (_, make) => {
  const repository = join(root, "repository");
  await mkdir(repository);
  git(repository, "init", "-q");
  await writeFile(join(repository, "team.txt"), "Ours");
  git(repository, "add", "-A");
  git(repository, "commit", "-qm", "First");

  const folder = await make(repository);
  expect(await repositoryHolding(folder)).toBe(git(folder, "rev-parse", "--show-toplevel").trim());
  await makeFolderOutsideGit(join(folder, ".own/files"));
  await writeFile(join(folder, ".own/files/secret.txt"), "Secret");
  // The outer repository is asked too, as it would report a submodule that holds untracked files.
  for (const looked of [folder, repository]) expect(git(looked, "status", "--porcelain")).toBe("");
  // Git refuses to remove a worktree with untracked files, so this also fails unless the secret
  // counts as ignored.
  if (folder.endsWith("worktree")) git(repository, "worktree", "remove", "../worktree");
});

it("hides the folder in a repository that is made later, and leaves what was committed", async () => {
  await makeFolderOutsideGit(join(root, "own"));
  await writeFile(join(root, "own/secret.txt"), "Secret");
  git(root, "init", "-q");
  git(root, "add", "-A");
  expect(git(root, "status", "--porcelain")).toBe("");

  git(root, "add", "-f", "own/secret.txt");
  git(root, "commit", "-qm", "On purpose");
  // The second call finds both ignore files in place and leaves them as they are.
  await makeFolderOutsideGit(join(root, "own"));
  expect(git(root, "ls-files")).toBe("own/secret.txt\n");
  expect(git(root, "status", "--porcelain")).toBe("");
});
