import { execFileSync } from "node:child_process";
import { mkdir, readFile, rm, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { addCopy } from "../../engine/calls/kept-copies.ts";

const OPEN = fileURLToPath(new URL("programs/xdg-open", import.meta.url));

test("of an attached file, the person's own is opened, unless the agent has changed its copy", async () => {
  const home = await temporaryFolder();
  vi.stubEnv("HOME", home);
  const bin = join(home, "bin");
  const opened = join(home, "opened");
  const original = join(home, "the form.odt");
  await mkdir(bin);
  await writeFile(join(bin, "xdg-open"), `#!/bin/sh\nprintf %s "$1" > "${opened}"\n`, { mode: 0o755 });
  await writeFile(original, "Name:");
  const copy = await addCopy(home, {
    name: "the form.odt",
    bring: (path) => writeFile(path, "Name:"),
    original,
  });
  const open = async (path: string) => {
    execFileSync(OPEN, [path], { env: { PATH: `${bin}:${process.env.PATH}` } });
    return readFile(opened, "utf8");
  };
  expect(await open(copy)).toBe(original);
  await writeFile(copy, "Name: Ada");
  expect(await open(copy)).toBe(copy);
  await utimes(original, new Date(), new Date(Date.now() + 5000));
  expect(await open(copy)).toBe(original);
  await rm(original);
  expect(await open(copy)).toBe(copy);
});
