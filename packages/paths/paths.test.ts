/*
 * Checks the locations by handing the functions a made-up environment, home folder and platform,
 * so that results for three systems can be compared on one. Most expectations are plain strings,
 * and no file has to exist for them. The engine's configuration files are different: which one is
 * chosen depends on what lies on the disk, so those tests work in a temporary folder that is made
 * before each test and removed after it.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import {
  desktopBootstrapPath,
  globalOpencodeConfigDir,
  globalOpencodeConfigFiles,
  legacyDesktopBootstrapPath,
  normalizeWorkspaceRootPath,
  opencodeCacheDirs,
  opencodeDataDirs,
  type PathInputs,
  resolveGlobalOpencodeConfigPath,
  resolveOpencodeConfigFilePath,
  resolveWorkspaceOpencodeConfigPath,
  tidewellEnvStorePath,
  tidewellServerConfigPath,
  tidewellServerDataDir,
} from "./index.ts";

/**
 * An empty `env` replaces the whole environment of the process, so variables set on the
 * developer's machine can't change a result.
 */
const mac: PathInputs = { env: {}, homeDir: "/Users/user", platform: "darwin" };
const linux: PathInputs = { env: {}, homeDir: "/home/user", platform: "linux" };
const windows: PathInputs = {
  env: { APPDATA: "C:\\Roaming", LOCALAPPDATA: "C:\\Local" },
  homeDir: "C:\\Users\\user",
  platform: "win32",
};

describe("locations", () => {
  // The columns are the inputs, the folder of the server's configuration, that of the bootstrap
  // file, the server's data, the engine's data folders and the engine's cache. On Windows the
  // first two differ: one roams, the other is local.
  it.each([
    [
      mac,
      "/Users/user/.config/tidewell",
      "/Users/user/.config/tidewell",
      "/Users/user/.tidewell/tidewell-server",
      ["/Users/user/.local/share/opencode", "/Users/user/Library/Application Support/opencode"],
      "/Users/user/.cache/opencode",
    ],
    [
      linux,
      "/home/user/.config/tidewell",
      "/home/user/.config/tidewell",
      "/home/user/.tidewell/tidewell-server",
      ["/home/user/.local/share/opencode"],
      "/home/user/.cache/opencode",
    ],
    [
      windows,
      "C:\\Roaming\\tidewell",
      "C:\\Local\\tidewell",
      "C:\\Users\\user\\.tidewell\\tidewell-server",
      ["C:\\Users\\user\\.local\\share\\opencode", "C:\\Roaming\\opencode"],
      "C:\\Users\\user\\.cache\\opencode",
    ],
  ])(
    "follow the rules of $platform, wherever this runs",
    (inputs, config, bootstrap, data, engine, cache) => {
      // Written out by hand, because `join` from `node:path` would use the separator of the system
      // that runs the test.
      const separator = inputs.platform === "win32" ? "\\" : "/";
      expect(tidewellServerConfigPath(inputs)).toBe(`${config}${separator}server.json`);
      expect(tidewellEnvStorePath(inputs)).toBe(`${config}${separator}env.json`);
      expect(desktopBootstrapPath(inputs)).toBe(`${bootstrap}${separator}desktop-bootstrap.json`);
      expect(tidewellServerDataDir(inputs)).toBe(data);
      // The order counts, as `opencodeDatabasePath` starts from the first folder.
      expect(opencodeDataDirs(inputs)).toEqual(engine);
      expect(opencodeCacheDirs(inputs)).toEqual([cache]);
    },
  );

  it("move with the environment, except for the legacy bootstrap file", () => {
    const moved = { ...linux, env: { XDG_CONFIG_HOME: "/xdg", TIDEWELL_DATA_DIR: "/data" } };
    expect(tidewellServerConfigPath(moved)).toBe("/xdg/tidewell/server.json");
    expect(tidewellServerDataDir(moved)).toBe("/data");
    expect(desktopBootstrapPath(moved)).toBe("/xdg/tidewell/desktop-bootstrap.json");
    expect(legacyDesktopBootstrapPath(moved)).toBe("/home/user/.config/tidewell/desktop-bootstrap.json");
    // This variable names the file itself, so nothing is appended to it.
    expect(tidewellServerConfigPath({ ...linux, env: { TIDEWELL_SERVER_CONFIG: "/etc/x.json" } })).toBe(
      "/etc/x.json",
    );
  });

  it("put the bootstrap file of development mode into the profile, whatever else is set", () => {
    const env = { TIDEWELL_DEV_MODE: "1", XDG_CONFIG_HOME: "/xdg" };
    expect(desktopBootstrapPath({ ...linux, env, userDataDir: "/profile" })).toBe(
      "/profile/tidewell-dev-data/home/.config/tidewell/desktop-bootstrap.json",
    );
    // Without a profile folder, development mode has no effect here and the XDG folder decides.
    expect(desktopBootstrapPath({ ...linux, env })).toBe("/xdg/tidewell/desktop-bootstrap.json");
    const named = { ...env, TIDEWELL_DESKTOP_BOOTSTRAP_PATH: " /named.json " };
    expect(desktopBootstrapPath({ ...linux, env: named, userDataDir: "/profile" })).toBe("/named.json");
  });

  it("pass over engine folders that are relative, empty or hold a line break", () => {
    // Each value fails a different check in `folderFromEnv`: not absolute, empty, or absolute with
    // a control character. Both variables are rejected together, which leaves the default below
    // the home folder.
    for (const value of ["relative", "", "/xdg\n"]) {
      const env = { OPENCODE_CONFIG_DIR: value, XDG_CONFIG_HOME: value };
      expect(globalOpencodeConfigDir({ ...linux, env })).toBe("/home/user/.config/opencode");
    }
    // The folder is taken as it is, while one from `XDG_CONFIG_HOME` gets "opencode" appended.
    expect(globalOpencodeConfigDir({ ...linux, env: { OPENCODE_CONFIG_DIR: "/own" } })).toBe("/own");
  });
});

