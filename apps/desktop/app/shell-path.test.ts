import { execFile } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../tests/support/server.ts";
import { addShellPath } from "./shell-path.ts";

const PATH = "/mine:/usr/bin:/bin";
const RC = 'echo "PATH=$PATH"; export PATH="$HOME/own/bin:$PATH"; alias env=false\n';

test.each([
  ["from a menu the shell's programs come first", RC, false, /^HOME\/own\/bin:.*\/mine/],
  ["in a terminal its own do", RC, true, /^\/mine:\/usr\/bin:\/bin:.*HOME\/own\/bin/],
  ["a shell that asks something is not waited for", `${RC}sleep 60`, false, /^\/mine:\/usr\/bin:\/bin$/],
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
  await promisify(execFile)("mkfifo", [join(home, "gate")]);
  env.PATH = PATH;
  const { asked } = await add();
  expect(env.PATH).toMatch(`${home}/old:`);
  await writeFile(join(home, "gate"), "open\n");
  await asked;
  expect(env.PATH).toMatch(`${home}/new:`);
});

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
