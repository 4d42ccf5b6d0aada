/*
 * Checks which paths a plan deletes and which it keeps, for made-up homes on Linux, macOS and
 * Windows. The tests hand environment, home, platform and profile folder to the plan's functions
 * and compare the resulting path strings; they carry out no removal. As the platform is an input,
 * the rules of one system can be checked on another. The shared Linux input is spread into new
 * objects and never changed, so the tests don't depend on their order.
 */
import { expect, it } from "vitest";
import { settingsFolder } from "./pending-file-name.ts";
import { buildNukeManifest, pendingNukePath, resolveNukePlan } from "./plan.ts";

const linux = {
  env: {},
  homedir: "/nowhere/me",
  platform: "linux",
  userDataPath: "/nowhere/me/.config/com.marblefinch.tidewell",
};

it("holds what app, server and engine keep, and spares workspaces and the organisation's set-up", () => {
  const manifest = buildNukeManifest({ ...linux, workspacePaths: ["/nowhere/me/garden"] });
  const home = (names: string[]) => names.map((name) => `/nowhere/me/${name}`);
  expect(manifest.deletePaths).toEqual(
    expect.arrayContaining(
      home([
        ".config/com.marblefinch.tidewell",
        ".config/tidewell",
        ".config/tidewell/tokens.json",
        ".config/tidewell/runtime.sqlite-wal",
        ".config/opencode",
        ".local/share/opencode",
        ".local/state/opencode",
        ".cache/opencode",
        ".tidewell/tidewell-server",
        ".tidewell/tidewell-orchestrator",
        "garden/.opencode/tidewell",
        "garden/.opencode/tidewell.json",
      ]),
    ),
  );
  // Of a workspace, just the product's own entries below ".opencode" may go, not the root.
  expect(manifest.deletePaths).not.toContain("/nowhere/me/garden");
  const bootstrap = "/nowhere/me/.config/tidewell/desktop-bootstrap.json";
  expect(manifest).toMatchObject({ bootstrapPath: bootstrap, preserveBootstrapPath: bootstrap });
  // The folder around this file is listed for deletion all the same, so the file depends on its
  // entry in preservePaths.
  expect(manifest.deletePaths).not.toContain(bootstrap);
  expect(manifest.preservePaths).toEqual(
    expect.arrayContaining([
      bootstrap,
      ...home([".opencode/bin", "garden", "garden/.opencode/tidewell/outbox"]),
    ]),
  );
  // The path is still reported, but a null preserveBootstrapPath moves the file to the deletions.
  // The pending file derives its preserveBootstrap from that null.
  const withoutSetUp = buildNukeManifest({ ...linux, preserveBootstrap: false });
  expect(withoutSetUp).toMatchObject({ bootstrapPath: bootstrap, preserveBootstrapPath: null });
  expect(withoutSetUp.deletePaths).toContain(bootstrap);
});

it("follows the rules of Windows, wherever it is made", () => {
  // OPENCODE_CONFIG_DIR differs from "C:\Roaming\opencode" in case alone, which Windows ignores.
  // The folder is still expected under the usual spelling below.
  const input = {
    env: { APPDATA: "C:\\Roaming", LOCALAPPDATA: "C:\\Local", OPENCODE_CONFIG_DIR: "c:\\roaming\\OPENCODE" },
    homedir: "C:\\Users\\me",
    platform: "win32",
    userDataPath: "C:\\Roaming\\com.marblefinch.tidewell",
  };
  const { deletePaths, preserveBootstrapPath } = buildNukeManifest(input);
  // The app's first steps look for the file there.
  const settings = settingsFolder({ env: input.env, homeDir: input.homedir, platform: "win32" });
  expect(pendingNukePath(input)).toBe(`${settings}\\.nuke-pending.json`);
  expect(settings).toBe("C:\\Local\\tidewell");
  expect(preserveBootstrapPath).toBe("C:\\Local\\tidewell\\desktop-bootstrap.json");
  for (const path of [
    "C:\\Roaming\\tidewell",
    "C:\\Local\\tidewell",
    "C:\\Roaming\\opencode",
    "C:\\Users\\me\\.cache\\opencode",
  ]) {
    expect(deletePaths).toContain(path);
  }
  // Many names in the lists of places contain "/", such as "web/app/Default". One left in a result
  // would mean that it was not joined by the rules of Windows.
  expect(deletePaths.filter((path) => path.includes("/"))).toEqual([]);
});

it("keeps a profile that is apart to itself", () => {
  const userDataPath = "/nowhere/me/.config/com.marblefinch.tidewell.dev";
  const workspacePaths = ["/nowhere/me/garden"];
  for (const env of [
    { TIDEWELL_DEV_MODE: "1" },
    { TIDEWELL_DESKTOP_APP_IDENTIFIER: "com.marblefinch.tidewell.dev" },
  ]) {
    const plan = resolveNukePlan({ ...linux, userDataPath, workspacePaths, env });
    // The workspace is passed in so that its ".opencode/tidewell" would show up here if shared
    // places were included.
    const outside = plan.manifest.deletePaths.filter((path) => !path.startsWith(userDataPath));
    // Chromium keeps its cache apart from the profile, under the same name.
    expect(outside).toEqual(["/nowhere/me/.cache/com.marblefinch.tidewell.dev"]);
    expect(plan.manifest.deletePaths).toContain(userDataPath);
    expect(plan.pendingPath).toBe(`${userDataPath}/.nuke-pending.json`);
  }
});

it("ends sign-ins and forgets what was agreed to, whatever the profile's folder is called", () => {
  // The name "apps" is not the app's identifier, so the profile's files and folders are listed one
  // by one instead of the whole folder.
  const { deletePaths } = buildNukeManifest({ ...linux, userDataPath: "/nowhere/me/apps" });
  const secrets = ["organisation-session.bin", "trusted-folders.json", "local-managed-mcp-vault-key.bin"];
  expect(deletePaths).toEqual(expect.arrayContaining(secrets.map((name) => `/nowhere/me/apps/${name}`)));
  expect(deletePaths).not.toContain("/nowhere/me/apps");
});

it("spares a folder that the environment names, unless it lies in a hidden folder", () => {
  // A hidden name counts below the home, as in the first row. In the second, ".." cancels it and
  // leaves "Documents". In the third, ".homes" surrounds the home itself and so proves nothing. In
  // the fourth, the folder is hidden but lies in the workspace "Garden", as macOS paths are
  // compared without regard to case.
  for (const [platform, homedir, XDG_CONFIG_HOME, isOurs] of [
    ["linux", "/nowhere/me", "/nowhere/me/.settings", true],
    ["linux", "/nowhere/me", "/nowhere/me/.settings/../Documents", false],
    ["linux", "/nowhere/.homes/me", "/nowhere/.homes/shared", false],
    ["darwin", "/Nowhere/me", "/nowhere/me/garden/.settings", false],
    ["darwin", "/Nowhere/me", "/nowhere/me/documents", false],
  ] as const) {
    const { deletePaths } = buildNukeManifest({
      env: { XDG_CONFIG_HOME },
      homedir,
      platform,
      userDataPath: `${homedir}/profile`,
      workspacePaths: [`${homedir}/Garden`],
    });
    // Mirrors how joining resolves "..": "/nowhere/me/.settings/../Documents" becomes
    // "/nowhere/me/Documents". The other rows stay as they are.
    const folder = `${XDG_CONFIG_HOME.replace(".settings/../", "")}/opencode`;
    // The folder stands on both sides so that a failure names the row it comes from.
    expect([folder, deletePaths.includes(folder)]).toEqual([folder, isOurs]);
  }
});
