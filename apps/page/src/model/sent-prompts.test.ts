import { afterEach, expect, test, vi } from "vitest";
import { createClient } from "../server/client.ts";
import type { EngineEvent } from "../server/events.ts";
import { Refusal, Unreachable } from "../server/request.ts";
import type { Part } from "../server/shapes.ts";
import { type Feed, LAST_EVENT } from "./arrival.ts";
import { SentPrompts } from "./sent-prompts.ts";

afterEach(() => vi.useRealTimers());

/** What the engine does with a prompt that it has accepted. */
interface Fate {
  /**
   * Counts from the moment the prompt is accepted. If undefined, the message is never stored.
   */
  storedAfterMs?: number;
  failure?: string;
  /** The engine's event doesn't come through. */
  isUnheard?: true;
  /** How long the person is asked about the folder. */
  acceptedAfterMs?: number;
  /** The engine ends. The event is of the one that takes over, or says that no more will come. */
  isLeft?: "server.connected" | typeof LAST_EVENT;
  /** The connection breaks after the engine has got the prompt. */
  isUnanswered?: true;
  /** The engine refuses the prompt, and says why only afterwards. It may have stored it all the same. */
  isRefused?: true;
}

/**
 * Uses up `fates` in the order in which prompts reach the engine. A prompt beyond the end of the
 * list is accepted, and then nothing more comes of it.
 */
