/*
 * Sends the updater's commands by name to an app built on the fixture's fake client, and checks
 * the answers together with what the client recorded. Each `ask` runs through the handlers that
 * `createUpdates` registered, not through `Updater` directly. State carries over from one `ask` to
 * the next within a test, so their order matters; a test steers what comes next by changing
 * `client.offer` or a mock. The last test calls `updateTotalBytes` without a client.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { updateTotalBytes } from "./total-bytes.ts";
import { createTestUpdates } from "./updates.fixture.ts";

const STABLE = "https://releases.tidewell.example/win/stable";
const ALPHA = "https://releases.tidewell.example/win/alpha";
const check = "updater:check";
const download = "updater:download";
const install = "updater:installAndRestart";

it("finds, downloads and installs a newer version, and a failed check takes nothing back", async () => {
  const mayEnd = vi.fn(async () => true);
  const { client, ask } = await createTestUpdates({}, { mayEnd });
  expect(await ask(install)).toEqual({ ok: false, reason: "update-not-downloaded" });
  expect(await ask(check)).toEqual({
    available: true,
    latestVersion: "1.0.1",
    releaseDate: null,
    releaseNotes: null,
    totalBytes: null,
    channel: "stable",
    feedUrl: STABLE,
    currentVersion: "1.0.0",
  });
  expect(client.downloads).toEqual([]);
  expect(await ask(download)).toEqual({ ok: true });
  // From here checks throw. The version stays downloaded, since `check` then clears only the
  // choice, and `download` fails in its own search before it resets `#isDownloaded`.
  client.offer = new Error("offline");
  expect(await ask(check)).toMatchObject({ available: false, reason: "offline" });
  expect(await ask(download)).toMatchObject({ ok: false, reason: "offline" });
  client.emit("error", new Error("something else"));
  // One refusal to end the app must not use up the update: the next install succeeds, and
  // `quitAndInstall` has run once for the two requests.
  mayEnd.mockResolvedValueOnce(false);
  expect((await ask(install)).reason).toContain("You have stayed");
  expect(await ask(install)).toEqual({ ok: true });
  expect(client.quitAndInstall).toHaveBeenCalledOnce();
  // Version 1.0.0 is the running one, so this check succeeds, finds nothing newer and drops the
  // downloaded 1.0.1.
  client.offer = { version: "1.0.0" };
  await ask(check);
  expect(await ask(install)).toMatchObject({ reason: "update-not-downloaded" });
  expect(await ask(download)).toEqual({ ok: false, reason: "No update available." });
});

it("tells a copy that was not installed that it can't be updated", async () => {
  const { ask, client } = await createTestUpdates({ isPackaged: false });
  expect(await ask(check)).toMatchObject({ reason: "unavailable", feedUrl: STABLE });
  expect(await ask(download)).toEqual({ ok: false, reason: "unavailable" });
  // No feed was set, because `ensureClient` doesn't load the client in such a copy; the `feedUrl`
  // above comes from the channel state alone.
  expect(client.feeds).toEqual([]);
});

it.each([
  ["ECONNREFUSED", "can't be reached"],
  ["SELF_SIGNED_CERT_IN_CHAIN", "doesn't trust the certificate"],
  ["CERT_NOT_YET_VALID", "doesn't hold at this computer's date"],
])("says what to do after a check that failed with %s", async (code, words) => {
  const { client, ask } = await createTestUpdates();
  client.offer = new TypeError("fetch failed", { cause: Object.assign(new Error(), { code }) });
  expect((await ask(check)).reason).toContain(words);
});

it("takes exactly the version that was asked for", async () => {
  const { client, ask } = await createTestUpdates({ distribution: "enterprise" });
  const reasons = [];
  // The first three aren't x.y.z; null counts as a target too, since only undefined means the
  // latest. 1.0.0 and 0.9.0 aren't newer than the installed 1.0.0. 1.0.2 has the right form and is
  // newer, but the client offers 1.0.1, so `findUpdate` throws.
  for (const target of ["https://x.test", null, "1.0.0-beta.1", "1.0.0", "0.9.0", "1.0.2"]) {
    reasons.push((await ask(check, undefined, target)).reason);
  }
  const form = "Target update version must use the stable x.y.z format.";
  const newer = "Target update version must be newer than the installed version.";
  const other = "Target update manifest did not resolve to v1.0.2.";
  expect(reasons).toEqual([form, form, form, newer, newer, other]);
  expect(await ask(check, undefined, "v1.0.1")).toMatchObject({ available: true, feedUrl: STABLE });
  // An enterprise build never asks for the public releases.
  expect(new Set(client.feeds.map(({ channel }) => channel))).toEqual(new Set(["enterprise"]));
  expect(client.allowDowngrade).toBe(false);
});

it("keeps the channel in one piece, and has an alpha on public Macs alone", async () => {
  const linux = await createTestUpdates();
  expect(await linux.ask("updater:setChannel", "alpha")).toMatchObject({ channel: "stable" });
  const { userData, ask, client } = await createTestUpdates({ platform: "darwin" });
  await ask(check);
  await ask(download);
  // All four are sent without waiting, so the answers show that they run in order. The second
  // check names no channel and reads the alpha just stored; the install finds nothing, as
  // `setChannel` has dropped the download.
  const answers = await Promise.all([
    ask(check, "stable"),
    ask("updater:setChannel", "alpha"),
    ask(check),
    ask(install),
  ]);
  expect(answers.map(({ channel, reason }) => channel ?? reason)).toEqual([
    "stable",
    "alpha",
    "alpha",
    "update-not-downloaded",
  ]);
  expect(client.feeds.at(-1)?.url).toBe(ALPHA);
  const path = join(userData, "updater-channel.v1.json");
  expect(JSON.parse(await readFile(path, "utf8"))).toEqual({
    channel: "alpha",
    writtenAt: expect.any(String),
  });
  // Broken JSON, as a write cut short would leave it, must count as stable instead of failing the
  // command.
  await writeFile(path, "{");
  expect(await ask("updater:getChannel")).toMatchObject({ channel: "stable" });
});

describe("on macOS", () => {
  it("has an update ready only when the system's own updater says so of this download", async () => {
    const { client, ask } = await createTestUpdates({ platform: "darwin" }, { nativeStagingTimeoutMs: 200 });
    const { native } = client;
    // Nothing is announced, so the wait can only run into the 200 ms limit set above.
    native.check.mockImplementation(() => {});
    await ask(check);
    expect((await ask(download)).reason).toBe(
      "Timed out preparing the macOS update. Please retry the download.",
    );
    expect([client.installOnQuit, (await ask(install)).reason]).toEqual([false, "update-not-downloaded"]);
    native.check.mockImplementation(() => {
      // This names the feed before the current one and must not count as ready. The error comes a
      // turn later, so the answer shows which of the two events ended the wait.
      native.ready(native.feed - 1);
      setImmediate(() => native.emit("error", new Error("no room")));
    });
    expect(await ask(download)).toEqual({ ok: false, reason: "no room" });
    native.check.mockImplementation(() => native.ready());
    expect(await ask(download)).toEqual({ ok: true });
    expect([client.installOnQuit, await ask(install)]).toEqual([true, { ok: true }]);
  });

  it("has the install helper write in place, and installs also where that can't be set", async () => {
    const { client, ask, writeDefaults } = await createTestUpdates({ platform: "darwin" });
    await ask(check);
    await ask(download);
    expect(writeDefaults).toHaveBeenCalledOnce();
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    onTestFinished(() => warn.mockRestore());
    writeDefaults.mockRejectedValue(new Error("not allowed"));
    // Checks the order: the second write has to come before the app quits. A failing expectation
    // in here is caught by `installAndRestart` and turns up as `ok: false` below.
    client.quitAndInstall.mockImplementation(() => expect(writeDefaults).toHaveBeenCalledTimes(2));
    expect(await ask(install)).toEqual({ ok: true });
    expect(warn).toHaveBeenCalledWith("[updater] defaults write failed", "not allowed");
    const args = ["write", "com.marblefinch.tidewell.ShipIt", "WriteInPlace", "-bool", "YES"];
    expect(writeDefaults.mock.calls).toEqual([[args], [args]]);
  });

  it("leaves what is ready alone when a check only wants to know", async () => {
    const { client, ask } = await createTestUpdates({ platform: "darwin" });
    const look = (channel?: string) => ask(check, channel, undefined, { preserveStaged: true });
    expect(await look()).toMatchObject({ stagedVersion: null });
    await ask(download);
    client.offer = { version: "1.0.2" };
    expect(await look()).toMatchObject({ latestVersion: "1.0.2", stagedVersion: "1.0.1" });
    const feeds = client.feeds.length;
    expect(await look("alpha")).toMatchObject({
      reason: "Cannot check a different channel while preserving a staged update.",
      stagedVersion: "1.0.1",
    });
    expect(client.feeds).toHaveLength(feeds);
    expect([client.installOnQuit, await ask(install)]).toEqual([true, { ok: true }]);
    // Without `preserveStaged`, the offered 1.0.2 differs from the staged 1.0.1, and
    // `#invalidateStage` gives that one up.
    expect(await ask(check)).not.toHaveProperty("stagedVersion");
    expect([client.installOnQuit, await ask(install)]).toMatchObject([false, { ok: false }]);
  });
});

it.each([
  ["darwin", "arm64", false, 600],
  ["darwin", "x64", false, 700],
  ["darwin", "x64", true, 600],
  ["linux", "x64", false, 400],
  ["freebsd", "x64", false, null],
])(
  "tells how much there is to download on %s %s (translated: %s)",
  (platform, arch, isTranslated, expected) => {
    // The size tells which file was picked. On Macs the zip counts, not the dmg, and `?x=1` is cut
    // off before the ending is compared.
    const files = [
      { url: "a-x64.dmg", size: 900 },
      { url: "a-arm64.dmg", size: 800 },
      { url: "a-x64.zip?x=1", size: 700 },
      { url: "a-arm64.zip", size: 600 },
      { url: "a-x86_64.AppImage", size: 400 },
    ];
    expect(updateTotalBytes({ files }, { platform, arch, isTranslated })).toBe(expected);
    // On darwin the file fits, but its size is a text and not a number; on the other systems no
    // file fits.
    expect(
      updateTotalBytes({ files: [{ url: "a.zip", size: "1" }] }, { platform, arch, isTranslated }),
    ).toBeNull();
  },
);
