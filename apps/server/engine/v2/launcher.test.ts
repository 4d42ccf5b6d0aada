/*
 * Tests the launcher against real processes of the development engine, whose behaviour each test
 * scripts through the storage folder. `start` and `failure` drive the launcher, and the tests then
 * compare its handle or error message with what the processes logged about their environment and
 * calls. The storage and the engine are shared variables of the module, which `afterEach` clears
 * so that each test begins with neither.
 */
import { mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { exists } from "@tidewell/base/own-files.ts";
import { afterEach, describe, expect, it, vi } from "vitest";
import { ENGINE_OUTPUT_MAX_CHARS } from "../process/engine-output.ts";
import {
  createEngineV2Storage,
  DEV_ENGINE_V2_BIN,
  type EngineV2Storage,
  isRunning,
} from "./dev-engine.fixture.ts";
import {
  createManagedOpencodeV2Server,
  type EngineV2StartOptions,
  type ManagedEngineV2Handle,
} from "./launcher.ts";

const MIB = 1024 * 1024;

let storage: EngineV2Storage | undefined;
let engine: ManagedEngineV2Handle | undefined;

/**
 * A test that has already made the storage keeps it, and `starts` is then ignored. `engine` is set
 * only after a successful start, so a failed one leaves nothing to close.
 */
async function start(starts: unknown[], options: Partial<EngineV2StartOptions> = {}) {
  storage ??= await createEngineV2Storage(starts);
  engine = await createManagedOpencodeV2Server({
    bin: DEV_ENGINE_V2_BIN,
    rootDir: storage.rootDir,
    ...options,
  });
  return engine;
}

async function processes() {
  return (await storage?.processes()) ?? [];
}

/**
 * Returns the message of the expected error. If the engine starts after all, the rejection made in
 * the first handler does not reach the second one, so the test fails.
 */
async function failure(starts: unknown[], options?: Partial<EngineV2StartOptions>): Promise<string> {
  return start(starts, options).then(
    () => Promise.reject(new Error("The engine started")),
    (error) => error.message,
  );
}

// The engine is closed before its folder is removed, as it still uses the files there.
afterEach(async () => {
  vi.unstubAllEnvs();
  await engine?.close();
  engine = undefined;
  await storage?.remove();
  storage = undefined;
});

describe("a started engine", () => {
  it("answers under its own password and sees none of the server's secrets", async () => {
    vi.stubEnv("TIDEWELL_TOKEN", "client");
    vi.stubEnv("OPENAI_API_KEY", "provider");
    vi.stubEnv("OPENCODE_CONFIG", "/server/config.json");
    storage = await createEngineV2Storage();
    const given = {
      OPENCODE_MODELS_URL: "https://models.example//",
      TIDEWELL_SERVER_TOKEN: "client",
      // Others can enter this folder.
      TMPDIR: join(storage.rootDir, "dev-engine"),
    };
    const { url, password, username, childPid } = await start([], { env: given });
    expect(url).toMatch(/^http:\/\/127\.0\.0\.1:\d+$/);
    // The password is 24 random bytes in base64url: 24 × 8 / 6 = 32 characters, without padding.
    expect([username, password]).toEqual(["opencode", expect.stringMatching(/^[\w-]{32}$/)]);
    expect(await engine?.health()).toEqual({ healthy: true, version: "2.2.6", pid: childPid });

    const env = (await processes())[0]?.env ?? {};
    // `OPENCODE_CONFIG` must be missing from this list, as the launcher takes it from the `env`
    // option and never from the server's own environment.
    const own = Object.keys(env).filter((name) => /TIDEWELL|OPENCODE|KEY|TOKEN|SECRET/.test(name));
    expect(own.sort()).toEqual([
      "OPENCODE_CONFIG_DIR",
      "OPENCODE_DB",
      "OPENCODE_MODELS_URL",
      "OPENCODE_PASSWORD",
    ]);
    expect(env.OPENCODE_MODELS_URL).toBe("https://models.example");
    expect(env.TMPDIR).toMatch(/dev-engine\/tidewell-\d+$/);
  });

  it("is told only what holds now, in private files", async () => {
    storage = await createEngineV2Storage();
    const { rootDir } = storage;
    const path = join(rootDir, "config/opencode.json");
    // An open folder and an old file stand for an earlier run. The start must tighten the mode and
    // drop the old plugin.
    await mkdir(join(rootDir, "config"), { mode: 0o755 });
    await writeFile(path, '{"plugins":["/old"]}');
    await start([], { permissions: async () => [] });
    expect(JSON.parse(await readFile(path, "utf8"))).toEqual({
      $schema: expect.stringMatching(/\/config\.json$/),
      providers: {},
      permissions: [],
    });
    // The mask removes the bits for the file type, which `mode` holds as well.
    expect((await stat(join(path, ".."))).mode & 0o777).toBe(0o700);
    const plugin = await readFile(join(rootDir, "gateway-quota-plugin/server.js"), "utf8");
    const target = /^export \{ default \} from "(file:.*tidewell-gateway-quota-v2\.js)";\n$/.exec(
      plugin,
    )?.[1];
    expect(await exists(new URL(target ?? "").pathname)).toBe(true);
  });

  it("is found by its own line, in pieces and between noise, and keeps printing without end", async () => {
    // The real announcement is split after "open", with stderr output in between. Ports 1 and 2
    // are decoys: one is announced on stderr, the other after the real line.
    const print = [
      ["out", "x", MIB],
      ["out", "\nopen"],
      ["err", "y", MIB],
      ["err", "\nserver listening on http://127.0.0.1:1\n"],
      ["out", "code server listening on {url}\r\n"],
      ["out", "z", 2 * MIB],
      ["out", "\nserver listening on http://127.0.0.1:2\nlast"],
    ];
    const { url } = await start([{ print }]);
    const { port } = new URL(url);
    expect(Number(port)).toBeGreaterThan(2);
    // The output goes on after `start` has returned, so the test must wait for its end.
    await expect.poll(() => engine?.stdout).toMatch(/last$/);
    expect(engine?.url).toBe(url);
    expect(engine?.stdout).toHaveLength(ENGINE_OUTPUT_MAX_CHARS);
  });
});

describe("an engine that does not start", () => {
  it.each([
    ["localhost", "http://localhost:4096"],
    ["the default port", "http://127.0.0.1:80"],
    ["a path", "http://127.0.0.1:4096/x"],
    ["a user", "http://me@127.0.0.1:4096"],
  ])("is refused when it announces %s", async (_case, url) => {
    const print = [["out", `server listening on ${url}\n`]];
    expect(await failure([{ print }])).toBe("OpenCode v2 announced an unexpected listener");
    const [{ pid } = { pid: 0 }] = await processes();
    expect(isRunning(pid)).toBe(false);
    // The password was sent to nobody.
    expect(await storage?.calls()).toEqual([]);
  });

  it("leaves its last words", async () => {
    const print = [
      ["out", "x", MIB],
      ["err", "y", MIB],
      ["out", "\nlast out"],
      ["err", "\nlast err"],
    ];
    const message = await failure([{ print, exit: 3 }]);
    expect(message).toMatch(/^OpenCode v2 server exited with code 3\nstdout:\n/);
    expect(message).toContain("last out\nstderr:\n");
    expect(message).toMatch(/last err$/);
    // Each of the two streams is cut to its last 4000 characters, which makes 8000 plus the
    // labels.
    expect(message.length).toBeLessThan(9000);
  });

  it("is ended when it is too slow, is no engine of ours, or is not wanted any more", async () => {
    // The answer is well formed, but its pid is not the child's. `health` therefore keeps failing
    // until the 1500 ms are over.
    const body = { version: "2.2.6", pid: 1 };
    const fail = [{ path: "/api/info", times: 0, status: 200, body }];
    expect(await failure([{ fail }], { bootTimeoutMs: 1500 })).toMatch(
      /^Timed out waiting 1500ms for OpenCode v2 health\nstdout:\n/,
    );
    const life = new AbortController();
    const starting = failure([], { signal: life.signal });
    // The abort comes while the state folder is still being prepared, so this start fails before
    // it has made a process.
    life.abort(new Error("switched off"));
    expect(await starting).toBe("switched off");
    for (const { pid } of await processes()) expect(isRunning(pid)).toBe(false);
  });

  it("says that there is no program", async () => {
    // Without a program the child has no pid, and that is how `getReady` knows to put this prefix
    // before the error.
    expect(await failure([], { bin: "/nowhere/opencode2" })).toMatch(
      /^Failed to start OpenCode v2 server: spawn \/nowhere\/opencode2 ENOENT/,
    );
  });
});
