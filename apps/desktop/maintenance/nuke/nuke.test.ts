/*
 * Runs whole fresh starts and the clean-up that follows them on real files in a test home, with
 * fakes only for the app's services. Most tests fill a home, resolve its plan, and then either
 * start the reset or write the file of pending places themselves before calling the clean-up. What
 * counts is the receipt or result, and which files are left. Some tests fake the clock and must
 * restore it, or later tests would run on it.
 */
import { EventEmitter, once } from "node:events";
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, it, vi } from "vitest";
import { until } from "../../../../tests/support/until.ts";
import { executeNukeFreshStart, type NukeServices } from "./nuke.ts";
import { runPendingNukeCleanup, writePendingNukeFile } from "./pending.ts";
import { resolveNukePlan } from "./plan.ts";
import { removePlace } from "./removal.ts";
import { assertHarmless, lostFiles, OWN_TEXTS, testWorld, type World } from "./world.fixture.ts";

/** Makes a usual home in which the product has been at work. */
function usedHome() {
  const world = testWorld();
  const at = (path: string) => join(world.home, path);
  const own = {
    ".config/com.marblefinch.tidewell/tidewell-workspaces.json": "{}",
    ".config/com.marblefinch.tidewell/web/app/Default/Cookies": "cookies",
    ".config/tidewell/tokens.json": OWN_TEXTS.tokens,
    ".config/tidewell/desktop-bootstrap.json": OWN_TEXTS.bootstrap,
    ".config/opencode/opencode.jsonc": "{}",
    ".local/share/opencode/auth.json": "login",
    ".tidewell/tidewell-server/audit/key": "key",
  };
  for (const [path, text] of Object.entries(own)) world.write(at(path), text);
  // "garden" is a workspace, "old" one that the app was told to forget.
  for (const path of ["garden/letter.txt", "old/letter.txt", "old/.opencode/skills/mine/SKILL.md"]) {
    world.write(at(`.local/share/opencode/${path}`), "mine");
    world.persons.set(at(`.local/share/opencode/${path}`), "mine");
  }
  // Only "garden" is listed as a workspace. "old" is unknown to the plan, and yet its files have
  // to survive as well.
  world.input = { ...world.input, workspacePaths: [at(".local/share/opencode/garden")] };
  assertHarmless(resolveNukePlan(world.input), world);
  return { world, at };
}

/**
 * Fakes of the services that note their calls in `done`, in order. Entries in `given` replace
 * single fakes, which then note nothing.
 */
function services(given: Partial<NukeServices> = {}) {
  // The promise `left` is made before the reset begins, since an event sent before anyone listens
  // would be lost.
  const left = new EventEmitter();
  const done: string[] = [];
  const step = (name: string) => async () => void done.push(name);
  const sandboxes = async () => {
    done.push("containers");
    return { candidates: [], removed: [], errors: [] };
  };
  return {
    done,
    left: once(left, "left"),
    services: {
      runtimeManager: {
        dispose: step("runtime"),
        prepareFreshRuntime: step("engines"),
        sandboxCleanupTidewellContainers: sandboxes,
      },
      uiControlServer: { stop: step("control") },
      removeWindowsBrandShortcut: step("shortcut"),
      // Notes the name of the partition, so `done` shows which storages were cleared and not just
      // that some were.
      clearPartition: async (name: string) => void done.push(name),
      scheduleCleanupWorker: step("worker"),
      leave: (options) => void left.emit("left", options),
      ...given,
    } satisfies NukeServices,
  };
}

/**
 * The file is read anew on each call to `read`, because the reset and the clean-up rewrite it.
 */
const pendingOf = (world: World) => {
  const { pendingPath } = resolveNukePlan(world.input);
  return { pendingPath, read: () => JSON.parse(readFileSync(pendingPath, "utf8")) };
};

