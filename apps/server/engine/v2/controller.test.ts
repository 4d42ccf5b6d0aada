/*
 * Runs the preview controller against a scripted development engine in a storage folder that is
 * made for each test and removed after it. The tests cover the stored choice, restarts and stops,
 * the mirroring of providers and keys, files shared by two servers, and the MCP connections. The
 * engine starts in the background, so the tests poll the status before they judge it. They then
 * compare the status with what is visible from outside: processes, recorded requests, log calls
 * and files. The helpers work on the shared preview variable, so create has to come before running
 * and mirrored.
 */
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import {
  writeGlobalRuntimeOpencodeConfig,
  writeRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import { EnvService } from "../../platform/store/env-store.ts";
import { engineRegistryFilePath } from "../process/registry.ts";
import { cloudSkillsFolder } from "./cloud-skills.ts";
import { removeLeftConfigurations } from "./config-folder.ts";
import { createEngineV2Preview, type EngineV2Preview } from "./controller.ts";
import {
  createEngineV2Storage,
  DEV_ENGINE_V2_BIN,
  type EngineV2Storage,
  isRunning,
  until,
} from "./dev-engine.fixture.ts";

/**
 * Shared by all tests and cleared before each, since several of them compare its complete list of
 * calls.
 */
const log = vi.fn();

let storage: EngineV2Storage;
let env: EnvService;
/**
 * The controller that create made last. Only this one is stopped after a test, so a test that
 * makes a second one must stop that itself.
 */
let preview: EngineV2Preview;

beforeEach(async () => {
  vi.stubEnv("TIDEWELL_OPENCODE2_BIN", DEV_ENGINE_V2_BIN);
  // An empty override leaves the decision to the state file, whatever the developer's own
  // environment contains.
  vi.stubEnv("TIDEWELL_ENGINE_V2_PREVIEW", "");
  storage = await createEngineV2Storage();
  env = new EnvService({ path: join(storage.folder, "env.json") });
  log.mockClear();
});

afterEach(async () => {
  // Stop the engine before its folder goes, as its process still works with the files in there.
  await preview?.stop();
  vi.unstubAllEnvs();
  await storage.remove();
});

/**
 * With deferStart the controller only resolves its choice, and no engine process is started.
 */
function create(deferStart = false): EngineV2Preview {
  preview = createEngineV2Preview({ config: storage.config, env, deferStart, logger: { log } });
  return preview;
}

async function running(): Promise<void> {
  // An error ends the wait as well, so a failed start shows up in the next check at once instead
  // of as a timeout.
  await until(() => preview.status().running || preview.status().lastError);
  expect(preview.status()).toMatchObject({ running: true });
}

/**
 * A running engine need not know its providers yet. This also waits until it knows them in the
 * storage folder.
 */
async function mirrored(): Promise<void> {
  await running();
  await preview.ensureWorkspaceReady(storage.folder);
}

describe("the choice", () => {
  const stateFile = () => join(storage.folder, "engine-v2-preview.json");

  // Each row gives the file's text, the override, and the expected pair of enabled and
  // chatRouting. Without a file both are on, while a file that is malformed or has a wrong type
  // turns both off. A valid override wins over the file, and an unknown one is ignored.
  it.each([
    [undefined, "", [true, true]],
    ["{invalid", "", [false, false]],
    ["[]", "", [false, false]],
    ['{"enabled":true}', "", [true, false]],
    ['{"enabled":true,"chatRouting":"yes"}', "", [false, false]],
    ['{"enabled":true}', "invalid", [true, false]],
    ['{"enabled":true}', "0", [false, false]],
    ['{"enabled":false}', "chat", [true, true]],
    ['{"enabled":false}', "sidecar", [true, false]],
  ])("is read from %s with the override %j", async (text, override, expected) => {
    // Undefined stands for a missing file, which has another result than unreadable text.
    if (text !== undefined) await writeFile(stateFile(), text);
    vi.stubEnv("TIDEWELL_ENGINE_V2_PREVIEW", override);
    // The constructor reads the file and the override, so both must be in place before this call.
    const { enabled, chatRouting } = create(true).status();
    expect([enabled, chatRouting]).toEqual(expected);
  });

  it("is stored whole, also when both halves change at once", async () => {
    // With the engine off, chat routing can be changed and stored without any process.
    vi.stubEnv("TIDEWELL_ENGINE_V2_PREVIEW", "off");
    create();
    expect(await preview.setChatRouting(true)).toMatchObject({
      enabled: false,
      chatRouting: true,
      running: false,
    });
    expect(preview.connection()).toBeUndefined();
    expect(await readFile(stateFile(), "utf8")).toBe('{\n  "enabled": false,\n  "chatRouting": true\n}\n');
    // Each change merges its half into the state that was stored before it. From false and true,
    // the first gives true and true, the second true and false. If they did not wait for each
    // other, the second would start from the old state and undo the first.
    await Promise.all([preview.setEnabled(true), preview.setChatRouting(false)]);
    expect(JSON.parse(await readFile(stateFile(), "utf8"))).toEqual({ enabled: true, chatRouting: false });
  });
});

describe("the engine's life", () => {
  it("begins anew after its process has died, by itself and at once when it is switched on", async () => {
    create();
    await running();
    const lost = preview.status().pid ?? 0;
    process.kill(lost, "SIGKILL");
    // Wait for another pid, not just for a running engine: the status may still show the killed
    // process for a moment.
    const first = await until(() => {
      const { running: isRunning, pid } = preview.status();
      return isRunning && pid !== lost ? pid : undefined;
    });
    // The first loss has no earlier one to compare with, so the pause is the shortest, 1000 ms.
    // Comparing all calls also proves that there was just one warning.
    expect(log.mock.calls).toEqual([["warn", expect.stringContaining("started again in 1 s: ")]]);
    // A second loss soon after the first doubles the pause to 2 s, which leaves time to look at
    // the status while no engine runs.
    process.kill(first, "SIGKILL");
    await until(() => !preview.status().running);
    expect(preview.connection()).toBeUndefined();
    // Node reports a null exit code for a process that was ended by a signal.
    expect(preview.status()).toMatchObject({
      enabled: true,
      lastError: "OpenCode v2 server exited with code null",
    });
    await expect(preview.ensureWorkspaceReady(storage.folder)).rejects.toThrow("OpenCode v2 is not running");

    // The choice is already on, but no engine serves, so the call starts one without waiting for
    // the timer. It also clears the last error, at which running would otherwise stop waiting.
    await preview.setEnabled(true);
    await running();
    expect(preview.status().pid).not.toBe(first);
    // The last choice counts, however fast the choices follow each other.
    await Promise.all([preview.setEnabled(false), preview.setEnabled(true)]);
    await running();
    const second = preview.status().pid ?? 0;
    // Switching off resolves only after the stop has finished, so the process must be gone right
    // afterwards.
    expect(await preview.setEnabled(false)).toMatchObject({
      enabled: false,
      running: false,
      binSource: "env",
    });
    expect(isRunning(second)).toBe(false);
  });

  it.each([
    ["while it boots", { print: [] }],
    ["while its catalog is awaited", { fail: [{ path: "/api/model", times: 0 }] }],
    ["while a read of its catalog gets no answer", { hold: [{ path: "/api/model", times: 0 }] }],
  ])("ends within seconds %s", async (_case, start) => {
    await writeGlobalRuntimeOpencodeConfig(storage.config, () => ({ provider: { p: provider("m") } }));
    await storage.script([start]);
    create();
    // Switch off only once a process exists. Otherwise the test could pass without having
    // interrupted anything.
    await until(async () => (await storage.processes()).length > 0);
    // The case that prints nothing is interrupted during boot, so only the other two wait for the
    // catalog request.
    if (!("print" in start))
      await until(async () => (await storage.calls()).some(({ path }) => path === "/api/model"));
    // Each of the interrupted waits would take at least ten seconds.
    const begin = Date.now();
    await preview.setEnabled(false);
    expect(Date.now() - begin).toBeLessThan(9000);
    for (const { pid } of await storage.processes()) expect(isRunning(pid)).toBe(false);
    // An end that was asked for is not an error, even though it broke off a start.
    expect(preview.status().lastError).toBeUndefined();
  });

  it("does not begin without a program, which is said once", async () => {
    vi.stubEnv("TIDEWELL_OPENCODE2_BIN", "");
    // A search path with only the storage folder hides any opencode2 that is installed on the
    // developer's machine.
    vi.stubEnv("PATH", storage.folder);
    create();
    await until(() => log.mock.calls.length > 0);
    expect(preview.status()).toMatchObject({
      running: false,
      lastError: expect.stringMatching(
        /^Unable to resolve OpenCode v2 \(spawn opencode2 ENOENT; verified download: .*cannot be verified\)\. Set/,
      ),
    });
    expect(log.mock.calls).toEqual([["warn", expect.stringMatching(/not available, .*: Unable to resolve/)]]);
  });
});

it("keeps the engine's providers and keys as they are configured", async () => {
  await writeGlobalRuntimeOpencodeConfig(storage.config, () => ({
    provider: { p: { ...provider("m"), env: ["P_API_KEY"] }, refused: {} },
  }));
  create();
  await mirrored();
  // The first provider is skipped because its key is not stored yet, the second because its
  // configuration is empty.
  expect(preview.status()).toMatchObject({ mirroredProviderIds: [], skippedProviderIds: ["p", "refused"] });

  await env.upsertMany([{ key: "P_API_KEY", value: "secret" }]);
  // The new key has to reach the engine through this call alone, without a restart.
  await preview.ensureWorkspaceReady(storage.folder);
  expect(preview.status()).toMatchObject({ mirroredProviderIds: ["p"], catalogModelIds: ["m"] });
  expect(preview.status().lastError).toBeUndefined();
  expect(JSON.stringify(preview.status())).not.toContain("secret");

  // The engine's configuration must not keep keys while it is off, as nobody would remove a deleted key.
  const configFile = join(storage.rootDir, "config", "opencode.json");
  // A missing file reads as empty text. The check for the key before the engine is switched off
  // proves that the path is right, so the later check can't pass merely because of a wrong one.
  const told = () => readFile(configFile, "utf8").catch(() => "");
  expect(await told()).toContain("secret");
  await preview.setEnabled(false);
  expect(await told()).not.toContain("secret");

  await writeGlobalRuntimeOpencodeConfig(storage.config, () => ({}));
  await preview.setEnabled(true);
  await mirrored();
  // The lists must be empty again: what the former engine had mirrored may not linger in the
  // status.
  expect(preview.status()).toMatchObject({ mirroredProviderIds: [], catalogModelIds: [] });
});

it("shares its files with another server's engine, which keeps what it was told", async () => {
  await writeGlobalRuntimeOpencodeConfig(storage.config, () => ({ provider: { p: provider("m") } }));
  create();
  await mirrored();
  // Works on the same files while the first engine is alive, so it must take a folder of its own
  // and leave the common one alone.
  const other = createEngineV2Preview({ config: { ...storage.config }, env, logger: { log } });
  await until(() => other.status().running);
  await other.ensureWorkspaceReady(storage.folder);
  await other.stop();
  const skills = cloudSkillsFolder(storage.config);
  const { entries } = JSON.parse(await readFile(engineRegistryFilePath(storage.config, "v2"), "utf8"));
  // One skills folder carries the id of the registered engine, the other belongs to no engine. The
  // cleanup may remove only the second.
  for (const id of [entries[0].id, "left"]) await mkdir(join(skills, id), { recursive: true });
  await removeLeftConfigurations(storage.config);
  const { url = "", password } = preview.connection() ?? {};
  const authorization = `Basic ${Buffer.from(`opencode:${password}`).toString("base64")}`;
  // Asks the engine itself, as it watches its file and would lose the provider if the cleanup had
  // deleted the common configuration.
  const answer = await fetch(`${url}/api/provider`, { headers: { authorization } });
  expect(await answer.text()).toContain('"id":"p"');
  expect(await readdir(skills)).toEqual([entries[0].id]);
});

describe("the engine's MCP connections", () => {
  const workspace = () => join(storage.folder, "workspace");
  // The key changes nothing but a header, which is enough to make two configurations of the same
  // server differ.
  const remote = (key: string) => ({ type: "remote", url: "http://127.0.0.1:1/", headers: { key } });
  // Replaces the whole MCP part, so a name that is left out counts as removed.
  const configure = (mcp: Record<string, unknown>) =>
    writeRuntimeOpencodeConfig(storage.config, "ws", () => ({ mcp }));

  /** Returns the requests that were sent since the last look. */
  async function changes(): Promise<unknown[]> {
    const calls = (await storage.calls()).filter(({ path }) => path.startsWith("/api/experimental/mcp/"));
    // Skips what earlier calls have returned. With two requests seen and five recorded, the last
    // three come back.
    const fresh = calls.slice(seen);
    seen = calls.length;
    // Requests of the same kind are sent together, and may arrive in any order.
    const order = ({ method, path }: (typeof fresh)[number]) => method + path;
    return fresh
      .sort((a, b) => order(a).localeCompare(order(b)))
      .map(({ method, path, body }) => [method, path.split("/").at(-1), body]);
  }
  // Starts again at zero for each test, because each has a new storage with its own record of
  // requests.
  let seen = 0;

  beforeEach(async () => {
    seen = 0;
    await mkdir(workspace());
    create();
    await mirrored();
  });

  it("follow the configuration, each by itself, and nothing is sent in vain", async () => {
    await env.upsertMany([{ key: "STORED", value: "value" }]);
    // Covers three cases at once: a stored variable is filled in, an absent one stays as its
    // placeholder, and a disabled server is not sent.
    await configure({
      "a b": remote("{env:STORED} {env:ABSENT}"),
      other: remote("1"),
      off: { enabled: false },
    });
    await preview.syncWorkspaceMcp("ws", workspace());
    expect(await changes()).toEqual([
      ["PUT", "a%20b", { config: remote("value {env:ABSENT}") }],
      ["PUT", "other", { config: remote("1") }],
    ]);
    // Nothing has changed since the last call, so no request may follow.
    await preview.syncWorkspaceMcp("ws", workspace());
    expect(await changes()).toEqual([]);

    // A folder that is in use gets changes without a further prompt.
    await configure({ "a b": remote("{env:STORED} {env:ABSENT}"), other: remote("2") });
    await preview.syncWorkspaceMcp("ws", workspace());
    // A changed server is removed and registered anew, while the unchanged one is left alone. The
    // dropped entry needs no removal, as it was never sent. The helper sorts by method, so this
    // shows which requests were made, not their order.
    expect(await changes()).toEqual([
      ["DELETE", "other", null],
      ["PUT", "other", { config: remote("2") }],
    ]);
  });

  /** Scripts the behaviour of the engine. */
  async function script(verb: string, body: unknown): Promise<void> {
    const { url, password } = preview.connection() ?? { url: "", password: "" };
    const authorization = `Basic ${Buffer.from(`opencode:${password}`).toString("base64")}`;
    const init = { method: "POST", headers: { authorization }, body: JSON.stringify(body) };
    // Check the answer, so that a test does not go on with an engine that has not taken the
    // script.
    expect((await fetch(`${url}/__dev/${verb}`, init)).status).toBe(200);
  }

  it("cost a warning when the engine refuses one, which is tried again by itself", async () => {
    await script("fail", { path: "/api/experimental/mcp/bad", status: 503 });
    await configure({ bad: remote("1"), good: remote("2") });
    // A refused registration does not reject: the prompt goes on without that server, and the
    // status and the log tell why.
    await preview.syncWorkspaceMcp("ws", workspace());
    const problem = "bad: OpenCode v2 MCP registration failed (503)";
    expect(preview.status().lastError).toBe(`MCP: ${problem}`);
    expect(log.mock.calls).toEqual([["warn", expect.stringContaining(problem)]]);
    // Both were sent, so one refusal does not keep the other server from being registered.
    expect(await changes()).toHaveLength(2);
    await preview.syncWorkspaceMcp("ws", workspace());
    // Only the refused server is sent again, since the engine already has the other.
    expect(await changes()).toEqual([["PUT", "bad", { config: remote("1") }]]);
  });

  it("hold a prompt back while a revoked one may still be there", async () => {
    await configure({ revoked: remote("1"), other: remote("2") });
    await preview.syncWorkspaceMcp("ws", workspace());
    const path = "/api/experimental/mcp/revoked";
    // This failure lasts until the release below, so both prompts meet it.
    await script("fail", { method: "DELETE", path, status: 503, times: 0 });
    await configure({ added: remote("3") });
    // The second round proves that a failed removal is not forgotten after it has been reported
    // once.
    for (let prompt = 1; prompt <= 2; prompt++) {
      await expect(preview.syncWorkspaceMcp("ws", workspace())).rejects.toThrow(
        "OpenCode v2 MCP removal failed (503)",
      );
    }
    await script("release", {});
    // Drops the requests of the two failed prompts, so that only those of the next one are
    // compared.
    await changes();
    await preview.syncWorkspaceMcp("ws", workspace());
    // The registration of the added server appears only now, so it was held back until the removal
    // succeeded. The other removed server is absent, as its removal had already worked.
    expect(await changes()).toEqual([
      ["DELETE", "revoked", null],
      ["PUT", "added", { config: remote("3") }],
    ]);
  });
});

/**
 * The smallest provider configuration that these tests need: an address and one model without
 * settings.
 */
function provider(model: string) {
  return { options: { baseURL: "http://127.0.0.1:1/v1" }, models: { [model]: {} } };
}
