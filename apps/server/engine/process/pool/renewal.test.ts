/*
 * Checks when the pool starts a new engine process because keys, global files or refused settings
 * have changed, and how it goes on when no new process starts. Each test gets its own pool from
 * `start` and changes the `variables` object or a real file. Then it either asks for the renewal
 * itself or leaves that to the file watcher. The outcome is read from the index of the serving
 * engine, the number of engines made, and `reloads`, which lists the folders reloaded in place.
 */
import { rename, rm, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { temporaryFolder } from "../../../../../tests/support/server.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { acceptedSettings } from "../../configuration/accepted-settings.ts";
import { RefusedStartError } from "../startup.ts";
import { settle, startPool, until } from "./pool.fixture.ts";
import { Renewal } from "./renewal.ts";
import type { EnginePoolHooks } from "./types.ts";

/**
 * Starts a pool and registers its cleanup with the running test. The template hands out the same
 * `variables` object on each call, so a test changes the engine's environment by changing that
 * object in place.
 */
async function start(hooks: Partial<EnginePoolHooks> = {}, globalFiles?: string[]) {
  const variables: Record<string, string> = { SOME_API_KEY: "one" };
  const template = { globalFiles, variables: async () => variables };
  const fixture = await startPool({ hooks, template });
  onTestFinished(async () => {
    await fixture.stop();
    vi.useRealTimers();
  });
  const serves = (index: number) => fixture.pool.primaryUrl() === fixture.engines[index]?.url;
  return { ...fixture, variables, serves };
}

/** Saves a file in one step. If the file is seen empty in between, that may cause one more process. */
async function save(file: string, text: string): Promise<void> {
  // The new text is written beside the target, in the same folder, because a rename replaces a
  // file in one step only within one file system.
  await writeFile(`${file}.new`, text);
  await rename(`${file}.new`, file);
}

/**
 * Dates stay real. Call this before `start`, so that the pool's timeouts are made on the fake
 * clock.
 */
const fakeTimers = () => vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });

it("starts a new process when a value in the global file changes, whoever writes it, and not for the same values", async () => {
  const file = join(await temporaryFolder(), "opencode.jsonc");
  const { pool, engines, serves, reloads } = await start({}, [file]);
  // A comment and `$schema` change no setting, so `renew` reports success without a new process.
  await writeFile(file, '// Mine\n{ "$schema": "written by the engine" }');
  expect(await pool.renew("test")).toBe(true);
  expect(engines).toHaveLength(1);

  // Nobody calls `renew` here, so the file watcher alone has to notice the change.
  await save(file, '{"permission":{"*":"ask","bash":"allow"}}');
  await until(() => serves(1));
  // The last rule wins, so the order is a change. The first engine may still be alive.
  await save(file, '{"permission":{"bash":"allow","*":"ask"}}');
  expect(await pool.renew("test")).toBe(true);
  expect([engines.length, reloads]).toEqual([3, []]);
});

it("lets no turn begin with an old key, nor on a process that may have read a change that was undone since", async () => {
  const { pool, variables, serves, workspace } = await start();
  variables.SOME_API_KEY = "two";
  expect(await pool.isCurrentIn(workspace("/a"))).toBe(false);
  // The value is again the one that engine 0 started with. Comparing values now would show no
  // difference, yet a new process must serve.
  variables.SOME_API_KEY = "one";
  pool.renewSoon("test");
  await pool.prepareTurn("one");
  expect(serves(1)).toBe(true);
});

it("has a turn wait also for a new process that comes of a reload", async () => {
  const healthy = vi.fn(settle);
  const { pool, variables, serves, reload } = await start({ waitForHealthy: healthy });
  delete variables.SOME_API_KEY;
  const served = new Promise((resolve) => {
    healthy.mockImplementationOnce(() => {
      // `served` takes on the result of this promise. It must not be awaited here: the turn waits
      // for the new process, which in turn waits for this health check.
      resolve(pool.prepareTurn("one").then(() => serves(1)));
      return settle();
    });
  });
  await reload("/a");
  expect(await served).toBe(true);
});

