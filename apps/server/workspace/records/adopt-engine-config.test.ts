/*
 * Rewrites a workspace's engine file from within the callback, once for each decision, and then
 * expects the newer text in the one file that is left in the workspace.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { testHome } from "../../platform/store/store.fixture.ts";
import { adoptWorkspaceEngineConfig } from "./adopt-engine-config.ts";

it.each(["use", "drop", "wait"] as const)(
  "loses nothing that is saved while the file moves: %s",
  async (decision) => {
    const { folder } = testHome();
    const root = join(folder, "work");
    mkdirSync(root);
    vi.stubEnv("TIDEWELL_GLOBAL_ENGINE_CONFIG", "1");
    // This folder lies beside the workspace, so nothing written there shows up in the listing
    // below.
    vi.stubEnv("OPENCODE_CONFIG_DIR", join(folder, "engine"));
    try {
      const path = join(root, "opencode.json");
      writeFileSync(path, '{ "model": "a/older" }');
      await adoptWorkspaceEngineConfig(root, () => {
        writeFileSync(path, '{ "model": "a/newer" }');
        return decision;
      });
      // In an empty folder the name falls back to "", which fails the pattern check.
      const [left = "", ...others] = readdirSync(root);
      expect(others).toEqual([]);
      expect(left).toMatch(/^opencode\.json\.unused-/);
      expect(readFileSync(join(root, left), "utf8")).toContain("newer");
    } finally {
      vi.unstubAllEnvs();
    }
  },
);
