import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { testHome } from "../../platform/store/store.fixture.ts";
import { adoptWorkspaceEngineConfig } from "./adopt-engine-config.ts";

// Root, as whom the tests may run, can write everywhere.
vi.mock(import("@tidewell/base/folder-access.ts"), async (original) => ({
  ...(await original()),
  canRemove: async (path) => !path.includes("to-read"),
}));

it("leaves wanted settings in a folder that can only be read, where they hold for that folder alone", async () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const { folder } = testHome();
  vi.stubEnv("TIDEWELL_GLOBAL_ENGINE_CONFIG", "1");
  vi.stubEnv("OPENCODE_CONFIG_DIR", join(folder, "engine"));
  const adopt = (name: string) => {
    const root = join(folder, name);
    mkdirSync(root);
    writeFileSync(join(root, "opencode.json"), '{ "model": "acme/large" }');
    return adoptWorkspaceEngineConfig(root);
  };
  expect(await adopt("to-read")).toBe(false);
  expect(readdirSync(join(folder, "to-read"))).toEqual(["opencode.json"]);
  expect(existsSync(join(folder, "engine/opencode.jsonc"))).toBe(false);
  expect(await adopt("work")).toBe(true);
});