describe("engine configuration files", () => {
  let folder: string;
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "tidewell-paths-"));
  });
  afterEach(() => rmSync(folder, { recursive: true, force: true }));

  it("are found as they exist, JSONC first, and JSONC is the one to create", () => {
    // Platform and home folder stay real, since the paths must work on the disk of the running
    // system.
    const inputs = { env: { XDG_CONFIG_HOME: folder } };
    const engine = join(folder, "opencode");
    mkdirSync(engine);
    // Functions instead of paths, because the answer changes as files appear. The two roots hold
    // separate files, so the first round leaves nothing that the second would find.
    for (const [root, resolvePath] of [
      [engine, () => resolveGlobalOpencodeConfigPath(inputs)],
      [folder, () => resolveWorkspaceOpencodeConfigPath(folder, inputs)],
    ] as const) {
      // Neither file exists yet, so the first candidate is returned as the one to create.
      expect(resolvePath()).toBe(join(root, "opencode.jsonc"));
      writeFileSync(join(root, "opencode.json"), "{}");
      expect(resolvePath()).toBe(join(root, "opencode.json"));
      writeFileSync(join(root, "opencode.jsonc"), "{}");
      expect(resolvePath()).toBe(join(root, "opencode.jsonc"));
    }
    // The engine takes the last one's value.
    const names = ["config.json", "opencode.json", "opencode.jsonc"];
    // Without `OPENCODE_CONFIG_DIR` both folders are the same, and the set reduces their four
    // paths to two. `config.json` is listed although it was never written, as this function
    // doesn't look at the disk.
    expect(globalOpencodeConfigFiles(inputs)).toEqual(names.map((name) => join(engine, name)));
  });

  it("are one for all workspaces when the global configuration is switched on", () => {
    const env = { XDG_CONFIG_HOME: folder };
    const global = join(folder, "opencode", "opencode.jsonc");
    const on = { env: { ...env, TIDEWELL_GLOBAL_ENGINE_CONFIG: "1" } };
    // The switch outweighs the project scope, and the root "/work" is ignored.
    expect(resolveOpencodeConfigFilePath("project", "/work", on)).toBe(global);
    expect(resolveOpencodeConfigFilePath("global", "/work", { env })).toBe(global);
    expect(resolveOpencodeConfigFilePath("project", "/work", { env })).toBe(join("/work", "opencode.jsonc"));
  });
});

// A blank path stays empty instead of turning into ".", and a root keeps its final separator: on
// Windows, "C:" alone would mean the current folder of that drive. The prefix `\\?\` is dropped,
// and its UNC form becomes an ordinary network path.
it.each([
  ["linux", "  ", ""],
  ["linux", " /home/user//work/./x/../ ", "/home/user/work"],
  ["linux", "/", "/"],
  ["win32", "\\\\?\\C:\\Users\\me\\", "C:\\Users\\me"],
  ["win32", "//?/UNC/server/share/x", "\\\\server\\share\\x"],
  ["win32", "C:/", "C:\\"],
] as const)("on %s the workspace root %j is %j", (platform, path, expected) => {
  expect(normalizeWorkspaceRootPath(path, { platform })).toBe(expected);
});
