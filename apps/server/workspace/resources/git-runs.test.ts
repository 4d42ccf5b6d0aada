/*
 * Puts a shell script named git first on PATH and checks that each caller gets its own output or
 * exit code, even when a shell is killed midway.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { runGit } from "./git-runs.ts";

const GIT = `#!/bin/sh
case "$1" in
  tell) printf '%s\\0\\n%s' "$PWD" "$GIT_NOTE" ;;
  refuse) exit 128 ;;
  end) [ "$(cat /proc/$PPID/comm)" = sh ] && kill $PPID; echo alone ;;
esac
`;

it("answers each of many runs by itself, also when one of them takes the shell along", async () => {
  const home = await temporaryFolder();
  // Unquoted, the apostrophe, space and dollar sign would break the shell's command line.
  const folder = join(home, "it's $HOME");
  await mkdir(folder);
  await writeFile(join(home, "git"), GIT, { mode: 0o755 });
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("PATH", `${home}:${process.env.PATH}`);
  const say = (place: string, ...args: string[]) =>
    runGit(place, args, { GIT_NOTE: "a 'b'" }).catch(({ code }) => code);
  const kinds = () => [say(folder, "tell"), say(folder, "refuse"), say(folder, "end"), say(folder, "tell")];
  const told = `${folder}\0\na 'b'`;
  // 32 runs make four shells of 8; each dies at its third run, so two are answered there and six
  // start alone.
  const answers = await Promise.all(Array.from({ length: 8 }, kinds).flat());
  expect(new Set(answers.map(String))).toEqual(new Set([told, "128", "alone\n"]));
  expect(answers.slice(0, 4)).toEqual([told, 128, "alone\n", told]);
  // Without git, or without the folder, there is no repository.
  vi.stubEnv("PATH", "/bin/nowhere");
  // A single run skips the shell, so this code comes from starting git directly.
  expect(await say(folder, "tell")).toBe("ENOENT");
});
