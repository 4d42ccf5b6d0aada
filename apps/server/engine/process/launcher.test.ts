/*
 * Runs the launcher against a development engine, a real process that follows a script from the
 * test, and checks the handle or the error that comes out. Each test passes its script to `start`
 * or `failure`, which make a new home for the engine and then launch it. The engine logs its
 * processes and signals there, and tests read them back through the shared `home`, which belongs
 * to the latest start. Start limits run on fake timers while the engine keeps real time.
 */
import { spawnSync } from "node:child_process";
import { chmod, mkdir, readdir, stat, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { hostname, tmpdir } from "node:os";
import { delimiter, dirname, join, relative } from "node:path";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { temporaryFolder, until } from "../../../../tests/support/server.ts";
import { describeStartFailure } from "../../core/start-failure.ts";
import { createDevEngineHome, DEV_ENGINE_BIN, type DevEngineHome } from "./dev-engine.fixture.ts";
import { ENGINE_OUTPUT_MAX_CHARS } from "./engine-output.ts";
import { findFreePort } from "./free-port.ts";
import {
  createManagedOpencodeServer,
  type ManagedEngineHandle,
  type ManagedEngineStartOptions,
} from "./launcher.ts";
import { buildEngineAuthProbeHeader } from "./registry.ts";

interface StartedProcess {
  pid: number;
  port: number | null;
  argv: string[];
  env: Record<string, string>;
}
interface ReceivedSignal {
  pid: number;
  signal: string;
}

let home: DevEngineHome;

async function start(
  starts: unknown[],
  options: ManagedEngineStartOptions = {},
): Promise<ManagedEngineHandle> {
  // Set this before launching, so that a test can also read the logs of a start that fails.
  home = await createDevEngineHome(starts);
  onTestFinished(home.remove);
  const handle = await createManagedOpencodeServer({
    bin: DEV_ENGINE_BIN,
    ...options,
    env: { ...home.env, ...options.env },
  });
  // Finish hooks run in reverse order, so the engine is closed before its home is removed. If the
  // test has closed it already, `close` returns the same promise again.
  onTestFinished(handle.close);
  return handle;
}

async function failure(starts: unknown[], options?: ManagedEngineStartOptions): Promise<Error> {
  // The rejection made in the first handler doesn't reach the second one, as both belong to one
  // `then`. So an engine that starts unexpectedly fails the test instead of being returned as the
  // error.
  return start(starts, options).then(
    () => Promise.reject(new Error("The engine started")),
    (error) => error,
  );
}

function health(engine: ManagedEngineHandle): Promise<Response> {
  const authorization = buildEngineAuthProbeHeader(engine.username, engine.password);
  return fetch(`${engine.url}/global/health`, { headers: { authorization } });
}

afterEach(() => {
  vi.unstubAllEnvs();
});

describe("a started engine", () => {
  it("is the program that a relative path names from here, not from the folder it starts in", async () => {
    const engine = await start([], { bin: relative(process.cwd(), DEV_ENGINE_BIN), cwd: tmpdir() });
    expect(engine.execution.command).toBe(DEV_ENGINE_BIN);
  });

  it("is found by its ready line, in pieces and between other output, and keeps answering while it prints", async () => {
    // Only the line on standard output that arrives in two pieces may count. The line with port 1
    // comes between the pieces, but on the error stream, and the one with port 2 comes too late.
    // The 2 MiB on each stream follow the ready line, so the launcher must go on reading: a full
    // pipe could block the engine and its answers.
    const engine = await start([
      {
        print: [
          ["out", "x", 1_048_576],
          ["out", "\nopen"],
          ["err", "opencode server listening on http://127.0.0.1:1\n"],
          ["out", "code server listening on {url}\r\n"],
          ["out", "opencode server listening on http://127.0.0.1:2\n"],
          ["out", "x", 2_097_152],
          ["err", "x", 2_097_152],
        ],
      },
    ]);
    const [started] = await home.log<StartedProcess>("processes");
    expect(engine.url).toBe(`http://127.0.0.1:${started?.port}`);
    expect(engine.pid).toBe(started?.pid);
    for (let request = 0; request < 10; request += 1) expect((await health(engine)).status).toBe(200);

    expect(engine.isAlive()).toBe(true);
    // Both calls share one promise, so the engine is wound down once and logs a single SIGTERM.
    await Promise.all([engine.close(), engine.close()]);
    expect(engine.isAlive()).toBe(false);
    expect(await home.log<ReceivedSignal>("signals")).toMatchObject([{ signal: "SIGTERM" }]);
  });

  it("keeps conversations and temporary files in folders that are closed to other users", async () => {
    const [fresh, used] = [await temporaryFolder(), await temporaryFolder()];
    // In `used` the folder exists already and is open to others, so the launcher has to change its
    // mode. In `fresh` it has to make the folder.
    await mkdir(join(used, "opencode"), { mode: 0o755 });
    for (const data of [fresh, used]) {
      await chmod(data, 0o755);
      await start([], { env: { XDG_DATA_HOME: data, TMPDIR: data } });
      const [started] = await home.log<StartedProcess>("processes");
      for (const folder of [join(data, "opencode"), started?.env.TMPDIR ?? ""])
        expect((await stat(folder)).mode & 0o777).toBe(0o700);
    }
  });

  it("waits for no lock that an ended engine has left, and leaves none", async () => {
    const state = await temporaryFolder();
    const locks = join(state, "opencode", "locks");
    const lock = async (name: string, pid: number | null, host = hostname()) => {
      await mkdir(join(locks, name), { recursive: true });
      await writeFile(join(locks, name, "meta.json"), JSON.stringify({ pid, hostname: host }));
    };
    const ended = spawnSync("true").pid;
    await lock("left.lock", ended);
    await lock("held.lock", process.pid);
    // The process has ended here, but its id means nothing for another computer, so this lock has
    // to stay.
    await lock("elsewhere.lock", ended, "another-computer");
    const engine = await start([], { env: { XDG_STATE_HOME: state } });
    expect(await readdir(locks)).toEqual(["elsewhere.lock", "held.lock"]);
    // The engine named here is alive, so its lock can go only after it has ended. This shows that
    // `close` looks for left locks again at that point.
    await lock("own.lock", engine.pid);
    await engine.close();
    expect(await readdir(locks)).toEqual(["elsewhere.lock", "held.lock"]);
  });

  it("gets credentials of its own but none of the server's own secrets, and loads its plugins", async () => {
    // Clear the proxy and npm settings of the computer that runs the test, as the exact list of
    // added variables below could otherwise depend on them.
    for (const name of Object.keys(process.env))
      if (/_proxy$|^npm_config_/i.test(name)) vi.stubEnv(name, undefined);
    vi.stubEnv("TIDEWELL_ENCRYPTION_KEY", "key");
    vi.stubEnv("TIDEWELL_HOST_TOKEN", "host");
    vi.stubEnv("TIDEWELL_CONTROL_TOKEN", "control");
    vi.stubEnv("OPENCODE_SERVER_PASSWORD", "old");
    vi.stubEnv("OPENCODE_PURE", "1");
    vi.stubEnv("INHERITED_SETTING", "kept");
    // TIDEWELL_HOST_TOKEN is withheld even when the caller passes it, as the filter runs over the
    // merged variables. TIDEWELL_SERVER_TOKEN isn't in the withheld set and gets through.
    const engine = await start([], {
      env: { TIDEWELL_HOST_TOKEN: "host", TIDEWELL_SERVER_TOKEN: "client", OPENCODE_CONFIG: "/config" },
    });
    const [started] = await home.log<StartedProcess>("processes");
    expect(started?.env).toMatchObject({
      npm_config_audit: "false",
      INHERITED_SETTING: "kept",
      TIDEWELL_SERVER_TOKEN: "client",
      OPENCODE_SERVER_USERNAME: engine.username,
      OPENCODE_SERVER_PASSWORD: engine.password,
    });
    expect(started?.env).not.toHaveProperty("TIDEWELL_ENCRYPTION_KEY");
    expect(started?.env).not.toHaveProperty("TIDEWELL_HOST_TOKEN");
    expect(started?.env).not.toHaveProperty("TIDEWELL_CONTROL_TOKEN");
    expect(started?.env).not.toHaveProperty("OPENCODE_PURE");
    // Two UUIDs without their dashes give 2 × 32 = 64 hexadecimal digits.
    expect(engine.username).toMatch(/^[0-9a-f]{64}$/);
    expect(engine.password).toMatch(/^[0-9a-f]{64}$/);
    // The list is sorted by name and holds only what was added, so INHERITED_SETTING is missing.
    // So is TMPDIR, which the launcher sets on the environment alone. Values are redacted by name:
    // USERNAME, PASSWORD and TOKEN match the pattern.
    expect(engine.execution.env).toEqual([
      { name: "BUN_INSPECT_PRELOAD", value: expect.stringMatching(/before-engine\.js$/), redacted: false },
      { name: "DEV_ENGINE_DIR", value: home.path, redacted: false },
      { name: "GIT_NO_LAZY_FETCH", value: "1", redacted: false },
      { name: "npm_config_audit", value: "false", redacted: false },
      { name: "npm_config_fetch_retries", value: "0", redacted: false },
      { name: "npm_config_fetch_timeout", value: "10000", redacted: false },
      { name: "npm_config_global", value: "false", redacted: false },
      { name: "npm_config_location", value: "global", redacted: false },
      { name: "npm_config_package_lock", value: "false", redacted: false },
      { name: "OPENCODE_CONFIG", value: "/config", redacted: false },
      { name: "OPENCODE_SERVER_PASSWORD", value: "<redacted>", redacted: true },
      { name: "OPENCODE_SERVER_USERNAME", value: "<redacted>", redacted: true },
      { name: "TIDEWELL_OWN_NPM_SETTINGS", value: expect.any(String), redacted: false },
      { name: "TIDEWELL_SERVER_TOKEN", value: "<redacted>", redacted: true },
    ]);
  });

  it("is found also when the person's variables hold a search path", async () => {
    // The server's search path holds the engine's folder, while the person's PATH has just
    // `/mine`. The bare name is found because the launcher appends the server's path to the
    // person's.
    vi.stubEnv("PATH", dirname(DEV_ENGINE_BIN) + delimiter + process.env.PATH);
    const variables = async () => ({ MINE: "1", PATH: "/mine" });
    await start([], { bin: "opencode", variables });
    const [started] = await home.log<StartedProcess>("processes");
    expect(started?.env).toMatchObject({ MINE: "1", PATH: `/mine${delimiter}${process.env.PATH}` });
  });

  it("keeps its files where the server looks for them, whatever the person's variables say", async () => {
    // An unset variable counts, too: with XDG_DATA_HOME missing from the server's environment, the
    // person's `/mine` must not fill the gap, or the engine would keep its data where the server
    // doesn't look.
    const places = { HOME: await temporaryFolder(), XDG_CONFIG_HOME: "/config", XDG_DATA_HOME: undefined };
    for (const [name, value] of Object.entries(places)) vi.stubEnv(name, value);
    const variables = { MINE: "1", HOME: "/mine", XDG_CONFIG_HOME: "/mine", XDG_DATA_HOME: "/mine" };
    await start([], { variables: async () => variables });
    const [started] = await home.log<StartedProcess>("processes");
    const { HOME, XDG_CONFIG_HOME, XDG_DATA_HOME, MINE } = started?.env ?? {};
    expect({ HOME, XDG_CONFIG_HOME, XDG_DATA_HOME, MINE }).toEqual({ ...places, MINE: "1" });
  });

  it("is killed when it ignores the request to stop", async () => {
    const engine = await start([{ ignoreSigterm: true }]);
    await engine.close();
    expect(engine.isAlive()).toBe(false);
    await expect(health(engine)).rejects.toThrow();
  });
});

describe("a port that is taken", () => {
  // The message comes in two pieces, and 1 MiB of output then pushes it out of the kept tail, so
  // the launcher must notice it as it passes. The exit code has to be 1, as no other one leads to
  // a try on a new port.
  const taken = {
    times: 1,
    print: [
      ["err", "listen EADDR"],
      ["err", "INUSE: address already in use\n"],
      ["err", "x", 1_048_576],
    ],
    exit: 1,
  };

  it("is replaced once by another one", async () => {
    const engine = await start([taken]);
    expect((await health(engine)).status).toBe(200);
    const ports = (await home.log<StartedProcess>("processes")).map(({ argv }) => portArgument(argv));
    expect(ports).toHaveLength(2);
    expect(ports[0]).not.toBe(ports[1]);
  });

  it("fails the start when the caller asked for it", async () => {
    const listener = createServer();
    const port = await new Promise<number>((resolve) => {
      listener.listen(0, "127.0.0.1", () => {
        const address = listener.address();
        resolve(typeof address === "object" && address ? address.port : 0);
      });
    });
    const error = await failure([], { port });
    listener.close();
    expect(error).toMatchObject({ exitCode: 1, addressInUse: true });
    expect(await home.log("processes")).toHaveLength(1);
  });

  function portArgument(argv: string[]): string | undefined {
    return argv[argv.indexOf("--port") + 1];
  }
});

describe("a start that fails", () => {
  it("tells the last words of both streams, and not more", async () => {
    const error = await failure([
      {
        print: [
          ["out", "first"],
          ["out", "x", 1_048_576],
          ["err", "x", 1_048_576],
          ["out", "last out"],
          ["err", "last err"],
        ],
        exit: 1,
      },
    ]);
    // An `x` right after each heading shows that older output, such as `first`, was dropped. The
    // length limit below allows one full tail for each stream and 200 characters for the rest.
    expect(error.message).toMatch(
      /^Velmora server exited with code 1\nstdout:\nx+last out\nstderr:\nx+last err$/,
    );
    expect(error.message.length).toBeLessThan(2 * ENGINE_OUTPUT_MAX_CHARS + 200);
    expect(await home.log("processes")).toHaveLength(1);
  });

  it("names what stands in the way of a folder that the engine can't make", async () => {
    const said = `EACCES: permission denied, mkdir '${tmpdir()}/missing/opencode'\n    errno: -13`;
    const error = await failure([{ print: [["err", said]], exit: 1 }]);
    expect(describeStartFailure(error, undefined)).toContain(`${tmpdir()} can't be used, as its permissions`);
  });

  it("ends the process that is not ready in time", async () => {
    const error = await timedOut(failure([{ print: [["out", "hello\n"]] }], { timeoutMs: 10_000 }), 10_000);
    expect(error.message).toMatch(/^Timeout waiting for Velmora server after 10000ms\n/);
    const [started, ...more] = await home.log<StartedProcess>("processes");
    expect(more).toEqual([]);
    expect(await home.log<ReceivedSignal>("signals")).toMatchObject([
      { pid: started?.pid, signal: "SIGTERM" },
    ]);
  });

  it("gives a silent engine a second, longer chance on the same port", async () => {
    // 30,000 ms is the warm limit. The second process gets 120,000 ms, but that limit can't run
    // out here, as the fake timers aren't moved again.
    const engine = await timedOut(start([{ times: 1, print: [] }]), 30_000);
    expect((await health(engine)).status).toBe(200);
    const [first, second] = await home.log<StartedProcess>("processes");
    expect(second?.argv).toEqual(first?.argv);
  });

  /** Moves the launcher's timers forward once its process runs. The engine itself lives in real time. */
  async function timedOut<T>(starting: Promise<T>, ms: number): Promise<T> {
    // Wait for the process first: until it is started, the launcher has set no limit for it, and
    // moving the clock would have no effect. `home` may still be unset, as `start` fills it in
    // later.
    await until(async () => (await home?.log("processes"))?.length === 1);
    vi.advanceTimersByTime(ms);
    return starting;
  }

  beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
  afterEach(() => void vi.useRealTimers());

  it("does not accept a ready line without an address", async () => {
    const error = await failure([{ print: [["out", "opencode server listening somewhere\n"]] }]);
    expect(error.message).toMatch(
      /^Failed to parse Velmora server URL from: opencode server listening somewhere\n/,
    );
  });

  it("passes on that the executable is missing", async () => {
    expect(await failure([], { bin: "/nowhere/opencode" })).toMatchObject({ code: "ENOENT" });
  });
});

it("never takes an excluded port", async () => {
  // These are the ports 0 to 65,535, so any port that the system offers is excluded, and the
  // search has to give up instead of going on forever.
  const all = Array.from({ length: 65_536 }, (_value, port) => port);
  await expect(findFreePort("127.0.0.1", all)).rejects.toThrow(
    "Failed to resolve free port outside the excluded set",
  );
});
