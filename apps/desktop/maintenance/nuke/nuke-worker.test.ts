/*
 * Checks the hand-over from the app to the process that cleans up after it. The first tests build
 * and validate payloads in memory. The last one writes a payload to disk and runs the worker with
 * real processes: one plays the app that has to end, and a small script plays the app that is
 * opened again.
 */
import { spawn } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { runNukeCleanupWorker } from "./nuke-worker.ts";
import { resolveNukePlan } from "./plan.ts";
import { buildNukeWorkerPayload, validateNukeWorkerPayload } from "./worker-payload.ts";
import { testWorld, type World } from "./world.fixture.ts";

/** Makes a payload for a program that notes what it was started with. */
function payloadFor({ home, input }: World, parentPid: number) {
  const started = join(home, "started");
  const program = join(home, "app");
  // The script writes its arguments to a file, so that file proves both that the program was
  // started and what it was given.
  writeFileSync(program, `#!/bin/sh\necho "$@" > "${started}"\n`, { mode: 0o755 });
  const path = join(home, "payload.json");
  const { pendingPath } = resolveNukePlan(input);
  const payload = buildNukeWorkerPayload({
    parentPid,
    nukeInput: input,
    appExecutablePath: program,
    appArgv: ["--remote-debugging-port=1"],
    pendingPath,
  });
  writeFileSync(path, JSON.stringify(payload));
  return { path, started, pendingPath };
}

it("hands over places alone, no credential and no switch", () => {
  const { input, home } = testWorld();
  const env = {
    TIDEWELL_TOKEN_STORE: "own/tokens.json",
    XDG_CONFIG_HOME: home,
    SOME_API_KEY: "secret",
    TIDEWELL_TOKEN: "secret",
  };
  const facts = { parentPid: 1, appExecutablePath: "/app", pendingPath: "/pending" };
  // Only the arguments vary between calls; the environment with its two secrets is the same each
  // time.
  const build = (appArgv: string[]) =>
    buildNukeWorkerPayload({ ...facts, appArgv, nukeInput: { ...input, env } });
  // The link comes first and carries a token. The expected list is empty, even though a script
  // path follows the link.
  const payload = build(["tidewell://connect?token=secret", "/x/tidewell-desktop.js"]);
  expect(JSON.stringify(payload)).not.toContain("secret");
  // Relative paths count from the folder of the app, not from that of the clean-up.
  const places = { TIDEWELL_TOKEN_STORE: join(process.cwd(), "own/tokens.json"), XDG_CONFIG_HOME: home };
  expect(payload).toMatchObject({ appArgv: [], nukeInput: { env: places } });
  expect(build(["/x/tidewell-desktop.js", "--flag"]).appArgv).toEqual(["/x/tidewell-desktop.js"]);
  expect(build(["--blank-slate", "--flag"]).appArgv).toEqual(["--blank-slate"]);
  // The worker gets the payload as JSON text, so what was built must pass validation unchanged
  // after that round trip.
  expect(validateNukeWorkerPayload(JSON.parse(JSON.stringify(payload)))).toEqual(payload);
});

it("refuses a payload that it can't trust", () => {
  // Valid by itself, so that in the last two rows only the one relative path can be the cause of
  // the refusal.
  const nukeInput = { homedir: "/h", userDataPath: "/u", platform: "linux" };
  for (const [payload, message] of [
    [[], "Invalid nuke worker payload."],
    [{}, "Invalid nuke worker nukeInput."],
    [{ nukeInput: { ...nukeInput, homedir: "h" } }, "Nuke worker paths must be absolute."],
    [{ nukeInput, appExecutablePath: "app" }, "Nuke worker app executable path must be absolute."],
  ] as const) {
    expect(() => validateNukeWorkerPayload(payload)).toThrow(message);
  }
});

it("cleans up once the app has ended, and opens it again whatever happens", async () => {
  const world = testWorld();
  const app = spawn("sleep", ["60"]);
  const { path, started, pendingPath } = payloadFor(world, app.pid ?? 0);
  const leftOver = join(world.input.userDataPath, "leftover");
  world.write(leftOver, "");
  world.write(pendingPath, JSON.stringify({ paths: [world.input.userDataPath] }));
  let pauses = 0;
  // Called by the worker between its looks at the app. The first two calls must still find the
  // left-over file, as the app runs; the second ends the app. The call after the clean-up must
  // find the file gone.
  const pause = async () => {
    expect(existsSync(leftOver)).toBe(pauses < 2);
    if (++pauses === 2) {
      app.kill();
      // Without waiting for the exit, the worker could still see the process alive and pause a
      // third time, with the file still there.
      await new Promise((resolve) => app.once("exit", resolve));
    }
  };
  const { cleanup, launchPid } = await runNukeCleanupWorker(path, { pause });
  expect(cleanup).toMatchObject({ ran: true, errors: [] });
  expect(launchPid).toBeGreaterThan(0);
  // The program is detached and writes in its own time, hence the polling. A bare line break means
  // that it got no arguments: the debugging switch was dropped.
  await expect.poll(() => existsSync(started) && readFileSync(started, "utf8")).toBe("\n");
  expect([leftOver, pendingPath, path].filter(existsSync)).toEqual([]);

  const again = payloadFor(world, 0);
  const cleanUp = () => Promise.reject(new Error("no"));
  // A clean-up that rejects becomes an error in the result and leaves nothing to retry, so the app
  // is opened straight after.
  const failed = await runNukeCleanupWorker(again.path, { pause: async () => {}, cleanUp });
  expect(failed.cleanup.errors).toEqual([{ path: "nuke-cleanup-worker", message: "no" }]);
  expect(failed.launchPid).toBeGreaterThan(0);
});
