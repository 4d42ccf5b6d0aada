import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../tests/support/server.ts";
import { addShellPath } from "./shell-path.ts";

const RC = 'echo "PATH=$PATH"; export PATH="$HOME/own/bin:$PATH"; alias env=false\n';

test.each([
  ["from a menu the shell's programs come first", RC, false, /^HOME\/own\/bin:.*\/mine/],
  ["in a terminal its own do", RC, true, /^\/mine:\/usr\/bin:\/bin:.*HOME\/own\/bin/],
  ["a shell that asks something is not waited for", `${RC}sleep 60`, false, /^\/mine:\/usr\/bin:\/bin$/],
  ["nor a program that it leaves", `${RC}setsid sleep 10 & exit`, false, /^\/mine:\/usr\/bin:\/bin$/],
])("%s", async (_case, rc, isInTerminal, expected) => {
  const home = await temporaryFolder();
  await writeFile(join(home, ".bashrc"), rc);
  const env: NodeJS.ProcessEnv = { HOME: home, SHELL: "/bin/bash", PATH: "/mine:/usr/bin:/bin" };
  await addShellPath(env, isInTerminal);
  expect(env.PATH?.replaceAll(home, "HOME")).toMatch(expected);
});

test("without a shell nothing changes", async () => {
  const home = await temporaryFolder();
  await mkdir(join(home, "bin"));
  for (const SHELL of [undefined, "/usr/sbin/nologin", join(home, "bin")]) {
    const env: NodeJS.ProcessEnv = { HOME: home, SHELL, PATH: "/usr/bin:/bin" };
    await addShellPath(env, false);
    expect(env.PATH).toBe("/usr/bin:/bin");
  }
});