it("deletes at once what nobody uses, and the running profile once the app has ended", async () => {
  const { world, at } = usedHome();
  const app = services();
  // The wrapper takes the place of the real removal, so its check runs just before each deletion.
  const receipt = await executeNukeFreshStart(app.services, world.input, (plan, place, options) => {
    // The place must be written down already: if the app is killed now, its next start has to delete it.
    expect(pendingOf(world).read().paths).toContain(place.path);
    return removePlace(plan, place, options);
  });
  // The order matters: the services end before their storage is cleared, and the worker is
  // scheduled last. "containers" appears because this plan isn't limited to one profile.
  expect(app.done).toEqual([
    "control",
    "runtime",
    "engines",
    "containers",
    "shortcut",
    "default",
    "persist:tidewell-browser",
    "worker",
  ]);
  // The worker opens the app again, so the app must not do so as well.
  expect(await app.left).toEqual([{ relaunch: false }]);
  expect(receipt).toMatchObject({ errors: [], preservedBootstrap: true, relaunchMode: "cleanup_worker" });
  // The profile folder is still in use by the running app, so it's reported as pending and its
  // files are untouched.
  expect(receipt.pendingRetry).toContain(world.input.userDataPath);
  expect(existsSync(join(world.input.userDataPath, "tidewell-workspaces.json"))).toBe(true);
  // The tokens are gone. The list of pending places stays for the clean-up after the app's end,
  // beside the cleaned set-up.
  expect(readdirSync(at(".config/tidewell")).sort()).toEqual([
    ".nuke-pending.json",
    "desktop-bootstrap.json",
  ]);
  expect(statSync(pendingOf(world).pendingPath).mode & 0o777).toBe(0o600);
  expect(readFileSync(at(".config/tidewell/desktop-bootstrap.json"), "utf8")).not.toContain("secret");

  // The list of workspaces has gone with the profile by then.
  const later = { ...world.input, workspacePaths: [] };
  // "garden" must survive although this input names no workspace.
  expect(await runPendingNukeCleanup(later)).toMatchObject({ ran: true, pendingRetry: [], errors: [] });
  const left = readdirSync(world.home, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  // Besides the set-up, only the person's files remain: two letters, and the skill in the
  // forgotten workspace. The file of pending places has gone too, as nothing is left to retry.
  expect(left.map(({ name }) => name).sort()).toEqual([
    "SKILL.md",
    "desktop-bootstrap.json",
    "letter.txt",
    "letter.txt",
  ]);
  expect(lostFiles(world)).toEqual([]);
});

it("goes on past services that fail and places that can't be deleted, and says so", async () => {
  const { world, at } = usedHome();
  const fail = async () => {
    throw new Error("stuck");
  };
  const app = services({
    uiControlServer: { stop: fail },
    clearPartition: fail,
    scheduleCleanupWorker: fail,
  });
  const engine = at(".local/share/opencode");
  // A removal reports failure by returning an error, not by throwing; the same object must turn up
  // in the receipt.
  const busy = { path: engine, message: "busy", code: "EBUSY" };
  const receipt = await executeNukeFreshStart(app.services, world.input, async (plan, place) =>
    place.path === engine ? busy : removePlace(plan, place),
  );
  // Scheduling the worker failed, so the app has to start itself again.
  expect(await app.left).toEqual([{ relaunch: true }]);
  // Errors stand in the order of the steps. Clearing stops at the first partition that fails, so
  // two partitions give one "chromium-storage" error.
  expect(receipt.errors).toEqual([
    { path: "ui-control-server", message: "stuck" },
    { path: "chromium-storage", message: "stuck" },
    busy,
    { path: "nuke-cleanup-worker", message: "stuck" },
  ]);
  expect(receipt.pendingRetry).toContain(engine);
  // One stuck folder and three failed services don't stop the other places from being deleted.
  expect([at(".config/opencode"), at(".tidewell/tidewell-server")].filter(existsSync)).toEqual([]);
  const receipts = readdirSync(tmpdir()).filter((name) => name.startsWith("tidewell-nuke-receipt-"));
  for (const name of receipts) expect(statSync(join(tmpdir(), name)).mode & 0o777).toBe(0o600);
});

it("spares at the app's start what came after the reset", async () => {
  const { world, at } = usedHome();
  const { pendingPath } = pendingOf(world);
  const { deletePaths } = resolveNukePlan(world.input).manifest;
  // Files are stamped by a clock that may be some milliseconds behind.
  await new Promise((resolve) => setTimeout(resolve, 20));
  const createdAt = new Date().toISOString();
  // The pauses on both sides of `createdAt` put the files of the used home clearly before it and
  // the new file clearly after it.
  await new Promise((resolve) => setTimeout(resolve, 20));
  const fresh = join(world.input.userDataPath, "web/app/Default/Preferences");
  writeFileSync(fresh, "new");
  const pending = { paths: deletePaths, createdAt, workspacePaths: world.input.workspacePaths };
  writeFileSync(pendingPath, JSON.stringify(pending));
  expect(await runPendingNukeCleanup(world.input, { since: "reset" })).toMatchObject({ errors: [] });
  // Only the new file is left. "Cookies" lies in the same folder but is older than the reset, so
  // files are judged one by one and not by folder.
  expect(
    [fresh, join(dirname(fresh), "Cookies"), at(".config/opencode"), pendingPath].filter(existsSync),
  ).toEqual([fresh]);
});

it.each(["reset", "end of the app"])(
  "isn't misled by a clock that was set back (since the %s)",
  async (since) => {
    const { world } = usedHome();
    // The files already carry real time stamps. With the clock an hour back, the moment of the
    // reset lies before them all, and by plain comparison each would look new and be kept. Only
    // `Date` is faked, so timers and the file system go on as usual.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 3_600_000 });
    try {
      await writePendingNukeFile(resolveNukePlan(world.input));
      await runPendingNukeCleanup(world.input, { since: since === "reset" ? since : Date.now() });
      expect(existsSync(world.input.userDataPath)).toBe(false);
    } finally {
      vi.useRealTimers();
    }
  },
);

it("tries again what stayed, and forgets a file that it can't understand", async () => {
  const { world } = usedHome();
  const { pendingPath, read } = pendingOf(world);
  const [first = "", second = ""] = resolveNukePlan(world.input).manifest.deletePaths;
  const pending = { paths: [first, second], createdAt: "2026-07-01T00:00:00.000Z", preserveBootstrap: false };
  // The text begins with a byte order mark, on which plain `JSON.parse` would throw; the file must
  // be understood all the same.
  writeFileSync(pendingPath, `\uFEFF${JSON.stringify(pending)}`);
  const nowIso = "2026-07-02T00:00:00.000Z";
  const stuck = { path: first, message: "busy" };
  // Returning an error means that the place stayed, undefined that it's gone.
  const remove: typeof removePlace = async (_, { path }) => (path === first ? stuck : undefined);
  expect(await runPendingNukeCleanup(world.input, { nowIso, remove })).toEqual({
    ran: true,
    invalid: false,
    deleted: [second],
    pendingRetry: [first],
    errors: [stuck],
  });
  // The file is narrowed to what stayed. The time of the reset and the choice about the set-up are
  // carried over, so a later try works by the same rules.
  expect(read()).toMatchObject({ ...pending, paths: [first], attemptedAt: nowIso });

  // Broken text and an empty list both end without a run and with the file deleted, but only the
  // broken one is called invalid.
  for (const [text, invalid] of [
    ["{", true],
    ['{ "paths": [] }', false],
  ] as const) {
    writeFileSync(pendingPath, text);
    expect(await runPendingNukeCleanup(world.input)).toMatchObject({ ran: false, invalid });
    expect(existsSync(pendingPath)).toBe(false);
  }
});

it("doesn't wait for a service for ever", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const { world } = usedHome();
    const base = services();
    // A promise that never settles plays a service that hangs.
    const runtimeManager = { ...base.services.runtimeManager, dispose: () => new Promise<void>(() => {}) };
    const receipt = executeNukeFreshStart({ ...base.services, runtimeManager }, world.input);
    // Steps run one after another, so the limit for the hanging one can't begin before "control"
    // is done. Moving the clock earlier could use up the time too soon.
    await until(() => base.done.includes("control"));
    await vi.advanceTimersByTimeAsync(12_000);
    // There is one error only: the steps after the hanging one still ran, and the reset came to
    // its end.
    expect((await receipt).errors).toEqual([
      { path: "runtime-dispose", message: "runtime-dispose timed out after 12000ms" },
    ]);
  } finally {
    vi.useRealTimers();
  }
});
