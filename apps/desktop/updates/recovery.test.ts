/*
 * Plays the recovery and updater commands through whole app lives, against a release host that is
 * only a function. Within a test, `open` starts the app at a chosen version, and later starts find
 * the health record and the kept installer that earlier ones left. The order of calls therefore
 * matters: a version is recorded as healthy, an update is downloaded, a later version starts,
 * lists, and then restores. Tests change the fake host, the client's offer or the files on disk
 * between these steps to imitate lost networks, damage and moved programs. The last two tests
 * check manifests and installer addresses without starting an app.
 */
import { createHash } from "node:crypto";
import { appendFile, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { type RecoveryTarget, selectRecoveryArtifact, validRecoveryArtifactIdentity } from "./artifacts.ts";
import { parseRecoveryManifest, recoveryManifestName } from "./release-host.ts";
import { createTestUpdates } from "./updates.fixture.ts";

const HOST = "https://releases.tidewell.example/win/stable";
const ROOT = "https://downloads.tidewell.example/tidewell/releases/download";
const list = "recovery:list";
const restore = "recovery:restorePrevious";
/**
 * Digests are base64 and not hex, as in the manifests and in the installer cache.
 */
const digest = (text: string) => createHash("sha512").update(text).digest("base64");
const INSTALLER_OPEN = expect.objectContaining({ ok: true, action: "installer" });

/** A fake release host. Each installer consists of its own address. */
function createHost(versions: string[]) {
  // Tests change these fields while the app runs, and fetch reads them anew at each request.
  // `spoil` is appended to installer bytes, so that they no longer fit the announced digest.
  const host = { versions, isDown: false, hits: [] as string[], spoil: "" };
  const fetch = async (input: string | URL | Request) => {
    const url = String(input);
    host.hits.push(url);
    if (host.isDown) throw new TypeError("fetch failed", { cause: new Error("offline") });
    // An address that isn't a Linux manifest gives null here, so `version` stays undefined and the
    // request falls through to the Windows answers below.
    const [, version] = /download\/v([^/]+)\/latest-linux.yml$/.exec(url) ?? [];
    if (version) {
      if (!host.versions.includes(version)) return new Response(null, { status: 404 });
      const file = `  - url: tidewell-linux-x86_64-${version}.AppImage\n    sha512: ${digest(version)}\n`;
      return new Response(`version: ${version}\nfiles:\n${file}`);
    }
    // Whatever isn't the catalog counts as an installer and gets its own address as content. That
    // is why the catalog below can announce the digest of the address.
    if (!url.endsWith(".json")) return new Response(url + host.spoil);
    const releases = host.versions.map((version) => {
      const address = `${HOST}/Velmora-Setup-${version}.exe`;
      return { version, url: address, sha512: digest(address) };
    });
    return Response.json({ releases });
  };
  return { host, fetch };
}

it("goes back to the last version that started well, without network and with checked bytes", async () => {
  const { host, fetch } = createHost(["1.0.0"]);
  const { open, opened, problem, userData, client } = await createTestUpdates(
    { platform: "win32" },
    { fetch },
  );
  const before = open();
  // Must come before the download: only a version recorded as healthy is kept for the way back.
  await before("recovery:recordHealthy");
  expect(await before("updater:download")).toEqual({ ok: true });

  const after = open({ version: "1.0.1" });
  // Nothing has been listed since this start, and restoring chooses only from the last list.
  expect(await after(restore)).toEqual({ ok: false, reason: "No verified previous version is available." });
  host.isDown = true;
  // With a release feed, the versions that the page names are ignored, so 9.9.9 doesn't appear.
  // The running 1.0.1 is missing too, as offline only the kept installer can be offered.
  const answer = await after(list, { versions: ["9.9.9"] });
  expect(answer.releases).toEqual([{ id: "1.0.0", version: "1.0.0", marking: "previous" }]);
  problem.text = "blocked";
  expect(await after(restore)).toEqual({ ok: false, reason: "blocked" });
  problem.text = "";
  expect(await after(restore)).toEqual(INSTALLER_OPEN);
  const cache = join(userData, "app-recovery-cache");
  // Two entries, because the blocked attempt also reached the system before it was refused.
  expect(opened).toEqual(Array(2).fill(join(cache, "Velmora-Setup-1.0.0.exe")));
  expect(client.quitAndInstall).not.toHaveBeenCalled();

  // Imitates a replacement that stopped between its two renames: the cache folder is gone and only
  // the backup is left.
  await rename(cache, `${cache}.backup`);
  expect((await after(list)).releases).toHaveLength(1);
  // One more byte after the list was made. The digest is taken again at the moment of use, so the
  // listed entry is refused and no third file is opened.
  await appendFile(join(`${cache}.backup`, "Velmora-Setup-1.0.0.exe"), "x");
  expect(await after(restore)).toMatchObject({ reason: expect.stringContaining("could not be verified") });
  expect((await after(list)).releases).toEqual([]);
  expect(opened).toHaveLength(2);
});

it("keeps the installer that it has when another one fails to come", async () => {
  const { host, fetch } = createHost(["1.0.1", "1.0.0"]);
  const { open, client } = await createTestUpdates({ platform: "win32" }, { fetch });
  const first = open();
  await first("recovery:recordHealthy");
  await first("updater:download");
  client.offer = { version: "1.0.2" };
  const second = open({ version: "1.0.1" });
  await second("recovery:recordHealthy");
  // The bytes for 1.0.1 now miss their digest. The failure happens in the staging folder, so the
  // kept 1.0.0 isn't replaced.
  host.spoil = " and more";
  // The update works although the installer for the way back is damaged.
  expect(await second("updater:download")).toEqual({ ok: true });
  host.isDown = true;
  // 1.0.1 was recorded as healthy but has no kept installer, so without a network only 1.0.0 is
  // left to offer.
  expect((await open({ version: "1.0.2" })(list)).releases).toMatchObject([{ version: "1.0.0" }]);
});

it("goes back and forward on Linux without a network, with the program's own file", async () => {
  const { fetch, host } = createHost(["1.0.1", "1.0.0"]);
  const { open, client, oneFile, opened, userData } = await createTestUpdates({}, { fetch });
  const first = open();
  // The version proves to be good only after the next one was downloaded.
  await first("updater:download");
  await first("recovery:recordHealthy");
  await first("updater:getChannel");
  host.isDown = true;
  const next = open({ version: "1.0.1" });
  const old = { id: "1.0.0", version: "1.0.0", marking: "previous" };
  expect(await next(list)).toEqual({ ok: true, reason: "offline", releases: [old] });
  // 1.0.1 isn't recorded as healthy yet, so this restore doesn't keep it, and 1.0.0 remains in the
  // cache for the next check.
  expect(await next(restore)).toEqual({ ok: true, action: "install" });
  // A version that has never started well is not kept: the good one stays.
  expect(await open({ version: "1.0.1" })(list)).toMatchObject({ releases: [old] });
  // From now on 1.0.1 counts as good. The next restore takes 1.0.0 back and then puts 1.0.1 in its
  // place in the cache.
  await next("recovery:recordHealthy");
  await next(restore);
  const back = open();
  await back("recovery:recordHealthy");
  expect(await back(list)).toMatchObject({ releases: [{ id: "1.0.1", marking: "previous" }] });
  await back(restore);
  // Two restores from 1.0.1 and one from 1.0.0. Each took the file of the version it went to.
  expect(oneFile.takenBack).toEqual(["1.0.0", "1.0.0", "1.0.1"]);

  const again = open({ version: "1.0.1" });
  await again(list);
  // The last restore kept 1.0.0 again, so this is the file that the list has just offered.
  await appendFile(join(userData, "app-recovery-cache/tidewell-linux-x86_64-1.0.0.AppImage"), "x");
  expect(await again(restore)).toMatchObject({ reason: expect.stringContaining("could not be verified") });
  // Three restarts for three successful restores; the refused one adds none. Linux opens no
  // installer, as the program's file itself is exchanged.
  expect([opened, client.quitAndInstall.mock.calls.length]).toEqual([[], 3]);
});

it("gets another version for Linux from that version's own place", async () => {
  const { fetch } = createHost(["1.0.2", "1.0.1", "1.0.0"]);
  const { open, client, oneFile } = await createTestUpdates({}, { fetch });
  const ask = open({ version: "1.0.2" });
  expect(await ask(list)).toMatchObject({ releases: [{ id: "1.0.2" }, { id: "1.0.1" }, { id: "1.0.0" }] });
  // The running version stands in the list but can't be chosen.
  expect(await ask("recovery:use", "1.0.2")).toMatchObject({ reason: "That version is already installed." });
  // The feed answers with 1.0.1 although 1.0.0 was asked for. The attempt must stop before the
  // download, and nothing may be installed on quitting.
  client.offer = { version: "1.0.1" };
  expect(await ask("recovery:use", "1.0.0")).toEqual({
    ok: false,
    reason: "Recovery manifest resolved to a different version.",
  });
  expect(client.installOnQuit).toBe(false);
  client.offer = { version: "1.0.0" };
  expect(await ask("recovery:use", "1.0.0")).toEqual({ ok: true, action: "install" });
  // Only the second attempt downloaded anything, and its feed was the folder of that one version.
  expect([client.downloads, client.feeds.at(-1)?.url]).toEqual([["1.0.0"], `${ROOT}/v1.0.0`]);

  // The client still knows the older version, which must not be taken for an update.
  client.offer = { version: "1.0.3" };
  await ask("updater:check");
  client.found = "1.0.0";
  await ask("updater:download");
  expect(client.downloads.at(-1)).toBe("1.0.3");

  // An obstacle stops use, download and restart, while the list still succeeds with the reason and
  // no releases, and a check still reports the update.
  oneFile.reason = "Nothing can be written there.";
  expect(await ask("recovery:use", "1.0.0")).toEqual({ ok: false, reason: oneFile.reason });
  expect(await ask(list)).toEqual({ ok: true, reason: oneFile.reason, releases: [] });
  expect(await ask("updater:check")).toMatchObject({ available: true, obstacle: oneFile.reason });
  expect(await ask("updater:download")).toEqual({ ok: false, reason: oneFile.reason });
  // The program was moved after the download. The app would end and not come back.
  expect(await ask("updater:installAndRestart")).toEqual({ ok: false, reason: oneFile.reason });
  expect(await open({ isPackaged: false })(list)).toEqual({ ok: true, reason: "unavailable", releases: [] });
});

it("offers five versions that the organisation allows, and takes no other", async () => {
  const { fetch, host } = createHost(["1.0.6", "1.0.5", "1.0.4", "1.0.3", "1.0.2", "1.0.1", "0.9.0"]);
  const { ask, client } = await createTestUpdates({ version: "1.0.6" }, { fetch });
  const versions = async (policy?: object) =>
    (await ask(list, policy)).releases.map(({ version }: { version: string }) => version);
  // The host has seven versions and the newest five are offered, so 1.0.1 and 0.9.0 drop out.
  expect(await versions()).toEqual(["1.0.6", "1.0.5", "1.0.4", "1.0.3", "1.0.2"]);
  expect(await versions({ minimumVersion: "1.0.5" })).toEqual(["1.0.6", "1.0.5"]);
  // 1.0.1 appears here although it was beyond the five above, so the policy is applied before the
  // limit. The "v" is ignored, while a beta entry doesn't allow the stable 1.0.2.
  expect(await versions({ allowedVersions: ["v1.0.1", "1.0.2-beta"] })).toEqual(["1.0.1"]);
  // An empty list allows nothing, unlike a missing one. It also empties the choice, so even 1.0.2,
  // which the host still has, is refused below.
  expect(await versions({ allowedVersions: [] })).toEqual([]);
  for (const id of ["1.0.2", "1.0.2-beta.1", "https://x.test", undefined]) {
    expect(await ask("recovery:use", id)).toMatchObject({
      reason: expect.stringContaining("no longer available"),
    });
  }
  // Fills the choice again. Then 1.0.5 vanishes from the host, and use must notice that although
  // the version is still listed.
  await versions();
  host.versions = ["1.0.6"];
  expect(await ask("recovery:use", "1.0.5")).toMatchObject({
    reason: "This installer could not be verified. Refresh the list and try again.",
  });
  expect(client.downloads).toEqual([]);
});

it("remembers the last two healthy versions, whoever asks at once", async () => {
  const { open, userData } = await createTestUpdates();
  const record = (version: string) => open({ version })("recovery:recordHealthy");
  // Which of the three is written last isn't fixed, hence the sorting below. The repeated 1.2.4
  // must not push out 1.2.3.
  await Promise.all(["1.2.3", "1.2.4", "1.2.4"].map(record));
  const path = join(userData, "app-recovery.v1.json");
  const stored = async () => JSON.parse(await readFile(path, "utf8"));
  const { currentVersion, previousVersion } = await stored();
  expect([currentVersion, previousVersion].sort()).toEqual(["1.2.3", "1.2.4"]);
  await expect(record("1.2.5-beta.1")).rejects.toThrow("stable x.y.z");
  await record("1.2.3");
  // Whatever the order was before, recording 1.2.3 again makes it current and leaves 1.2.4 as the
  // previous one.
  expect(await stored()).toMatchObject({ currentVersion: "1.2.3", previousVersion: "1.2.4" });
  // A record made for another distribution offers no way back, so the previous version is dropped.
  expect(await open({ version: "1.2.3", distribution: "cloud" })("recovery:recordHealthy")).toMatchObject({
    previousVersion: null,
  });
  // Broken JSON doesn't make recording fail; the record starts afresh without a previous version.
  await writeFile(path, "[");
  expect(await record("1.2.3")).toMatchObject({ previousVersion: null });
});

it("lets an evaluation choose, and touches nothing", async () => {
  const candidate = { version: "1.0.0", verified: true, artifactUrl: "https://x.test/a" };
  // The second entry has 1 instead of true for `verified` and is dropped, which leaves one
  // release.
  const env = {
    TIDEWELL_EVAL_RECOVERY_CANDIDATES: JSON.stringify([candidate, { ...candidate, verified: 1 }]),
  };
  const { host, fetch } = createHost([]);
  const { ask, opened } = await createTestUpdates({ version: "1.0.1" }, { fetch, env });
  expect((await ask(list)).releases).toHaveLength(1);
  expect(await ask(restore)).toEqual({ ok: true, action: "eval" });
  expect(await ask("recovery:evalSnapshot")).toMatchObject({
    installRequests: [{ version: "1.0.0", artifactUrl: "https://x.test/a" }],
    quitRequested: false,
  });
  // Neither the host nor the system's file opener was used: the request was only noted.
  expect([host.hits, opened]).toEqual([[], []]);
});

it("finds a version's own installer in a manifest, and no other", () => {
  const manifest = [
    "version: 1.2.3",
    "files:",
    "  - url: tidewell-mac-x64-1.2.3.dmg",
    "    sha512: a",
    "  - url: https://elsewhere.test/tidewell-mac-arm64-1.2.3.dmg",
    "    sha512: b",
    "  - url: 'tidewell-mac-arm64-1.2.3.dmg'",
    "    sha512: c",
    "    size: 12",
    "path: tidewell-mac-x64-1.2.3.dmg",
    "sha512: d",
  ];
  // Windows line ends must not disturb the parser. The `path` and `sha512` at the end belong to no
  // list entry, so three entries result, not four.
  const entries = parseRecoveryManifest(manifest.join("\r\n"));
  expect(entries).toHaveLength(3);
  const target: RecoveryTarget = { platform: "darwin", arch: "arm64", distribution: "public" };
  // The x64 file has the wrong architecture, and the second has the right name on a foreign host.
  // That leaves the third, whose bare name is completed with the folder of its version.
  expect(selectRecoveryArtifact(entries, { ...target, version: "v1.2.3" })).toEqual({
    ...target,
    version: "1.2.3",
    url: `${ROOT}/v1.2.3/tidewell-mac-arm64-1.2.3.dmg`,
    sha512: "c",
  });
  expect(
    selectRecoveryArtifact(entries, { ...target, version: "1.2.3", distribution: "cloud" }),
  ).toBeUndefined();
  expect(selectRecoveryArtifact(entries, { ...target, version: "1.2.3-beta.1" })).toBeUndefined();
  // The public distribution is called "latest" in file names. Windows gets no platform suffix, and
  // Linux on arm64 names its architecture as well.
  expect(recoveryManifestName(target)).toBe("latest-mac.yml");
  expect(recoveryManifestName({ platform: "win32", arch: "x64", distribution: "cloud" })).toBe("cloud.yml");
  expect(recoveryManifestName({ platform: "linux", arch: "arm64", distribution: "enterprise" })).toBe(
    "enterprise-linux-arm64.yml",
  );
});

// Each refused row differs from an accepted address in one respect: letter case, version, channel
// folder, scheme, distribution, release folder or host. The target is Linux throughout, yet a
// Windows address passes, so this check alone doesn't tie the address to the platform.
it.each([
  [`${HOST}/Velmora-Setup-1.0.3.exe`, true],
  [`${HOST}/velmora-setup-1.0.3.exe`, false],
  [`${HOST}/Velmora-Setup-1.0.4.exe`, false],
  ["https://releases.tidewell.example/win/alpha/Velmora-Setup-1.0.3.exe", false],
  ["http://releases.tidewell.example/win/stable/Velmora-Setup-1.0.3.exe", false],
  [`${ROOT}/v1.0.3/tidewell-linux-x86_64-1.0.3.AppImage`, true],
  [`${ROOT}/v1.0.3/tidewell-cloud-linux-x86_64-1.0.3.AppImage`, false],
  [`${ROOT}/v1.0.2/tidewell-linux-x86_64-1.0.3.AppImage`, false],
  ["https://evil.test/win/stable/Velmora-Setup-1.0.3.exe", false],
])("takes %s for an installer of 1.0.3: %s", (url, expected) => {
  const target = { version: "1.0.3", platform: "linux", arch: "x64", distribution: "public", sha512: "x" };
  expect(validRecoveryArtifactIdentity({ ...target, url })).toBe(expected);
});
