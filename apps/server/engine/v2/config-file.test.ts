/*
 * Checks the configuration document that is rendered for the second-generation engine, and the
 * class that keeps it on disk. The first tests call the pure functions with providers and models
 * and compare the resulting objects. The last one writes to a temporary folder, with a policy
 * callback that can be made to fail, and reads the file back to see which state each write held.
 */
import { mkdtemp, readdir, readFile, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { EngineV2ConfigFile, nativeModelVariants, renderOpencodeV2Config } from "./config-file.ts";

const provider = { id: "p", name: "P", apiKey: "key", models: [] };

it("describes a model by what its record says", () => {
  const thinking = { thinking: { budget: 5 } };
  const config = {
    id: "engine-id",
    reasoning: true,
    tool_call: false,
    limit: { context: 9 },
    status: "deprecated",
    variants: {
      high: { reasoningEffort: "high" },
      CustomExact: { disabled: false, ...thinking },
      hidden: { disabled: true },
    },
  };
  const models = [
    { id: "plain", name: "Plain" },
    { id: "rich", name: "Rich", config },
  ];
  // `region` is passed on, but `name` is not: the result has the provider's id "p" there, so a
  // setting can't override it.
  const settings = { region: "eu", name: "replaced" };
  const document = renderOpencodeV2Config({ providers: [{ ...provider, settings, models }], skills: [] });
  // The plain model shows the defaults for a record without `config`. The rich one shows that a
  // given limit replaces the default as a whole: `{ context: 9 }` gets no output limit. Its hidden
  // variant is dropped, and the "deprecated" status turns into `disabled`.
  expect(document.providers).toEqual({
    p: {
      name: "P",
      package: "@opencode-ai/ai/providers/openai-compatible",
      settings: { region: "eu", apiKey: "key", name: "p" },
      models: {
        plain: {
          name: "Plain",
          capabilities: { tools: true, input: ["text"], output: ["text"] },
          limit: { context: 128_000, output: 8192 },
        },
        rich: {
          name: "Rich",
          modelID: "engine-id",
          capabilities: { tools: false, input: ["text"], output: ["text", "reasoning"] },
          limit: { context: 9 },
          variants: [
            { id: "high", settings: { providerOptions: { reasoningEffort: "high" } } },
            { id: "CustomExact", settings: { providerOptions: thinking } },
          ],
          disabled: true,
        },
      },
    },
  });
  // `toEqual` ignores keys whose value is undefined, so the keys are compared by themselves. An
  // empty skill list leaves no `skills` key.
  expect(Object.keys(document)).toEqual(["$schema", "providers"]);
});

it("offers the fast choice of a cloud model", () => {
  // The marker is itself disabled, yet still yields choices: each effort alone, each with the fast
  // tier, and the fast tier without an effort. One effort thus gives three variants.
  const marker = { disabled: true, tidewellNativeFast: 1, reasoningEfforts: ["low"] };
  const variants = nativeModelVariants({ __tidewell_catalog_fast_v1: marker });
  expect(variants).toEqual([
    { id: "low", settings: { providerOptions: { reasoningEffort: "low" } } },
    { id: "low-fast", settings: { providerOptions: { reasoningEffort: "low", serviceTier: "priority" } } },
    { id: "fast", settings: { providerOptions: { serviceTier: "priority" } } },
  ]);
});

it("loads the gateway plugin for gateway providers only", () => {
  // Ends with a slash, which the plugin's options must not have; hence the `slice` in the
  // expectation.
  const baseUrl = "https://gateway.example/api/v1/providers/ipr_a/";
  const document = renderOpencodeV2Config({
    providers: [provider, { ...provider, id: "ipr_a", baseUrl }],
    gatewayQuotaPluginDirectory: "/state/plugin",
    permissions: [],
    skills: ["/skills"],
  });
  expect(document).toMatchObject({
    plugins: [{ package: "file:///state/plugin", options: { providers: { ipr_a: baseUrl.slice(0, -1) } } }],
    permissions: [],
    skills: ["/skills"],
  });
});

it("writes everything that holds, one write after another, and survives a failed one", async () => {
  const folder = await mkdtemp(join(tmpdir(), "engine-config-"));
  try {
    let isRefusing = false;
    const file = new EngineV2ConfigFile(folder, "/plugin", async () => {
      if (isRefusing) throw new Error("no policy");
      return [{ action: "shell", resource: "*", effect: "deny" }];
    });
    // Started together without waiting for each other. The file must hold both values at the end,
    // so the later write may not lose what the earlier one set.
    await Promise.all([file.setProviders([provider]), file.setSkills(["/skills"])]);
    isRefusing = true;
    await expect(file.setProviders([])).rejects.toThrow("no policy");
    const path = join(folder, "opencode.json");
    // The failed write has left the previous file as it was.
    expect(JSON.parse(await readFile(path, "utf8"))).toMatchObject({
      providers: { p: {} },
      skills: ["/skills"],
    });
    expect((await stat(path)).mode & 0o777).toBe(0o600);

    isRefusing = false;
    // Only "q" is written: the empty list from the failed call was kept in memory, so "p" does not
    // return. It also shows that a failure does not block later writes.
    await file.injectProvider({ ...provider, id: "q" });
    const written = JSON.parse(await readFile(path, "utf8"));
    expect(Object.keys(written.providers)).toEqual(["q"]);
    // No temporary file is left beside the configuration, even after the failed write.
    expect(await readdir(folder)).toEqual(["opencode.json"]);
  } finally {
    await rm(folder, { recursive: true });
  }
});