it("tries one process for each state of a global file that the engine does not start on", async () => {
  const file = join(await temporaryFolder(), "opencode.jsonc");
  const { pool, engines } = await start({ waitForHealthy: () => Promise.reject(new Error("no")) }, [file]);
  // The pool makes its own `Renewal`, so the spy sits on the prototype. It still calls the real
  // method.
  const told = vi.spyOn(Renewal.prototype, "renew");
  onTestFinished(() => told.mockRestore());
  // Both texts break off in the middle, like a file saved while someone types. They differ by one
  // letter, which makes them two states with one attempt each.
  for (const text of ['{"permission":{"*":"a', '{"permission":{"*":"as']) {
    const before = engines.length;
    await save(file, text);
    await until(() => engines.length > before);
    told.mockClear();
    // Changes only the time stamps. The watcher reports it, but the content was already tried, so
    // no further process may start.
    await utimes(file, 1, 1);
    await until(() => told.mock.calls.length > 0);
    await pool.prepareTurn("one");
    expect(engines).toHaveLength(before + 1);
  }
});

it("notices a change that comes while the new process starts", async () => {
  const healthy = vi.fn(async () => {});
  const { pool, variables, serves } = await start({ waitForHealthy: healthy });
  variables.SOME_API_KEY = "two";
  // The key goes away while engine 1 is starting on "two". That engine is outdated before it
  // serves, so `renew` gives false and engine 2 has to follow.
  healthy.mockImplementationOnce(async () => {
    delete variables.SOME_API_KEY;
    pool.renewSoon("test");
  });
  expect(await pool.renew("test")).toBe(false);
  await until(() => serves(2));
});

it("uses no removed key beside old engines that still work; if they are too many, rebuilds all folders once", async () => {
  fakeTimers();
  const prepareStandby = vi.fn(async () => {});
  const { pool, variables, serves, reload, reloads, engineAt } = await start({ prepareStandby });
  // Each round leaves one more engine behind with a running session. After the loop, engines 0 to
  // 2 are old and engine 3 is the primary.
  for (const index of [0, 1, 2]) {
    engineAt(index).setBusy("/b", `long-${index}`);
    variables.SOME_API_KEY = `key-${index}`;
    expect(await pool.renew("test")).toBe(true);
  }
  delete variables.SOME_API_KEY;
  prepareStandby.mockClear();
  expect(await reload("/a", { manual: true })).toEqual({ action: "coalesced" });
  // A folder reads the stored keys when it is rebuilt.
  expect(prepareStandby).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(5000);
  // Still no room for another process, so the result is false. The folders were rebuilt already
  // and must not be rebuilt again, hence one entry each below.
  expect(await pool.renew("test")).toBe(false);
  expect(reloads.sort()).toEqual(["/a", "/b"]);
  // Without a session the folder counts as idle, so engine 0 can end and make room for engine 4.
  // Each check below moves the clock by a second to let the pool's timers run.
  engineAt(0).setBusy("/b");
  await until(() => vi.advanceTimersByTimeAsync(1000).then(() => serves(4)));
});

it("rebuilds a folder beside too many old engines although another's drive is gone, and loads no unused one", async () => {
  const rebuilt: string[] = [];
  const reloadInPlace = async (_config: ServerConfig, { path }: WorkspaceInfo) => {
    // Throws before the folder is recorded, so `rebuilt` lists only folders whose reload went
    // through.
    if (path === "/b") throw new Error("The drive is gone");
    rebuilt.push(path);
  };
  const { pool, config, workspace, variables, reload, engineAt } = await start({ reloadInPlace });
  // No engine has worked in this folder. A rebuild would load it for nothing, so it must not turn
  // up in `rebuilt`.
  config.workspaces.push({ ...workspace("/b"), id: "unused", path: "/unused", directory: "/unused" });
  for (const index of [0, 1, 2]) {
    engineAt(index).setBusy("/a", `long-${index}`);
    variables.SOME_API_KEY = `key-${index}`;
    expect(await pool.renew("test")).toBe(true);
  }
  delete variables.SOME_API_KEY;
  expect(await reload("/a", { manual: true })).toEqual({ action: "coalesced" });
  expect(rebuilt).toEqual(["/a"]);
});

