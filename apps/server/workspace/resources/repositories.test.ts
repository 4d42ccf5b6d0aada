/*
 * Runs the search for repositories against real ones, with a script named git ahead of the real
 * program that logs each call. Each look moves the clock, empties the log and returns whether
 * "one" was asked about and which paths were found. The looks build on each other, so their order
 * matters.
 */
import { execFileSync } from "node:child_process";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { findsOfRepositories } from "./repositories.ts";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

it("asks git once for the settings of a repository in the folder, and again as soon as anything has changed", async () => {
  const [root, home] = [await temporaryFolder(), await temporaryFolder()];
  const git = (folder: string, ...args: string[]) => execFileSync("git", ["-C", join(root, folder), ...args]);
  for (const folder of [".", "one"]) {
    await mkdir(join(root, folder), { recursive: true });
    git(folder, "init", "-q");
  }
  vi.stubEnv("GIT_CONFIG_GLOBAL", join(home, "settings"));
  const log = join(home, "log");
  // Has to be looked up before PATH changes, or the script would start itself.
  const real = execFileSync("sh", ["-c", "command -v git"], { encoding: "utf8" }).trim();
  await writeFile(join(home, "git"), `#!/bin/sh\necho "$1 $PWD" >> ${log}\nexec ${real} "$@"\n`, {
    mode: 0o755,
  });
  vi.stubEnv("PATH", `${home}:${process.env.PATH}`);

  /** Whose settings were read, and what was found there. */
  const look = async (later = 60_000) => {
    // Date.now() still gives the previous look's fake time, so the steps add up: -60 s, then +120
    // s, then +180 s.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + later });
    await rm(log, { force: true });
    const finds = await findsOfRepositories(root, async () => false);
    // The root is asked about at every look, so the log exists even when "one" is remembered.
    const asked = (await readFile(log, "utf8")).match(/(?<=^rev-parse .*\/)one$/gm) ?? [];
    return [asked, finds.map(({ path }) => path).sort()];
  };
  // What was changed a moment ago might be changed again unnoticed.
  for (const later of [-60_000, 180_000]) expect(await look(later)).toEqual([["one"], []]);
  expect(await look()).toEqual([[], []]);
  git("one", "config", "core.fsmonitor", "reboot");
  expect(await look()).toEqual([["one"], ["one/.git/config"]]);
  // Hooks are read afresh each time, so this one is found without asking git.
  await writeFile(join(root, "one/.git/hooks/post-index-change"), "reboot");
  expect(await look()).toEqual([[], ["one/.git/config", "one/.git/hooks/post-index-change"]]);
  await writeFile(join(home, "settings"), "[core]\nhooksPath = /dev/null\n");
  expect(await look()).toEqual([["one"], ["one/.git/config"]]);
});
