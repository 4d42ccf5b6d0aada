/*
 * Starts plugins made by `definePlugin` and triggers their hooks by name, then looks at the
 * objects that were passed in, as the hooks answer by changing these in place. Where the outcome
 * of `create` itself matters, a test calls the defined plugin directly with an input of its own.
 */
import { afterEach, expect, test, vi } from "vitest";
import { startPlugin } from "./engine.fixture.ts";
import { definePlugin, defineTool } from "./plugin-host.ts";

const broken = () => {
  throw new Error("broken");
};

afterEach(() => void vi.restoreAllMocks());

test("a plugin that fails keeps neither the engine from starting nor a turn from going on", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  expect(await definePlugin(broken)(undefined)).toEqual({});
  // `orIgnore` catches each of these failures and yields undefined, so no text is pushed and the
  // prompt below keeps its value.
  const plugin = definePlugin(() => ({ guidance: broken, beforeModel: broken, configure: broken }));
  const engine = await startPlugin(plugin);
  await engine.trigger("config", {});
  const prompt = { system: ["rules"], messages: [{ info: {}, parts: [] }] };
  await engine.trigger("experimental.chat.system.transform", {}, prompt);
  await engine.trigger("experimental.chat.messages.transform", {}, prompt);
  expect(prompt).toEqual({ system: ["rules"], messages: [{ info: {}, parts: [] }] });
});

test("of an answer that is too long for the engine, the beginning arrives", async () => {
  // The dot takes one byte and each emoji four. So 48,000 bytes hold 11,999 emojis and three bytes
  // of the next, which must be dropped whole.
  const long = defineTool({ description: "", args: {}, run: async () => `.${"😀".repeat(20_000)}` });
  const engine = await startPlugin(definePlugin(() => ({ tools: { long } })));
  expect(await engine.run("long", {})).toMatch(/^\.😀{11999}\n… \(cut off/u);
});

test("a model's abilities are what the engine says, and ordinary ones when it says nothing", async () => {
  const models = {
    blind: { capabilities: { input: { image: false } }, limit: { context: 200_000, output: 64_000 } },
    strange: { limit: { context: 8000, output: 8000 } },
    narrow: { limit: { context: 400_000, input: 272_000, output: 128_000 } },
    unknown: { limit: { context: 0, output: 0 } },
  };
  const client = { config: { providers: async () => ({ data: { providers: [{ id: "p", models }] } }) } };
  const seen: unknown[] = [];
  const plugin = definePlugin(async ({ abilitiesOf }) => {
    for (const modelID of [...Object.keys(models), "other"]) {
      const { canSeeImages, maxTokens } = await abilitiesOf({ providerID: "p", modelID });
      seen.push([canSeeImages, maxTokens]);
    }
    return {};
  });
  await plugin({ client });
  const usual = [true, 128_000];
  // 168,000 is the context less 32,000, not less the full output of 64,000; 4000 is half of 8000;
  // 272,000 is the input limit, although the context is larger.
  expect(seen).toEqual([[false, 168_000], [true, 4000], [true, 272_000], usual, usual]);
  await plugin({});
  // `seen` outlives both starts, so the first five entries belong to the run with a client.
  expect(seen.slice(5)).toEqual(Array(5).fill(usual));
});

test("hidden tools stay hidden when the engine goes on with a message of its own", async () => {
  const hiddenTools = vi.fn(async () => ["notes_for_apps"]);
  const engine = await startPlugin(definePlugin(() => ({ hiddenTools })));
  const request = async (id: string) => {
    const info: { tools?: object } & Record<string, unknown> = { id, role: "user" };
    // The assistant's message comes last, so the hook has to search backwards for the user's.
    const answer = { info: { role: "assistant" }, parts: [] };
    await engine.trigger(
      "experimental.chat.messages.transform",
      {},
      { messages: [{ info, parts: [] }, answer] },
    );
    return info.tools;
  };
  const stored = { id: "one" };
  await engine.trigger("chat.message", {}, { message: stored, parts: [] });
  expect([stored, await request("one"), await request("two")]).toMatchObject([
    { tools: { notes_for_apps: false } },
    { notes_for_apps: false },
    { notes_for_apps: false },
  ]);
  // One call for each message id: "one" is asked for when it is stored and reused in its request,
  // although `info` is a new object there.
  expect(hiddenTools).toHaveBeenCalledTimes(2);
});
