/*
 * Checks when the free provider ends up in `disabled_providers`, and what becomes of settings that
 * name it. Each test has a temporary folder as its home and as the engine's configuration folder.
 * The person's own settings are the files written there, while `config` is the object that gets
 * changed.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { switchOffFreeProvider } from "./free-provider.ts";

const agent = { own: { model: "opencode/x" } };
let home: string;

beforeEach(async () => {
  home = await temporaryFolder();
  vi.stubEnv("HOME", home);
  vi.stubEnv("OPENCODE_CONFIG_DIR", home);
  vi.stubEnv("OPENCODE_CONFIG", join(home, "server.json"));
  onTestFinished(() => void vi.unstubAllEnvs());
  // The usual agent is named in another file than `opencode.json`, so its cases pass only if the
  // person's files are read together.
  await writeFile(join(home, "server.json"), '{"default_agent":"own"}');
});

// In the first case, "opencode-go" merely begins like the free provider's name, so it doesn't
// count as a choice.
test.each<[string, object, string[] | undefined, string?]>([
  ["nobody has chosen it", { model: "opencode-go/x" }, ["a", "opencode"]],
  ["the person's settings name it", { provider: { opencode: {} } }, ["a"]],
  ["it is among the enabled ones", { enabled_providers: ["opencode"] }, ["a"]],
  ["the usual agent has one of its models", { agent }, ["a"]],
  ["some other agent has", { agent: { other: agent.own } }, ["a", "opencode"]],
  ["it has a key", {}, ["a"], "key"],
])("the free provider where %s", async (_, own, disabled, key = "") => {
  // An empty variable counts as no key, and hides one that is set on the machine running the
  // tests.
  vi.stubEnv("OPENCODE_API_KEY", key);
  await writeFile(join(home, "opencode.json"), JSON.stringify(own));
  const config = { ...own, disabled_providers: ["a"] };
  switchOffFreeProvider(config);
  expect(config.disabled_providers).toEqual(disabled);
});

test("the person's own file of the usual agent switches it on", async () => {
  await mkdir(join(home, "agent"));
  await writeFile(join(home, "agent/own.md"), "---\nmodel: opencode/x\n---\n");
  const config = {};
  switchOffFreeProvider(config);
  expect(config).toEqual({});
});

test("what a folder says of it makes way for the person's own choice", async () => {
  await writeFile(join(home, "opencode.json"), '{"model":"openai/mine"}');
  const command = { a: { template: "b", model: "opencode/x" } };
  const config = {
    ...{ model: "opencode/x", small_model: "opencode/y", provider: { opencode: {}, b: {} } },
    ...{ agent: { ...agent, c: { model: "openai/d" } }, command, enabled_providers: ["opencode"] },
  };
  // `model` comes back as "openai/mine" because the person has set one. `small_model` and the
  // models of the agent and the command just go, as the person's settings hold nothing to put in
  // their place.
  switchOffFreeProvider(config);
  expect(config).toEqual({
    model: "openai/mine",
    provider: { b: {} },
    agent: { own: {}, c: { model: "openai/d" } },
    command: { a: { template: "b" } },
    disabled_providers: ["opencode"],
  });
});