function setUp(fates: Fate[] = []) {
  vi.useFakeTimers();
  const stored: string[] = [];
  const listeners = new Set<(event: EngineEvent) => void>();
  const tell = (event: Partial<EngineEvent>) => {
    // Events belong to the conversation that `send` uses, unless the event names another, as those
    // of `isLeft` do with an empty id.
    for (const listener of listeners) listener({ type: "", conversationId: "one", ...event });
  };
  const engine = createClient({ baseUrl: "http://127.0.0.1:1", token: "" }).engine("");
  const parts: Part[] = [{ kind: "text", id: "", text: "Words" }];
  engine.message = async (_, id) => (stored.includes(id) ? { id, role: "user", parts } : undefined);
  engine.stop = vi.fn();
  engine.prompt = async (_, id) => {
    const {
      storedAfterMs,
      failure: message,
      isUnheard,
      isLeft,
      isUnanswered,
      isRefused,
      acceptedAfterMs,
    } = fates.shift() ?? {};
    const explain = () => message && tell({ failure: { name: "UnknownError", message } });
    // A refused prompt gets its reason 100 ms after the call has thrown, so the sender has to wait
    // for it. Otherwise the reason comes before the call returns.
    if (isRefused) setTimeout(explain, 100);
    else explain();
    if (isLeft) tell({ type: isLeft, conversationId: "" });
    if (acceptedAfterMs) await new Promise((resolve) => setTimeout(resolve, acceptedAfterMs));
    const store = () => {
      // The id is there before the event is told, so a listener that looks for the message at once
      // finds it. If the event is unheard, looking is the one way to learn of it.
      stored.push(id);
      if (!isUnheard) tell({ stored: { id, created: Date.now() } });
    };
    // Set before the throws below, so that a prompt can be stored although its call failed.
    if (storedAfterMs !== undefined) setTimeout(store, storedAfterMs);
    if (isUnanswered) throw new Unreachable("Nobody is there.");
    if (isRefused) throw new Refusal(500, "", "Unexpected server error");
  };
  const feed: Feed = {
    engine,
    listen(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  const sent = new SentPrompts({ recall: () => "", keep() {} });
  // All prompts go to a conversation that has begun already, so they share one queue and none
  // creates a conversation.
  const send = (text: string, isStopped = false, after = 0) =>
    sent.send(feed, {
      ...{ id: `msg_${text}`, conversationId: "one", prompt: { text }, draft: "", after, isStopped },
      onArrived() {},
    });
  engine.removeMessage = async (_, id) => void stored.splice(stored.indexOf(id), 1);
  return { engine, stored, send };
}

/**
 * These two endings differ in the place that failed. With the first, the prompt is still expected
 * to be stored; with the second, it counts as dropped.
 */
const STACK = "\n    at SessionPrompt.loop (here)";
const MAKING = "\n    at SessionPrompt.createUserMessage (here)";

// The third value is what has to stand between the first and the third prompt: the id if the
// second was stored, or else the text of its error.
test.each<[string, Fate, string | RegExp]>([
  ["is stored after minutes", { storedAfterMs: 300_000 }, "msg_Two"],
  [
    "waits for the person while its feed ends",
    { isLeft: LAST_EVENT, acceptedAfterMs: 300_000, storedAfterMs: 2000 },
    "msg_Two",
  ],
  ["is stored without a word", { storedAfterMs: 1, isUnheard: true }, "msg_Two"],
  ["goes on without its file", { failure: "File not found: a.txt", storedAfterMs: 5000 }, "msg_Two"],
  ["hears of the one before", { failure: `Model not found${STACK}`, storedAfterMs: 50_000 }, "msg_Two"],
  ["has arrived, though its answer got lost", { isUnanswered: true, storedAfterMs: 3000 }, "msg_Two"],
  ["is dropped", { failure: `It is of no use${MAKING}` }, /^It is of no use$/],
  ["is lost without a word", {}, /hasn't taken your message/],
])("a prompt that %s is not overtaken", async (_, fate, outcome) => {
  const quick = { storedAfterMs: 1 };
  const { stored, send } = setUp([quick, fate, quick]);
  const prompts = ["One", "Two", "Three"].map((text) => send(text));
  // Errors go into the same list as the stored ids, so one comparison shows the order of both.
  for (const prompt of prompts) prompt.catch(({ message }) => stored.push(message));
  await vi.runAllTimersAsync();
  expect(stored).toEqual(["msg_One", expect.stringMatching(outcome), "msg_Three"]);
});

test.each(["server.connected", LAST_EVENT] as const)(
  "a prompt is given up a minute after the event %s, as its engine may have ended",
  async (isLeft) => {
    const { send } = setUp([{ isLeft }]);
    const onFailure = vi.fn();
    send("One").catch(onFailure);
    // One second more than the minute. The fate has no `storedAfterMs`, so the message can't turn
    // up meanwhile.
    await vi.advanceTimersByTimeAsync(61_000);
    expect(onFailure).toHaveBeenCalledOnce();
  },
);

test.each<[Fate, RegExp]>([
  [{ failure: "Model not found: a/b." }, /^"\/weekly" wants the model a\/b, /],
  [{ failure: "Model not found: a/b.", isRefused: true }, /^"\/weekly" wants the model a\/b, /],
  [{ failure: 'Agent not found: "c"', isRefused: true }, /^Agent not found: "c"/],
  [{ isRefused: true }, /^Unexpected server error/],
])("a command that can't begin has failed for the engine's reason: %j", async (fate, reason) => {
  const { send } = setUp([fate]);
  // The expectation is attached before the clock moves, as the prompt fails while it moves and the
  // rejection would otherwise be unhandled.
  const failed = expect(send("/weekly May")).rejects.toThrow(reason);
  await vi.advanceTimersByTimeAsync(2000);
  await failed;
});

test("a command that fails once its message is stored doesn't come back, or it would be sent twice", async () => {
  const { send } = setUp([{ isRefused: true, storedAfterMs: 1 }]);
  const sent = expect(send("/weekly May")).resolves.toBeUndefined();
  await vi.advanceTimersByTimeAsync(2000);
  await sent;
});

test("a prompt that was stopped on its way is stopped as soon as it is accepted", async () => {
  const { engine, send } = setUp([{ storedAfterMs: 1 }, { storedAfterMs: 1 }]);
  // Both calls get through, but `stop` follows just the one that was marked as stopped.
  void send("One");
  void send("Two", true);
  await vi.runAllTimersAsync();
  expect(engine.stop).toHaveBeenCalledOnce();
});

test("a prompt that the agent would overlook, as the clock was set back, comes back with the reason", async () => {
  const { stored, send } = setUp([{ storedAfterMs: 1 }]);
  // The message is stored 1 ms from now, which is before a last message that is an hour ahead. It
  // is therefore removed again, and the list ends empty.
  const overlooked = expect(send("One", false, Date.now() + 3_600_000)).rejects.toThrow(
    /clock was set back, and until/,
  );
  await vi.runAllTimersAsync();
  await overlooked;
  expect(stored).toEqual([]);
});
