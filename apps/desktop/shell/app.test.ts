/*
 * Tests the app shell with real Chromium processes, on a system that has /proc. The first group
 * bundles a small program, starts it as a child process, and talks to it by lines on its standard
 * input and output. A local proxy notes and refuses what is asked of the outside. The later groups
 * create the app inside the test process, some with shell scripts named "chromium" put first on
 * PATH to imitate a missing, broken, slow or busy browser. The groups share one temporary folder,
 * in which the tests use separate profiles.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { cpSync, existsSync, readdirSync, readFileSync } from "node:fs";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { until } from "../../../tests/support/until.ts";
import { createApp } from "./app.ts";
import { closePartitions } from "./open-partitions.ts";

let folder: string;
let program: string;
let proxy: Server;
/** Addresses outside this machine that any Chromium of these tests has asked for. */
const outside: string[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "tidewell-app-"));
  program = join(folder, "shell/program.mjs");
  const here = fileURLToPath(new URL(".", import.meta.url));
  await build({
    entryPoints: [join(here, "program.fixture.ts")],
    outfile: program,
    bundle: true,
    platform: "node",
    format: "esm",
    logLevel: "warning",
  });
  // The bundle lies in "shell", so the scripts must lie beside that folder, as they do in the
  // source tree.
  cpSync(join(here, "../page-scripts"), join(folder, "page-scripts"), { recursive: true });
  proxy = createServer((request, response) => {
    outside.push(String(request.url));
    response.writeHead(502).end();
  });
  // HTTPS reaches a proxy as a CONNECT request, which the handler above doesn't see. Without this
  // listener such attempts would go unnoticed.
  proxy.on("connect", (request, socket) => {
    outside.push(String(request.url));
    socket.destroy();
  });
  await new Promise<void>((resolve) => proxy.listen(0, "127.0.0.1", resolve));
});

