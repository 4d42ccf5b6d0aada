// Tests the single file of an installed app, with a small script instead of the app.
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { appendFile, mkdir, readdir, readFile, rename, rm, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder, until } from "./support/server.ts";

/** Prints its place and its arguments, and then runs until its input ends. */
const APP = `#!/bin/sh\necho "$APPIMAGE|$*"\nexec cat`;

/**
 * Lays the version out as `home/1/resources/…` and has the build script turn that folder into the
 * file `home/app 1`, whose name holds a space on purpose of the path checks. The script's path is
 * relative, so the tests must run from the folder that holds `scripts`. A failing script makes
 * execFileSync throw.
 */
async function pack(home: string, version: string, program = APP): Promise<string> {
  const folder = join(home, version);
  await mkdir(join(folder, "resources"), { recursive: true });
  await writeFile(join(folder, "resources/node"), program, { mode: 0o755 });
  await writeFile(join(folder, "resources/version"), version);
  const file = join(home, `app ${version}`);
  execFileSync(process.execPath, ["scripts/one-file.mjs", folder, file]);
  return file;
}

/** Stands in for the program that shows boxes: a real one would wait for somebody's click. */
async function writeZenity(home: string, program: string): Promise<void> {
  await mkdir(join(home, "bin"));
  await writeFile(join(home, "bin/zenity"), `#!/bin/sh\n${program}`, { mode: 0o755 });
}

function run(home: string, file: string, ...args: string[]): ChildProcess {
  // This environment replaces the inherited one: `home/bin` comes first, so a zenity written there
  // is found before a real one, and HOME moves the cache into the temporary folder. Node refuses
  // to start with an unknown option in NODE_OPTIONS.
  const child = spawn(file, args, {
    env: { PATH: `${home}/bin:${process.env.PATH}`, HOME: home, DISPLAY: ":0", NODE_OPTIONS: "--unknown" },
    stdio: ["pipe", "pipe", "ignore"],
  });
  onTestFinished(() => void child.kill("SIGKILL"));
  return child;
}

async function firstLine({ stdout }: ChildProcess): Promise<string> {
  // Takes the first chunk, not strictly a line. Leaving the loop destroys stdout, so this works
  // once per child.
  for await (const text of stdout ?? []) return String(text).trim();
  return "";
}

async function end(child: ChildProcess): Promise<unknown> {
  // Listen before closing the input, or a quick exit could be missed. The child must still be
  // running when this is called.
  const exit = once(child, "exit");
  child.stdin?.end();
  return (await exit)[0];
}

test("starts as often as it is asked to, and clears away what nobody runs any more", async () => {
  const home = await temporaryFolder();
  const unpacked = join(home, ".cache/velmora/unpacked");
  // Rejects if a folder has no version file, so a leftover `half.new` would fail the test here.
  const versions = async () => {
    const folders = (await readdir(unpacked)).map((name) => join(unpacked, name, "resources/version"));
    return (await Promise.all(folders.map((path) => readFile(path, "utf8")))).sort();
  };
  const [one, two, three] = [await pack(home, "1"), await pack(home, "2"), await pack(home, "3")];
  const starts = [run(home, one, "a b", "c"), run(home, one)];
  const said = await Promise.all(starts.map(firstLine));
  expect(said[0]).toMatch(new RegExp(`^${one}\\|${unpacked}/\\w+/resources/dist/tidewell-desktop.js a b c$`));
  // The rest of a start that was killed while it unpacked.
  await mkdir(join(unpacked, "half.new/resources"), { recursive: true });
  // Both starts of version 1 still wait for input, so their folder has to stay while `half.new`
  // goes.
  expect(await end(run(home, two, "--unpack"))).toBe(0);
  expect(await versions()).toEqual(["1", "2"]);
  expect(await Promise.all(starts.map(end))).toEqual([0, 0]);
  expect(await end(run(home, three, "--unpack"))).toBe(0);
  expect(await versions()).toEqual(["3"]);
});

test("a damaged file unpacks nothing, and says so", async () => {
  const home = await temporaryFolder();
  await writeZenity(home, 'echo "$*" >"$HOME/said"');
  const file = await pack(home, "1");
  const { length } = await readFile(file);
  // Cut 20 bytes and put 20 zeros back: the length stays right, so only a look at the content can
  // tell the damage.
  await truncate(file, length - 20);
  await appendFile(file, Buffer.alloc(20));
  expect(await end(run(home, file))).toBe(1);
  expect(await readFile(join(home, "said"), "utf8")).toContain(`get ${file} anew: it is damaged`);
  expect(await readdir(join(home, ".cache/velmora/unpacked"))).toEqual([]);
});

test("starts while a box tells of a damaged file, and knows its own place and whose options are whose", async () => {
  const home = await temporaryFolder();
  await writeZenity(home, "exec sleep 60");
  const damaged = await pack(home, "1");
  await truncate(damaged, (await readFile(damaged)).length - 20);
  const told = run(home, damaged);
  // The cache folder doesn't exist at first, which counts as empty.
  await until(async () => (await readdir(join(home, ".cache/velmora/unpacked")).catch(() => [])).length > 0);
  // Descriptor 7 has to be open on the app's file, because its link in /proc follows a rename.
  // `read go` holds the script until the test has moved the file.
  const tell = 'echo "$NODE_OPTIONS|$TIDEWELL_NODE_OPTIONS"; read go; readlink /proc/$$/fd/7';
  const program = `#!/bin/sh\ncase "$1" in */tidewell-desktop.js) ${tell};; esac`;
  const app = run(home, await pack(home, "2", program));
  let said = "";
  app.stdout?.on("data", (text) => {
    said += text;
  });
  await until(() => said === "|--unknown\n");
  // Null means that the damaged start hasn't exited: its box is still open while version 2 runs.
  expect(told.exitCode).toBe(null);
  await rename(join(home, "app 2"), join(home, "moved"));
  app.stdin?.end("\n");
  await until(() => said.endsWith(`${join(home, "moved")}\n`));
});

test("unpacks itself again when files were taken out of the cache", async () => {
  const home = await temporaryFolder();
  const file = await pack(home, "1");
  expect(await end(run(home, file))).toBe(0);
  // The name is read once and used after the repair too, so the repaired version must land in the
  // same folder.
  const [folder = ""] = await readdir(join(home, ".cache/velmora/unpacked"));
  const resources = join(home, ".cache/velmora/unpacked", folder, "resources");
  await truncate(join(resources, "version"));
  expect(await end(run(home, file))).toBe(0);
  expect(await readFile(join(resources, "version"), "utf8")).toBe("1");
  await rm(join(resources, "node"));
  expect(await end(run(home, file))).toBe(0);
});

// Both programs pack without trouble and fail only when run, so `--unpack` has to try the new
// version before it keeps it.
test.each([
  ["for another computer", "\x7fELF of another processor"],
  ["whose first part doesn't load", `#!/bin/sh\ncase "$1" in */begin-*.js) exit 1; esac`],
])("a version %s is no update", async (_fault, program) => {
  const home = await temporaryFolder();
  const file = await pack(home, "1", program);
  expect(await end(run(home, file, "--unpack"))).toBe(1);
  expect(await readdir(join(home, ".cache/velmora/unpacked"))).toEqual([]);
});
