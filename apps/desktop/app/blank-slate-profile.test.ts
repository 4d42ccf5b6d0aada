/*
 * Checks the throw-away profile from its making to its deletion. The first cases hand in their own
 * environment objects and folder makers, so they change neither the real environment nor the disk,
 * and compare the paths that come back. The last case bundles the clean-up program and runs it in
 * a Node process of its own, next to a second process that plays the app.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, posix, win32 } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { describe, expect, it, onTestFinished } from "vitest";
import { until } from "../../../tests/support/until.ts";
import { prepareBlankSlateProfile, resolveBlankSlateLaunch } from "./blank-slate-profile.ts";

describe("a throw-away profile", () => {
  it("is made for the flag alone", () => {
    const env = { HOME: "/home/me" };
    const createTempRoot = () => {
      throw new Error("Nothing may be made");
    };
    // The flag counts only as a whole argument, so "--blank-slate=1" starts the app as usual.
    for (const argv of [["app"], ["app", "--blank-slate=1"]]) {
      expect(prepareBlankSlateProfile({ argv, env, createTempRoot })).toBeNull();
    }
    expect(env).toEqual({ HOME: "/home/me" });
    const launch = { enabled: false, appName: "Velmora", userDataPath: null };
    expect(resolveBlankSlateLaunch({ appName: "Velmora", profile: null })).toEqual(launch);
  });

  // The platform picks the path rules, so the Windows layout can be checked on any system.
  it.each([
    ["linux", "/tmp", posix],
    ["win32", "C:\\Temp", win32],
  ] as const)("takes everything that anybody stores on %s", (platform, temporaryDirectory, paths) => {
    const made: string[] = [];
    const env: NodeJS.ProcessEnv = { HOME: "/home/me", TIDEWELL_DESKTOP_DISTRIBUTION: "cloud" };
    const profile = prepareBlankSlateProfile({
      argv: ["app", "link", "--blank-slate"],
      env,
      platform,
      temporaryDirectory,
      // The real maker, mkdtemp, appends random characters to the prefix. The fixed "1" makes the
      // root predictable.
      createTempRoot: (prefix) => `${prefix}1`,
      createDirectory: (path) => made.push(path),
    });
    if (!profile) throw new Error("No profile");
    const root = paths.join(temporaryDirectory, "tidewell-test-profile-1");
    const places = [...made, ...Object.values(profile.environment), profile.userDataPath];
    // Paths outside the root stay in the filtered list, so a failure shows which ones they are.
    expect(places.filter((path) => !path.startsWith(root + paths.sep))).toEqual([]);
    // HOME and USERPROFILE share one folder, and five variables name files in tidewell/config, so
    // 17 variables need 17 - 1 - 4 = 12 folders. A new variable or folder changes these counts.
    expect([made.length, Object.keys(profile.environment).length]).toEqual([12, 17]);
    expect(env).toEqual({ ...profile.environment, TIDEWELL_DESKTOP_DISTRIBUTION: "cloud" });
    expect(env.HOME).toBe(profile.homePath);
    expect(resolveBlankSlateLaunch({ appName: "Velmora", profile }).appName).toBe("Velmora - Test profile");
  });

  // HOME moves into the profile, so the key's path has to be worked out from the old HOME first. A
  // path that is given already wins.
  it.each([
    [{}, "/home/me/.Xauthority"],
    [{ XAUTHORITY: "/run/key" }, "/run/key"],
  ])("leaves the display open: %j", (given, key) => {
    const env: NodeJS.ProcessEnv = { HOME: "/home/me", DISPLAY: ":0", ...given };
    const nothing = { createTempRoot: (prefix: string) => `${prefix}1`, createDirectory: () => {} };
    prepareBlankSlateProfile({ argv: ["app", "--blank-slate"], env, platform: "linux", ...nothing });
    expect(env.XAUTHORITY).toBe(key);
  });

  it("is deleted when the app has ended, not before", async () => {
    const folder = await mkdtemp(join(tmpdir(), "tidewell-cleanup-"));
    onTestFinished(() => rm(folder, { recursive: true, force: true }));
    const program = join(folder, "cleanup.mjs");
    const profile = join(folder, "profile/data");
    await mkdir(profile, { recursive: true });
    await build({
      entryPoints: [fileURLToPath(new URL("blank-slate-cleanup.ts", import.meta.url))],
      outfile: program,
      bundle: true,
      platform: "node",
      format: "esm",
    });
    // Lives until its standard input is closed, so the test decides when the app ends.
    const app = spawn(process.execPath, ["-e", "process.stdin.resume()"], {
      stdio: ["pipe", "ignore", "ignore"],
    });
    const cleanup = spawn(process.execPath, [program, String(app.pid), join(folder, "profile")]);
    // Listens before anything else is awaited, or an early exit would be missed.
    const ended = once(cleanup, "exit");
    // Long enough for a worker that does not wait.
    const first = await Promise.race([ended, new Promise((resolve) => setTimeout(resolve, 300, "waits"))]);
    expect([first, existsSync(profile)]).toEqual(["waits", true]);
    app.stdin.end();
    // After each deletion the clean-up sleeps for a second before it looks for the folder, which
    // leaves time to make it again.
    await until(() => !existsSync(profile));
    // The folder comes back as if a program of the app had written there while ending.
    await mkdir(profile, { recursive: true });
    // Code 0 means that a later round found the folder gone. Ten rounds in vain would give 1.
    expect(await ended).toEqual([0, null]);
    expect(existsSync(join(folder, "profile"))).toBe(false);
  });
});
