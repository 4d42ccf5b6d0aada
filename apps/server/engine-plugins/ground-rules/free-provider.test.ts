import { afterEach, expect, test, vi } from "vitest";
import { switchOffFreeProvider } from "./free-provider.ts";

const agent = { own: { model: "opencode/x" } };

afterEach(() => void vi.unstubAllEnvs());

test.each<[string, Record<string, unknown>, string[] | undefined, string?]>([
  ["nobody has chosen it", { model: "opencode-go/x", disabled_providers: ["a"] }, ["a", "opencode"]],
  ["the settings name it", { provider: { opencode: {} } }, undefined],
  ["it is among the enabled ones", { enabled_providers: ["opencode"] }, undefined],
  ["the usual agent has one of its models", { agent, default_agent: "own" }, undefined],
  ["some other agent has", { agent }, ["opencode"]],
  ["it has a key", {}, undefined, "key"],
])("the free provider where %s", (_, config, disabled, key = "") => {
  vi.stubEnv("OPENCODE_API_KEY", key);
  switchOffFreeProvider(config);
  expect(config.disabled_providers).toEqual(disabled);
});
