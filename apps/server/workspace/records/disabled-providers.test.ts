/*
 * Sets up three places that switch providers off, namely a workspace file, a global file and the
 * server's own settings, then reads the joined list before and after one provider is switched on.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { testConfig } from "../../platform/model/config.fixture.ts";
import { writeGlobalRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { readDisabledProviders, switchProviderOn } from "./disabled-providers.ts";

it("finds the providers that are switched off in any file or by the server, and switches one on in all of them", async () => {
  const { folder } = testHome();
  onTestFinished(() => void vi.unstubAllEnvs());
  // Must come before the reads, so that the global file is looked for in the test's folder and not
  // in the user's.
  vi.stubEnv("XDG_CONFIG_HOME", folder);
  const [own, global] = [join(folder, "work/opencode.json"), join(folder, "opencode/opencode.jsonc")];
  mkdirSync(join(folder, "work"));
  mkdirSync(join(folder, "opencode"));
  writeFileSync(own, '{ "disabled_providers": ["acme"] }');
  writeFileSync(global, '{\n  // Mine\n  "disabled_providers": ["acme", "other"]\n}\n');
  const config = testConfig({ configPath: join(folder, "server.json") });
  // "acme" stands in all three places, while "other" and "third" stand in one each, so a place
  // that is skipped shows in the results.
  await writeGlobalRuntimeOpencodeConfig(config, () => ({ disabled_providers: ["acme", "third"] }));
  const workspace = { path: join(folder, "work") };

  expect((await readDisabledProviders(config, workspace)).sort()).toEqual(["acme", "other", "third"]);
  await switchProviderOn(config, workspace, "acme");
  expect((await readDisabledProviders(config, workspace)).sort()).toEqual(["other", "third"]);
  expect(readFileSync(global, "utf8")).toContain("// Mine");
});
