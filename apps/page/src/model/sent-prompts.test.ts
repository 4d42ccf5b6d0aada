import { afterEach, expect, test, vi } from "vitest";
import { createClient } from "../server/client.ts";
import type { Message } from "../server/shapes.ts";
import { EngineFailures } from "./engine-failures.ts";
import { SentPrompts } from "./sent-prompts.ts";
import { createStore } from "./state.ts";

afterEach(() => vi.useRealTimers());

/** What the engine does with a prompt that it has accepted. */
interface Fate {
  storedAfterMs?: number;
  failure?: string;
}

/** Sends all at once, and answers what has happened, in its order. */
async function send(prompts: [string, Fate][]): Promise<string[]> {
  vi.useFakeTimers();
  const log: string[] = [];
  const stored: Message[] = [];
  const fates = prompts.map(([, fate]) => fate);
  const failures = new EngineFailures(createStore());
  const engine = createClient({ baseUrl: "http://127.0.0.1:1", token: "" }).engine("");
  engine.messages = async (_, limit) => stored.slice(-limit);
  engine.prompt = async (conversationId, { text }) => {
    const { storedAfterMs, failure } = fates.shift() ?? {};
    if (failure)
      failures.take({ type: "", conversationId, failure: { name: "UnknownError", message: failure } });
    if (storedAfterMs === undefined) return;
    setTimeout(() => {
      log.push(text);
      stored.push({ id: String(stored.length), role: "user", parts: [{ kind: "text", id: "", text }] });
    }, storedAfterMs);
  };
  const sent = new SentPrompts({ recall: () => "", keep() {} });
  for (const [text] of prompts) {
    const delivery = { conversationId: "one", prompt: { text }, draft: "", after: "", isStopped: false };
    sent
      .send({ engine, failures }, { ...delivery, onArrived() {} })
      .catch(({ message }) => log.push(message));
  }
  await vi.runAllTimersAsync();
  return log;
}

const STACK = "\n    at somewhere";

test.each<[string, Fate, string | RegExp]>([
  ["is stored late", { storedAfterMs: 5000 }, "Two"],
  ["goes on without its file", { failure: "File not found: a.txt", storedAfterMs: 5000 }, "Two"],
  ["hears the failure of the one before", { failure: `Model not found${STACK}`, storedAfterMs: 500 }, "Two"],
  ["is dropped", { failure: `It is of no use${STACK}` }, /^It is of no use$/],
  ["is a command whose model is gone", { failure: "Model not found: a/b." }, /^This model is gone/],
  ["is lost without a word", {}, /hasn't taken your message/],
])("a prompt that %s is not overtaken", async (_, fate, outcome) => {
  const quick = { storedAfterMs: 1 };
  const log = await send([
    ["One", quick],
    ["Two", fate],
    ["Three", quick],
  ]);
  expect(log).toEqual(["One", expect.stringMatching(outcome), "Three"]);
});

test("a prompt that was stopped in time takes nothing along that was asked elsewhere since", async () => {
  const engine = createClient({ baseUrl: "http://127.0.0.1:1", token: "" }).engine("");
  const stored: Message[] = [];
  engine.messages = async () => stored;
  engine.busy = async () => new Map([["one", undefined]]);
  engine.stop = vi.fn();
  engine.prompt = async () => {
    const failure = { name: "MessageAbortedError", message: "" };
    stored.push({ id: "1", role: "user", parts: [{ kind: "text", id: "", text: "Mine" }] });
    stored.push({ id: "2", role: "assistant", parts: [], failure });
    stored.push({ id: "3", role: "user", parts: [{ kind: "text", id: "", text: "Theirs" }] });
  };
  const sent = new SentPrompts({ recall: () => "", keep() {} });
  const delivery = { conversationId: "one", prompt: { text: "Mine" }, draft: "", after: "", isStopped: true };
  await sent.send({ engine, failures: new EngineFailures(createStore()) }, { ...delivery, onArrived() {} });
  expect(engine.stop).not.toHaveBeenCalled();
});
