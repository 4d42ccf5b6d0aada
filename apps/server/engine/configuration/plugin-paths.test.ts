/*
 * Checks where plugins are looked for and which registrations count as policy plugins. The first
 * test imports the real files from the built server's folder, so it needs a finished build; the
 * others only compare paths. Some cases change the environment and `process`, which are put back
 * after each test.
 */
import { join, normalize } from "node:path";
import { pathToFileURL } from "node:url";
import { afterEach, describe, expect, it, vi } from "vitest";
import {
  builtInPluginPaths,
  isManagedPolicyPlugin,
  managedPolicyPluginPath,
  tidewellGatewayQuotaV2PluginPath,
  tidewellPluginPath,
} from "./plugin-paths.ts";

afterEach(() => {
  vi.unstubAllEnvs();
  // `resourcesPath` is set directly on `process`, so unstubbing the environment doesn't remove it.
  // Left behind, it would redirect the next case inside the archive.
  Reflect.deleteProperty(process, "resourcesPath");
});

it("finds plugins that load and give their hooks", async () => {
  const paths = [...builtInPluginPaths(), tidewellGatewayQuotaV2PluginPath()];
  // Ten built-in plugins and the one for the second generation. The set makes a path listed twice
  // lower the count.
  expect(new Set(paths).size).toBe(11);
  for (const path of paths) {
    const plugin = await import(/* @vite-ignore */ pathToFileURL(path).href);
    expect(await plugin.default({})).toBeTypeOf("object");
  }
});

describe("the place of a plugin", () => {
  // The archive's name occurs twice, to show that the path is cut at the first one. A cut at the
  // second would still lie inside the archive.
  const packed = join("/apps", "velmora", "resources", "app.pack", "server", "app.pack");

  it.each<[string, string, string | undefined, string]>([
    ["a built server", "/srv/dist", undefined, "/srv/dist/opencode-plugins/p.js"],
    ["the packaged app", packed, " /res ", "/res/opencode-plugins/p.js"],
    ["no reported resources", packed, undefined, "/apps/velmora/resources/opencode-plugins/p.js"],
    [
      "reported resources inside the archive",
      packed,
      packed,
      "/apps/velmora/resources/opencode-plugins/p.js",
    ],
    [
      "a folder that only resembles the archive",
      "/my-app.pack",
      "/res",
      "/my-app.pack/opencode-plugins/p.ts",
    ],
  ])("%s", (_name, here, resourcesPath, path) => {
    if (resourcesPath) Object.assign(process, { resourcesPath });
    expect(tidewellPluginPath("p", here)).toBe(normalize(path));
    // The override wins over every place in the table, and its plugins always end in ".js", even
    // where the row expects ".ts".
    vi.stubEnv("TIDEWELL_EXTENSIONS_PLUGIN_DIR", "/mine");
    expect(tidewellPluginPath("p", here)).toBe(normalize("/mine/p.js"));
  });
});

it("knows this installation's policy plugins by path and by URL", () => {
  expect(isManagedPolicyPlugin(managedPolicyPluginPath())).toBe(true);
  expect(isManagedPolicyPlugin(pathToFileURL(managedPolicyPluginPath(true)).href)).toBe(true);
  expect(isManagedPolicyPlugin("/elsewhere/managed-policy.js")).toBe(false);
  // fileURLToPath throws on an encoded slash, and such a registration has to count as foreign
  // instead of failing.
  expect(isManagedPolicyPlugin("file://host/%2F")).toBe(false);
});
