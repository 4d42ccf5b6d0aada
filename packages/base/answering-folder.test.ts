/*
 * Puts questions about real folders, links and files in a temporary folder and compares the
 * answers with the paths just made there. The last tests find this process's shells through
 * Linux's /proc and stop, resume or end them by signal, which looks to the asking code like a
 * drive that hangs. They need a single shell at the start, so that the signal hits the one that
 * gets the question.
 */
import {
  lchownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { askFolder, realFolder, untilFolderAnswers } from "./answering-folder.ts";

/**
 * The system's temporary folder may itself lie behind a link, while the answers are real paths.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), "answers-")));
const inFolder = (name: string) => join(folder, name);

test("finds the real path of whatever can be entered", async () => {
  // Quotes, a dollar sign, a backslash, a line break and outer spaces must pass through the shell
  // unchanged.
  for (const name of ["plain", " 'quoted' \\ $HOME ", "two\nlines", "Größe"]) mkdirSync(inFolder(name));
  symlinkSync(inFolder("plain"), inFolder("link"));
  symlinkSync(inFolder("nothing"), inFolder("dangling"));
  writeFileSync(inFolder("file"), "");
  const cases = [
    ["plain", inFolder("plain")],
    ["link", inFolder("plain")],
    [" 'quoted' \\ $HOME ", inFolder(" 'quoted' \\ $HOME ")],
    ["two\nlines", inFolder("two\nlines")],
    ["Größe", inFolder("Größe")],
    ["dangling", undefined],
    ["file", undefined],
    ["missing", undefined],
  ] as const;
  const answers = await Promise.all(cases.map(([name]) => askFolder(inFolder(name))));
  expect(answers).toEqual(cases.map(([, realPath]) => ({ isSilent: false, realPath })));
  expect(await realFolder(inFolder("missing"))).toBe(inFolder("missing"));
  expect(await askFolder("/")).toEqual({ isSilent: false, realPath: "/" });
});

// Only the administrator can make links of others.
test.runIf(process.getuid?.() === 0)(
  "follows no link of another user, wherever it is on the way",
  async () => {
    mkdirSync(inFolder("home/inner"), { recursive: true });
    const links = {
      theirs: "home",
      own: inFolder("home"),
      round: "own/../own/inner",
      through: "./theirs/inner",
    };
    for (const [name, target] of Object.entries(links)) symlinkSync(target, inFolder(name));
    // Changes the owner of the link itself, not of the folder it leads to.
    lchownSync(inFolder("theirs"), 1234, 1234);
    for (const [name, place] of [
      ["own/inner", "home/inner"],
      ["round", "home/inner"],
    ] as const)
      expect((await askFolder(inFolder(name))).realPath).toBe(inFolder(place));
    // The same link is named whether it ends the path, lies on the way or is reached through one's
    // own link.
    for (const name of ["theirs", "theirs/inner", "through"]) {
      const answer = { isSilent: false, realPath: undefined, foreignLink: inFolder("theirs") };
      expect(await askFolder(inFolder(name))).toEqual(answer);
      expect(await realFolder(inFolder(name))).toBe(inFolder(name));
    }
  },
);

describe.runIf(process.platform === "linux")("a shell that gets no answer", () => {
  test("counts as a silent drive until it does, and holds up nobody else", async () => {
    const shell = await onlyShell();
    process.kill(shell, "SIGSTOP");
    expect((await askFolder(folder, 50)).isSilent).toBe(true);
    const before = performance.now();
    // The first question is still open and its 50 ms are used up, so this returns without a
    // further wait.
    expect((await askFolder(folder, 50)).isSilent).toBe(true);
    expect((await askFolder(inFolder(".."))).isSilent).toBe(false);
    // Joins the open question, which the stopped shell can answer once it resumes.
    const late = untilFolderAnswers(folder);
    process.kill(shell, "SIGCONT");
    expect((await late).realPath).toBe(folder);
    expect((await askFolder(folder)).isSilent).toBe(false);
    expect(performance.now() - before).toBeLessThan(15_000);
  });

  test("is replaced when somebody ends it", async () => {
    const shell = await onlyShell();
    process.kill(shell, "SIGSTOP");
    const answer = untilFolderAnswers(folder);
    process.kill(shell, "SIGKILL");
    expect((await answer).realPath).toBe(folder);
  });
});

/** Ends those that wait, so that the next question goes to a single one. */
async function onlyShell(): Promise<number> {
  for (const pid of shells()) process.kill(pid, "SIGKILL");
  for (;;) {
    // Unlike askFolder, this doesn't settle for an answer kept from the last 50 ms, so a shell has
    // to work.
    await untilFolderAnswers("/");
    const [shell, ...others] = shells();
    if (shell !== undefined && others.length === 0) return shell;
  }
}

function shells(): number[] {
  const read = (path: string) => {
    try {
      return readFileSync(path, "latin1");
    } catch {
      // A process may end between the listing and the read. Empty text passes neither filter.
      return "";
    }
  };
  // The parent's id is the second field after the program's name, which may itself hold spaces and
  // brackets: "812 (sh) S 700 812" leaves "S 700 812", hence 700. Names that aren't numbers become
  // NaN and drop out, as no such path exists.
  return readdirSync("/proc")
    .map(Number)
    .filter((pid) => read(`/proc/${pid}/stat`).split(") ").at(-1)?.split(" ")[1] === String(process.pid))
    .filter((pid) => read(`/proc/${pid}/cmdline`).includes("read -r line"));
}