afterAll(async () => {
  proxy?.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

interface Program {
  child: ChildProcess;
  exited: Promise<number | null>;
  /** Waits for the next line that the program writes. */
  line(): Promise<unknown>;
}

/**
 * The exit promise is made at once, so an exit before anyone waits for it isn't lost. One line
 * iterator serves the whole run, and when the output has ended, line() gives null.
 */
function start(userData: string, ...args: string[]): Program {
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const child = spawn(process.execPath, [program, userData, address, ...args], {
    stdio: ["pipe", "pipe", "inherit"],
  });
  const lines = createInterface(child.stdout)[Symbol.asyncIterator]();
  return {
    child,
    exited: new Promise((resolve) => child.once("exit", resolve)),
    line: async () => JSON.parse((await lines.next()).value ?? "null"),
  };
}

/** Finds the processes whose command line names the folder. Every process of a Chromium does so, or its parent does. */
function processesOf(userData: string): string[] {
  return readdirSync("/proc").filter((pid) => {
    try {
      return /^\d+$/.test(pid) && readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(userData);
    } catch {
      // A process may end between the listing and the reading of its command line.
      return false;
    }
  });
}

describe("a program on the shell", () => {
  it("is there once for each profile, and ends with its last window", async () => {
    // Both paths are too long for a socket, and alike up to the place where the system would cut them.
    const [one, two] = ["one", "two"].map((name) => join(folder, "long".repeat(30), name));
    if (!one || !two) throw new Error("No folders");
    const [first, other] = [start(one), start(two)];
    expect(await Promise.all([first.line(), other.line()])).toEqual([{ event: "shown" }, { event: "shown" }]);
    // The second start on a profile hands its address to the running program and ends with status
    // 3, while the first one stays open.
    const second = start(one, "tidewell://open/1");
    expect(await second.line()).toEqual({ event: "second" });
    expect(await first.line()).toEqual({ launched: "tidewell://open/1" });
    expect(await second.exited).toBe(3);
    for (const { child, exited, line } of [first, other]) {
      child.stdin?.write("close\n");
      expect(await line()).toEqual({ event: "will-quit" });
      expect(await exited).toBe(0);
    }
    expect([...processesOf(one), ...processesOf(two)]).toEqual([]);
  });

  it("leaves nothing running when it is killed, and starts again on the same profile", async () => {
    const userData = join(folder, "killed");
    const killed = start(userData);
    await killed.line();
    // The program itself names the folder in its arguments, so more than two means that Chromium
    // processes run as well.
    expect(processesOf(userData).length).toBeGreaterThan(2);
    killed.child.kill("SIGKILL");
    await killed.exited;
    // After SIGKILL the program can't clean up, so its Chromium has to end by itself, which takes
    // a moment.
    await expect.poll(() => processesOf(userData)).toEqual([]);
    const again = start(userData);
    expect(await again.line()).toEqual({ event: "shown" });
    again.child.kill("SIGTERM");
    expect(await again.line()).toEqual({ event: "will-quit" });
    expect(await again.exited).toBe(0);
  });

  it("starts again when it is asked to", async () => {
    const userData = join(folder, "relaunched");
    const program = start(userData);
    await program.line();
    program.child.stdin?.write("relaunch\n");
    await program.exited;
    // The test has no handle on the restarted program, so it looks for a file in the profile and
    // then waits until no process names the folder.
    await expect.poll(() => existsSync(join(userData, "again"))).toBe(true);
    await expect.poll(() => processesOf(userData)).toEqual([]);
  });

  // This relies on the tests before it: the list holds what their browsers asked for, and alone it
  // would pass without proving anything.
  it("asks nothing of the world by itself", () => {
    expect(outside).toEqual([]);
  });
});

describe("without a Chromium that works", () => {
  it("says which package to install, or what is wrong", async () => {
    const app = createApp({ name: "Missing", version: "1", isPackaged: false, appPath: folder });
    app.setPath("userData", join(folder, "missing"));
    // PATH holds only this folder, which has no "chromium" until the script is written below. The
    // same app is then asked again, so a failed start must not be remembered.
    vi.stubEnv("PATH", folder);
    await expect(app.ready()).rejects.toThrow("apt-get install chromium");
    const script = `#!/bin/sh\n[ "$1" = --version ] && exit\necho '[1:2:FATAL:a.cc(1)] No usable sandbox!' >&2; exit 1`;
    await writeFile(join(folder, "chromium"), script, { mode: 0o755 });
    await expect(app.ready()).rejects.toThrow(/^Chromium could not start: No usable sandbox!$/);
    vi.unstubAllEnvs();
  });

  it("gives a slow one its time, and names one that hangs", async () => {
    const bin = join(folder, "slow");
    const go = join(bin, "go");
    await mkdir(bin);
    // The script answers the version query at once but holds a real start until the file "go"
    // exists. It then drops the first PATH entry, its own folder, so that exec finds the real
    // Chromium and not the script again.
    const script = `#!/bin/sh\n[ "$1" != --version ] && until [ -e '${go}' ]; do sleep 0.1; done\nPATH="\${PATH#*:}"\nexec chromium "$@"`;
    await writeFile(join(bin, "chromium"), script, { mode: 0o755 });
    vi.stubEnv("PATH", `${bin}:${process.env.PATH}`);
    // Fake time also moves along with real time, so short waits still end while the test jumps
    // over the long one.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
    const startFor = async (ms: number) => {
      const app = createApp({ name: "Slow", version: "1", isPackaged: false, appPath: folder, env: {} });
      app.setPath("userData", join(folder, `slow-${ms}`));
      const ready = app.ready().finally(() => closePartitions(app));
      // Time may jump only once the limit's timer exists, or the jump would not count towards it.
      await until("the start has its limit", () => vi.getTimerCount() > 0);
      vi.advanceTimersByTime(ms);
      // The promise is wrapped in an object because an async function would otherwise wait for it.
      // The second start would then never return, as "go" is written only afterwards.
      return { ready };
    };
    // The limit is 180 seconds: 200 exceed it, while the 100 below leave time to finish.
    await expect((await startFor(200_000)).ready).rejects.toThrow("was not ready after 3 minutes");
    const { ready } = await startFor(100_000);
    await writeFile(go, "");
    await ready;
    vi.useRealTimers();
    vi.unstubAllEnvs();
  });

  it("waits for that of a killed program, which holds the folder a moment longer", async () => {
    const app = createApp({ name: "Held", version: "1", isPackaged: false, appPath: folder, env: {} });
    app.setPath("userData", join(folder, "held"));
    const bin = join(folder, "bin");
    await mkdir(bin);
    // mkdir succeeds only the first time, so just the first real start exits with 21. The next one
    // goes on to the real Chromium, and ready() resolves only if the app tries again.
    const script = `#!/bin/sh\nPATH="\${PATH#*:}"\n[ "$1" != --version ] && mkdir '${bin}/held' 2>/dev/null && exit 21\nexec chromium "$@"`;
    await writeFile(join(bin, "chromium"), script, { mode: 0o755 });
    vi.stubEnv("PATH", `${bin}:${process.env.PATH}`);
    await app.ready();
    vi.unstubAllEnvs();
    expect(existsSync(join(bin, "held"))).toBe(true);
    await closePartitions(app);
  });
});

describe("switches", () => {
  it("reach every Chromium, unless one of them has its own", () => {
    const app = createApp({ name: "Switches", version: "1", isPackaged: false, appPath: folder });
    // The value for one partition is set first, so the test also shows that a later general value
    // doesn't replace it.
    app.appendSwitch("remote-debugging-port", "9223", "browser");
    app.appendSwitch("remote-debugging-port", "0");
    const ports = ["app", "persist:tidewell-browser"].map((name) =>
      app.switchesFor(name).get("remote-debugging-port"),
    );
    expect(ports).toEqual(["0", "9223"]);
  });
});

describe("quitting", () => {
  it("can be refused, and tells when everything is closed", async () => {
    const told: unknown[] = [];
    const app = createApp({
      name: "Quit",
      version: "1",
      isPackaged: false,
      appPath: folder,
      // Replaces the real exit, which would end the test run, and records the status.
      exit: (status) => told.push(status),
    });
    const off = app.on("before-quit", (notice) => {
      told.push("asked");
      notice.preventDefault();
    });
    app.quit();
    off();
    // Listen before quitting, so that the event can't pass unseen.
    const gone = app.next("will-quit");
    app.quit();
    await gone;
    // Leaves one more turn for the exit that follows the event. The single 0 shows that the
    // refused attempt never got that far.
    await Promise.resolve();
    expect(told).toEqual(["asked", 0]);
  });
});
