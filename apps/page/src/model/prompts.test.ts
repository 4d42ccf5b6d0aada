import { afterEach, expect, test, vi } from "vitest";
import type { EngineClient } from "../server/client.ts";
import { Unreachable } from "../server/request.ts";
import { Attachments } from "./attachments.ts";
import { createAttempt } from "./attempt.ts";
import { Models } from "./models.ts";
import { Prompts } from "./prompts.ts";
import { createStore } from "./state.ts";
import { WorkspaceFeed } from "./workspace-feed.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ["is still away", false, "Nobody is there."],
  ["is back by now", true, expect.stringContaining("could not be sent")],
])("what is told of a message that got lost when the server %s", async (_, isBack, told) => {
  vi.useFakeTimers();
  vi.stubGlobal("window", new EventTarget());
  const store = createStore();
  store.set({ phase: { name: "ready" }, conversationId: "one" });
  const memory = { recall: () => "", keep() {} };
  const engine: Partial<EngineClient> = {
    messages: async () => [],
    async prompt() {
      if (isBack) feed = connect();
      throw new Unreachable("Nobody is there.");
    },
  };
  const connect = () => new WorkspaceFeed(engine as EngineClient, store, () => {});
  let feed = connect();
  const prompts = new Prompts({
    ...{ store, memory, attempt: createAttempt(store), feed: () => feed, enter: async () => {} },
    attachments: new Attachments(store, memory, { put: async () => undefined, takeOut() {} }),
    models: new Models({ store, memory, engine: () => undefined }),
  });
  const sending = prompts.send({ text: "Good morning" });
  await vi.runAllTimersAsync();
  expect(await sending).toBe(false);
  expect(store.get().notice?.text).toEqual(told);
});