it("tries again by itself after a failed start, ever more rarely", async () => {
  fakeTimers();
  const healthy = vi.fn(async (): Promise<void> => Promise.reject(new Error("no")));
  const { pool, variables, serves } = await start({ waitForHealthy: healthy });
  delete variables.SOME_API_KEY;
  expect(await pool.renew("test")).toBe(false);
  await vi.advanceTimersByTimeAsync(15_000);
  await pool.prepareTurn("one");
  // The first retry came within 15 seconds. The second is still not due after 29 more, so two
  // health checks are all there have been. It comes with the last second, and as engines 1 and 2
  // failed, engine 3 serves.
  await vi.advanceTimersByTimeAsync(29_000);
  await pool.prepareTurn("one");
  expect(healthy).toHaveBeenCalledTimes(2);
  healthy.mockResolvedValue();
  await vi.advanceTimersByTimeAsync(1000);
  await until(() => serves(3));
});

it("replaces a process that has refused a folder once the file changes, and not again and again", async () => {
  const mistake = join(await temporaryFolder(), "agent.md");
  // Written before the engine starts, so the file is older than the process. `#look` replaces a
  // process only for a change that is not older than its start.
  await writeFile(mistake, "color: green");
  await settle();
  const { pool, workspace, engines, engineAt, serves, live } = await start();
  const refuse = async (index: number) => {
    engineAt(index).refusedFiles.set("/b", mistake);
    pool.reportBadRequest(workspace("/b"));
    // The pool asks the engine about the folder with this call. Only afterwards is the file
    // watched, so removing it earlier could go unnoticed.
    await until(() => engineAt(index).calls.includes("GET /session/status"));
    await settle();
    await pool.prepareTurn("one");
  };
  await refuse(0);
  expect(engines).toHaveLength(1);
  await rm(mistake);
  // Nothing runs in a refused folder, so the old engine ends at once.
  await until(() => serves(1) && live().length === 1);
  // A missing file counts as changed at infinity. `#seen` holds that value since the removal, so
  // another look finds no news and engine 1 stays, although it refuses the folder too.
  await refuse(1);
  expect(engines).toHaveLength(2);
});

it("leaves out of the server's own file what another engine than the expected one refuses", async () => {
  const writeRuntimeConfigFile = vi.fn(async () => {});
  const { pool, workspace, engineAt, serves, writeConfig, runtimeConfigPath } = await start({
    writeRuntimeConfigFile,
  });
  const settings = { refused: 5, theme: "dark" };
  // `#leaveOut` reads this file and gives up without a renewal if it holds no JSON object.
  await writeConfig(JSON.stringify(settings));
  engineAt(0).refusedFiles.set("/b", runtimeConfigPath);
  pool.reportBadRequest(workspace("/b"));
  await until(() => serves(1));
  expect(writeRuntimeConfigFile).toHaveBeenCalled();
  expect(acceptedSettings(settings).settings).toEqual({ theme: "dark" });
  // What is noted is the value, not just the key: 5 is left out from now on, while 6 is accepted.
  expect(acceptedSettings({ refused: 6 }).refused).toEqual([]);
});

it("goes on by the old settings while no process starts on the new ones, and takes up everything else", async () => {
  const refused = { file: "/home/opencode.json", place: "model", keys: [] };
  const spawn = vi.fn<NonNullable<EnginePoolHooks["spawn"]>>();
  const { pool, variables, reload, reloads, newEngine, writeConfig, failRequests, engineAt } = await start({
    spawn,
  });
  spawn.mockRejectedValue(new RefusedStartError(refused));
  delete variables.SOME_API_KEY;
  expect(await reload("/a", { manual: true })).toEqual({ action: "reloaded_in_place" });
  expect(pool.refusedSettings()).toEqual(refused);
  await writeConfig("other");
  await reload("/a");
  await reload("/b", { forceStandby: true });
  // Only the first reload tried a process. While the refusal stands, even `forceStandby` leads to
  // a reload in place on the running engine.
  expect([reloads, spawn.mock.calls.length]).toEqual([["/a", "/a", "/a", "/b"], 1]);

  // A crash doesn't remove the reason either.
  engineAt(0).alive = false;
  failRequests();
  await until(() => spawn.mock.calls.length === 2 && pool.primaryUrl() === null);
  // The recovery stores the reason only once the failed start has been caught, which may be after
  // the primary is gone.
  await until(() => pool.refusedSettings() !== undefined);
  spawn.mockImplementation(async () => newEngine());
  await reload("/a", { manual: true });
  expect(pool.refusedSettings()).toBeUndefined();
});
