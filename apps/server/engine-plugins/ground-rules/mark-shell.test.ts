/*
 * Starts the program that MarkShell writes and checks both of its ways: with the variable set it
 * hands the line to the real shell, without it the line comes back as a mark. The settings path in
 * each test's fresh folder decides where the program goes. Two tests mount a file system over that
 * folder, to force the search for a spare place.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { markLine } from "@tidewell/types/marked-line.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { HAS_DRIVES } from "../../../../tests/support/drive.ts";
import { MarkShell, whyNoCommandRuns } from "./mark-shell.ts";

let folder = "";

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "shells-"));
  vi.stubEnv("OPENCODE_CONFIG", join(folder, "engine.json"));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test("a mark comes back as it was; the agent's commands get the shell of the settings", () => {
  // The variable is set if the server was started in a terminal of the app.
  vi.stubEnv("TIDEWELL_SHELL", "/bin/sh");
  const config = { shell: "/bin/sh" };
  const shell = new MarkShell();
  shell.configure(config);
  expect(config.shell).toBe(join(folder, "shells/sh"));
  // The environment is read at each call, after configure has deleted the inherited variable. So a
  // call without shell.environment() counts as a mark.
  const run = (line: string, env: object = {}) =>
    execFileSync(config.shell, ["-c", line], { env: { ...process.env, ...env }, encoding: "utf8" });
  expect(run("echo $0 %s \\n ü\n\n")).toBe("!`echo $0 %s \\n ü\n\n`");
  // The brackets are empty because the program unsets the variable before it starts the real
  // shell.
  expect(run('echo "[$TIDEWELL_SHELL]"', shell.environment())).toBe("[]\n");
  // The line has " :;" in it twice. The program cuts only up to the first one, which ends the
  // mark, so both of these survive.
  expect(run(markLine("<<E cat; echo $0 :; $LINENO\n :;\nE", "0f"), shell.environment())).toBe(
    " :;\n/bin/sh :\n",
  );

  // An engine may hand over the same settings twice.
  vi.stubEnv("SHELL", "/bin/sh");
  // config.shell now names the program itself. Taken for the real shell, it would be handed its
  // own lines, so configure must skip it and go on to SHELL.
  shell.configure(config);
  expect([config.shell, shell.path]).toEqual([join(folder, "shells/sh"), "/bin/sh"]);
});

test.each(["/nowhere/zsh", "/bin/false", "/usr/sbin/nologin"])("%s gives way to a real shell", (missing) => {
  vi.stubEnv("SHELL", missing);
  const shell = new MarkShell();
  shell.configure({ shell: "fish-that-is-missing" });
  expect(shell.path).toMatch(/\/bash$|\/sh$/);
});

test.runIf(HAS_DRIVES)("commands run where neither home nor temporary folder allows a program", () => {
  vi.stubEnv("SHELL", "/bin/sh");
  // Made before TMPDIR changes, so this folder lies outside the mount and can hold programs.
  const spares = mkdtempSync(join(tmpdir(), "spares-"));
  vi.stubEnv("XDG_RUNTIME_DIR", spares);
  vi.stubEnv("TMPDIR", folder);
  execFileSync("mount", ["-t", "tmpfs", "-o", "noexec", "tmpfs", folder]);
  try {
    // The server only asks, and leaves nothing there.
    expect([whyNoCommandRuns(join(folder, "engine.json")), readdirSync(spares)]).toEqual([undefined, []]);
    const config = { shell: "" };
    const shell = new MarkShell();
    // The second round finds the spare program in config.shell, and must recognise it by its
    // folder as the app's own.
    for (let reload = 0; reload < 2; reload++) shell.configure(config);
    expect(shell.path).toBe("/bin/sh");
    const env: object = { ...process.env, ...shell.environment() };
    expect(execFileSync(config.shell, ["-c", "echo run"], { env: { ...env }, encoding: "utf8" })).toBe(
      "run\n",
    );
  } finally {
    // Unmount before afterEach removes the folder, as a mount point can't be deleted.
    execFileSync("umount", [folder]);
    rmSync(spares, { recursive: true });
  }
});

test.runIf(HAS_DRIVES)("a full disk keeps neither the server nor a command from starting", () => {
  vi.stubEnv("SHELL", "/bin/sh");
  execFileSync("mount", ["-t", "tmpfs", "-o", "size=4k,nr_inodes=2", "tmpfs", folder]);
  try {
    // The root of the mount takes one of the two inodes and this file the other, so no "shells"
    // folder can be made.
    writeFileSync(join(folder, "filling"), "");
    expect(whyNoCommandRuns(join(folder, "engine.json"))).toBeUndefined();
    const config = { shell: "" };
    new MarkShell().configure(config);
    expect(execFileSync(config.shell, ["-c", "a mark"], { encoding: "utf8" })).toBe("!`a mark`");
    rmSync(dirname(config.shell), { recursive: true });
  } finally {
    execFileSync("umount", [folder]);
  }
});
