import { expect, it } from "vitest";
import { buildNukeManifest, resolveNukePlan } from "./plan.ts";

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
  expect(manifest.deletePaths).not.toContain("/nowhere/me/garden");
  const bootstrap = "/nowhere/me/.config/tidewell/desktop-bootstrap.json";
  expect(manifest).toMatchObject({ bootstrapPath: bootstrap, preserveBootstrapPath: bootstrap });
  expect(manifest.deletePaths).not.toContain(bootstrap);
  expect(manifest.preservePaths).toEqual(
    expect.arrayContaining([
      bootstrap,
      ...home([".opencode/bin", "garden", "garden/.opencode/tidewell/outbox"]),
    ]),
  );
  const withoutSetUp = buildNukeManifest({ ...linux, preserveBootstrap: false });
  expect(withoutSetUp).toMatchObject({ bootstrapPath: bootstrap, preserveBootstrapPath: null });
  expect(withoutSetUp.deletePaths).toContain(bootstrap);
});

it("follows the rules of Windows, wherever it is made", () => {
  const { deletePaths, preserveBootstrapPath } = buildNukeManifest({
    env: { APPDATA: "C:\\Roaming", LOCALAPPDATA: "C:\\Local", OPENCODE_CONFIG_DIR: "c:\\roaming\\OPENCODE" },
    homedir: "C:\\Users\\me",
    platform: "win32",
    userDataPath: "C:\\Roaming\\com.marblefinch.tidewell",
  });
  expect(preserveBootstrapPath).toBe("C:\\Local\\tidewell\\desktop-bootstrap.json");
  for (const path of [
    "C:\\Roaming\\tidewell",
    "C:\\Local\\tidewell",
    "C:\\Roaming\\opencode",
    "C:\\Users\\me\\.cache\\opencode",
  ]) {
    expect(deletePaths).toContain(path);
  }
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
    const outside = plan.manifest.deletePaths.filter((path) => !path.startsWith(userDataPath));
    expect(outside).toEqual([]);
    expect(plan.manifest.deletePaths).toContain(userDataPath);
    expect(plan.pendingPath).toBe(`${userDataPath}/.nuke-pending.json`);
  }
});
