/*
 * Runs the delivery, removal and seeding of credentials against a fake engine while each attempt
 * to make room on the disk fails. One key lies in the engine's file already and the other doesn't,
 * so the two take different ways through the same pass. The engine's request log at the end covers
 * all three steps.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { FakeEngine, startProxyServer } from "../../engine/proxy/proxy.fixture.ts";
import { writeGlobalRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { EnvService, setEnvServiceForConfig } from "../../platform/store/env-store.ts";
import { seedEngineCredentials, syncManagedProviderAuth } from "./credential-delivery.ts";

// Vitest hoists this call above the imports, so the modules loaded there get the failing function
// too.
vi.mock(import("@tidewell/base/files.ts"), async (load) => ({
  ...(await load()),
  makeRoom: () => Promise.reject(Object.assign(new Error("no space left"), { code: "ENOSPC" })),
}));

it("has an engine change no credential while the disk is full, but lets it serve", async () => {
  const engine = await FakeEngine.start();
  const { config, folder, stop } = await startProxyServer(engine, { pooled: true });
  onTestFinished(stop);
  vi.stubEnv("XDG_DATA_HOME", folder);
  mkdirSync(join(folder, "opencode"));
  // Groq's key equals the stored one, so it counts as delivered without a request. Anthropic has
  // no entry here and would need a PUT.
  writeFileSync(join(folder, "opencode/auth.json"), '{"groq":{"type":"api","key":"there"}}');
  const env = new EnvService({ path: join(folder, "env.json") });
  setEnvServiceForConfig(config, env);
  await env.upsertMany([
    { key: "A_API_KEY", value: "new" },
    { key: "GROQ_API_KEY", value: "there" },
  ]);
  const provider = { anthropic: { env: ["A_API_KEY"] }, groq: { env: ["GROQ_API_KEY"] } };
  await writeGlobalRuntimeOpencodeConfig(config, () => ({ provider }));

  const result = await syncManagedProviderAuth({ config, env });
  expect(result).toMatchObject({ delivered: ["groq"], failed: [{ providerId: "anthropic" }] });
  await writeGlobalRuntimeOpencodeConfig(config, () => ({ provider: { anthropic: provider.anthropic } }));
  // The dropped provider isn't reported as removed, because its removal failed and is still owed.
  expect(await syncManagedProviderAuth({ config, env })).toMatchObject({ removed: [] });
  const [workspace] = config.workspaces;
  if (!workspace) throw new Error("There is a workspace");
  const next = { workspace, generationId: "next", baseUrl: engine.url, username: "a", password: "b" };
  // A rejection here would fail the test: an engine must be able to start serving despite the full
  // disk.
  await seedEngineCredentials(config, next);
  expect(engine.requests).toEqual([]);
});
