/*
 * Starts a real bash whose home is a temporary folder, with the `.bashrc` that each test writes.
 * The search path goes into an `env` object of the test's own, so the process's environment stays
 * as it is. The file `shell-path` in that home carries the answer from one call of `add` to the
 * next, which is how a test plays a later start.
 */
import { execFile } from "node:child_process";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../tests/support/server.ts";
import { until } from "../../../tests/support/until.ts";
import { addShellPath } from "./shell-path.ts";

const PATH = "/mine:/usr/bin:/bin";
/**
 * The echoed line looks like the answer but ends with a newline, not with a null character. The
 * alias would break a plain `env`, which is why the shell is told `command env`.
 */
const RC = 'echo "PATH=$PATH"; export PATH="$HOME/own/bin:$PATH"; alias env=false\n';
/** Goes on until the test is over. */
const ASKING = 'while [ -d "$HOME" ]; do sleep 1; done; exit';

// In the last two cases no answer comes within the first wait of five seconds, so the path stays
// as it was.
test.each([
  ["from a menu the shell's programs come first", RC, false, /^HOME\/own\/bin:.*\/mine/],
  ["in a terminal its own do", RC, true, /^\/mine:\/usr\/bin:\/bin:.*HOME\/own\/bin/],
  ["a shell that asks something is not waited for", `${RC}${ASKING}`, false, /^\/mine:\/usr\/bin:\/bin$/],
  ["nor a program that it leaves", `${RC}setsid sleep 10 & exit`, false, /^\/mine:\/usr\/bin:\/bin$/],
])("%s", async (_case, rc, isInTerminal, expected) => {
  const { home, env, add } = await start(rc);
  await add(isInTerminal);
  expect(env.PATH?.replaceAll(home, "HOME")).toMatch(expected);
});

test("only the first start waits for the shell, and later ones begin with what it said last", async () => {
  const { home, env, add } = await start('PATH="$HOME/old:$PATH"\n');
  await add();
  const rc = 'read < "$HOME/gate"; PATH="$HOME/new:$PATH"\n';
  await writeFile(join(home, ".bashrc"), rc);
  // Reading from a named pipe blocks until someone writes to it, so the test decides when the
  // shell answers.
  await promisify(execFile)("mkfifo", [join(home, "gate")]);
  // The first call has put the old folder into `env`. Without this reset, finding it there again
  // would prove nothing.
  env.PATH = PATH;
  const { asked } = await add();
  expect(env.PATH).toMatch(`${home}/old:`);
  await writeFile(join(home, "gate"), "open\n");
  await asked;
  expect(env.PATH).toMatch(`${home}/new:`);
});

test("a shell that needs a minute is heard, though the first start has gone on without it", async () => {
  const { home, env, add } = await start('read < "$HOME/gate"; PATH="$HOME/late:$PATH"\n');
  await promisify(execFile)("mkfifo", [join(home, "gate")]);
  stopClock();
  const starting = add();
  // One limits the shell's time, the other one the start's.
  await until("both timers run", () => vi.getTimerCount() === 2);
  vi.advanceTimersByTime(5_000);
  const { asked } = await starting;
  expect(env.PATH).toBe(PATH);
  // The next start doesn't wait either, though this one may end before the shell has answered.
  expect(await readFile(join(home, "shell-path"), "utf8")).toBe("");
  // That makes 65 seconds in all, still within the shell's limit of 120.
  vi.advanceTimersByTime(60_000);
  await writeFile(join(home, "gate"), "open\n");
  await asked;
  expect(env.PATH).toMatch(`${home}/late:`);
  expect(await readFile(join(home, "shell-path"), "utf8")).toMatch(`${home}/late:`);
});

test("a shell that prints without end is given up before its time is over", async () => {
  const { env, add } = await start("yes\n");
  stopClock();
  // No timer can fire here, so this returns only because the length of the output ends the
  // reading.
  await (await add()).asked;
  expect(env.PATH).toBe(PATH);
});

function stopClock() {
  // Only these two are faked, as the shell and the files need the rest of the event loop to go on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
}

async function start(rc: string) {
  const home = await temporaryFolder();
  await writeFile(join(home, ".bashrc"), rc);
  const env: NodeJS.ProcessEnv = { HOME: home, SHELL: "/bin/bash", PATH };
  const add = (isInTerminal = false) => addShellPath(join(home, "shell-path"), env, isInTerminal);
  return { home, env, add };
}

test("without a shell nothing changes", async () => {
  const home = await temporaryFolder();
  await mkdir(join(home, "bin"));
  for (const SHELL of [undefined, "/usr/sbin/nologin", join(home, "bin")]) {
    const env: NodeJS.ProcessEnv = { HOME: home, SHELL, PATH: "/usr/bin:/bin" };
    await addShellPath(join(home, "shell-path"), env, false);
    expect(env.PATH).toBe("/usr/bin:/bin");
  }
});
