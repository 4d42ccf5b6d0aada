/*
 * Runs the programs that take the place of xdg-open and LibreOffice in a real shell, and checks
 * when the search path leads to them. Each test gets a temporary home whose "bin" folder comes
 * first in PATH, so scripts written there stand in for the system's programs. The module under
 * test looks for programs once, while it loads. So the modules are reset before each test, and the
 * import waits until the test has installed its scripts.
 */
import { spawnSync } from "node:child_process";
import { mkdir, readdir, readFile, rm, utimes, writeFile } from "node:fs/promises";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";
import { asText } from "@tidewell/base/values.ts";
import { beforeEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { addCopy } from "../../engine/calls/kept-copies.ts";

const PROGRAMS = fileURLToPath(new URL("programs", import.meta.url));
let home = "";

beforeEach(async () => {
  home = await temporaryFolder();
  await mkdir(join(home, "bin"));
  vi.stubEnv("HOME", home);
  vi.stubEnv("PATH", [join(home, "bin"), process.env.PATH].join(delimiter));
  vi.resetModules();
});

/** Puts a program before the system's of that name. */
const install = (name: string, script: string) =>
  writeFile(join(home, "bin", name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });

/** Returns the search path that the agent's commands get. */
async function searchPath(): Promise<string | undefined> {
  const { commandEnvironment } = await import("./command-environment.ts");
  // If LibreOffice isn't replaced, the variables hold no PATH, and the one of this process stays
  // in force.
  return asText(commandEnvironment().PATH) || process.env.PATH;
}

function run(line: string): { said: string; status: number | null } {
  const { stdout, stderr, status } = spawnSync("/bin/sh", ["-c", line], { cwd: home, encoding: "utf8" });
  // With both streams joined, an exact comparison also shows that nothing was written to the error
  // stream.
  return { said: stdout + stderr, status };
}

test("of an attached file, only the person's own is opened, unless the agent has changed its copy", async () => {
  const original = join(home, "the form.odt");
  await install("xdg-open", `printf %s "$1" >"${home}/opened"`);
  await writeFile(original, "Name:");
  const copy = await addCopy(home, {
    name: "the form.odt",
    bring: (path) => writeFile(path, "Name:"),
    original,
  });
  /** Returns the path that the system gets. */
  const open = async (path: string) => {
    // Without this, the record of an earlier call could be taken for the result of this one. If a
    // call succeeds but opens nothing, reading the missing record fails the test.
    await rm(join(home, "opened"), { force: true });
    const { said, status } = run(`"${PROGRAMS}/opening/xdg-open" "${path}"`);
    return status ? said : readFile(join(home, "opened"), "utf8");
  };
  expect(await open(copy)).toBe(original);
  expect(await open(original)).toBe(original);
  expect(await open("https://example.com/copy")).toBe("https://example.com/copy");
  await writeFile(copy, "Name: Ada");
  expect(await open(copy)).toContain("nothing was opened");
  // The original's time is now five seconds ahead of the clock, and so later than that of the
  // changed copy. The original is opened again, although the two texts still differ.
  await utimes(original, new Date(), new Date(Date.now() + 5000));
  expect(await open(copy)).toBe(original);
  await rm(original);
  expect(await open(copy)).toContain("nothing was opened");
});

/** Makes a document of each text, in the last folder that is named, as LibreOffice does. */
const OFFICE = `
folder=.
for word; do
  [ "$before" = --outdir ] && folder=$word
  before=$word
done
for word; do
  name=\${word##*/}
  if [ -f "$word" ]; then mkdir -p "$folder"; { echo made of; cat "$word"; } >"$folder/\${name%.*}.docx"; fi
done
echo "$#"`;

test.each(["soffice", "libreoffice"])("%s replaces only documents that nobody has changed", async (name) => {
  await install(name, OFFICE);
  vi.stubEnv("PATH", await searchPath());
  const text = (file: string) => readFile(join(home, file), "utf8");
  const convert = `${name} --headless --convert-to "docx:MS Word 2007 XML" *.rtf`;
  await writeFile(join(home, "Tom & Ada's.rtf"), "one");
  expect(run(convert)).toEqual({ said: "4\n", status: 0 });
  await writeFile(join(home, "Tom & Ada's.rtf"), "two");
  expect(run(convert).status).toBe(0);
  expect(await text("Tom & Ada's.docx")).toBe("made of\ntwo");

  // LibreOffice puts a lock file of this form beside a document while somebody has it open.
  await writeFile(join(home, ".~lock.Tom & Ada's.docx#"), "");
  expect(run(convert)).toMatchObject({ said: expect.stringContaining("has it open"), status: 1 });
  await rm(join(home, ".~lock.Tom & Ada's.docx#"));
  await writeFile(join(home, "Tom & Ada's.docx"), "changed by the person");
  expect(run(convert)).toMatchObject({ said: expect.stringContaining("may have changed it"), status: 1 });
  expect(await text("Tom & Ada's.docx")).toBe("changed by the person");

  // Here the source is open, not the result: the conversion still succeeds, but the output has a
  // hint for the agent.
  await writeFile(join(home, ".~lock.Tom & Ada's.rtf#"), "");
  expect(run(`${name} --convert-to docx --outdir new/folder *.rtf`)).toMatchObject({
    said: expect.stringContaining("tell them"),
    status: 0,
  });
  expect(await readdir(join(home, "new/folder"))).toEqual(["Tom & Ada's.docx"]);
  // A call that converts nothing goes through with its single argument, and without the hint,
  // although the lock file is still there.
  expect(run(`${name} --version`)).toEqual({ said: "1\n", status: 0 });
});

test("nothing takes the place of a missing LibreOffice, until the person installs it", async () => {
  let isInstalled = false;
  // The office's fixed place is looked up with existsSync, so an installation on the machine that
  // runs the test would otherwise decide the result.
  vi.doMock("node:fs", async (original) => ({
    ...(await original<object>()),
    existsSync: () => isInstalled,
  }));
  // PATH is about to hold only this folder. Without a sha256sum in it, LibreOffice would not be
  // replaced even after its installation.
  await install("sha256sum", "");
  vi.stubEnv("PATH", join(home, "bin"));
  expect(await searchPath()).toBe(join(home, "bin"));
  // The module isn't loaded again. It still remembers that no office was there at the start, but
  // asks existsSync at each call.
  isInstalled = true;
  expect(await searchPath()).toContain("converting");
});
