/*
 * Runs a `WorkspaceFeed` against a hand-made engine and checks what arrives in the store. The
 * engine answers from arrays and variables that a test changes as it goes, and its events come
 * from a stream that the test writes to, so the test decides what is told, what is only stored,
 * and in which order. Except in the first test, time is faked: timers fire only when the test
 * advances the clock, and the fake clock and `document` have to be put back afterwards.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { EngineClient } from "../server/client.ts";
import type { Activity, Message } from "../server/shapes.ts";
import { createStore } from "./state.ts";
import { WorkspaceFeed } from "./workspace-feed.ts";

const message = (id: string, role: Message["role"], text = ""): Message => ({
  id,
  role,
  parts: [{ kind: "text", id: `${id}-text`, text }],
});
const ids = (messages: readonly Message[]) => messages.map(({ id }) => id).join("");

/** Follows the conversation "one", of which `tell` sends events. */
function followOne(messages: Message[], busy: EngineClient["busy"]) {
  vi.useFakeTimers();
  const page = Object.assign(new EventTarget(), { hidden: false });
  vi.stubGlobal("document", page);
  const news = new TransformStream<string, string>();
  const engine: Partial<EngineClient> = {
    history: async () => ({ messages, cursor: "" }),
    conversations: async () => ({ items: [], hasOlder: false }),
    busy,
    permissions: async () => [],
    questions: async () => [],
    // `pipeThrough` locks the stream, so this serves one call only: a second one would be
    // rejected.
    events: async () => new Response(news.readable.pipeThrough(new TextEncoderStream())),
  };
  const store = createStore();
  store.set({ conversationId: "one" });
  const feed = new WorkspaceFeed(engine as EngineClient, store, () => {});
  // Runs after a failed test, too, so that its fake timers and `document` don't reach the next
  // one.
  onTestFinished(() => {
    feed.end();
    vi.unstubAllGlobals();
    vi.useRealTimers();
  });
  void feed.follow(() => {});
  const writer = news.writable.getWriter();
  // The blank line ends an event. `sessionID` comes first so that a test can override it; if it is
  // undefined, `JSON.stringify` leaves it out.
  const tell = (type: string, properties: object) =>
    writer.write(`data: ${JSON.stringify({ type, properties: { sessionID: "one", ...properties } })}\n\n`);
  return { page, store, tell, feed };
}

test("while an answer goes on, what stands above it is not read again; nor is anything missed", async () => {
  const all = [message("a", "user"), message("b", "assistant"), message("c", "user")];
  const reads: string[] = [];
  const engine: Partial<EngineClient> = {
    async history(_, limit) {
      const messages = all.slice(-limit);
      reads.push(ids(messages));
      return { messages, cursor: all.length > limit ? "more" : "" };
    },
    busy: async () => new Map(),
    conversations: async () => ({ items: [], hasOlder: false }),
  };
  const store = createStore();
  store.set({ conversationId: "one" });
  const feed = new WorkspaceFeed(engine as EngineClient, store, () => {});
  await feed.readMessages();
  all.push(message("d", "assistant"));
  await feed.catchUp();
  expect(ids(store.get().messages)).toBe("abcd");
  all[3] = message("d", "assistant", "It goes on.");
  await feed.catchUp();
  expect(reads.at(-1)).toBe("d");
  expect(store.get().messages[3]).toEqual(all[3]);
  // Between two looks, one answer ends and the next one is written.
  all.splice(
    3,
    1,
    message("d", "assistant", "It has an end."),
    message("e", "user"),
    message("f", "assistant"),
  );
  // A look at one message would bring only `f`, which isn't known and so has no seam. The feed has
  // to look further back to replace `d` and add `e`.
  await feed.catchUp();
  expect(store.get().messages).toEqual(all);
  all.splice(4, 2);
  await feed.catchUp();
  expect(ids(store.get().messages)).toBe("abcd");
  // Many prompts wait behind an answer, and much is written between two looks.
  all.push(...Array.from("efghi", (id) => message(id, "user")));
  await feed.catchUp();
  all[3] = message("d", "assistant", "It has another end.");
  all.push(...Array.from("jklmnopqrs", (id) => message(id, "assistant")));
  // At the last look, `d` and the five prompts behind it were the six messages that could still
  // change. The last six are now `n` to `s`, which join on to nothing, while `d` stands sixteenth
  // from the end.
  await feed.catchUp();
  expect(store.get().messages).toEqual(all);
});

test("words gather while the window is hidden, and are there when it shows again", async () => {
  const answer: Message = {
    ...{ id: "b", role: "assistant", isUnfinished: true },
    parts: [{ kind: "text", id: "part", text: "", isGrowing: true }],
  };
  const { page, store, tell } = followOne([message("a", "user"), answer], async () => new Map());
  page.hidden = true;
  await vi.advanceTimersByTimeAsync(0);
  const part = { id: "part", messageID: "b", type: "text", text: "", time: { start: 1 } };
  await tell("message.part.updated", { part });
  // Wait until the transcript has been read.
  await vi.advanceTimersByTimeAsync(1_000);
  await tell("message.part.delta", { messageID: "b", partID: "part", field: "text", delta: "One two" });
  await vi.advanceTimersByTimeAsync(1_000);
  const shown = () => store.get().messages.at(-1)?.parts[0];
  // A second is enough for a window that is shown, as the last check proves; here the words have
  // to wait.
  expect(shown()).toMatchObject({ text: "" });
  page.hidden = false;
  page.dispatchEvent(new Event("visibilitychange"));
  await vi.advanceTimersByTimeAsync(1_000);
  expect(shown()).toMatchObject({ text: "One two" });
});

test("a new message is put together from its events, and an earlier one that changes is read alone", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("document", Object.assign(new EventTarget(), { hidden: false }));
  const all = [message("a", "user"), message("b", "assistant")];
  const reads: string[] = [];
  let tell = (_: object) => {};
  let cursor = "";
  let slowLooks: Promise<void>[] = [];
  const engine: Partial<EngineClient> = {
    async history(_, limit) {
      reads.push(`the last ${limit}`);
      // Taken before the wait, so that a slow look returns what the engine held when it began, not
      // when it ended. With `slowLooks` empty, `shift` gives undefined and nothing holds the look
      // up.
      const messages = all.slice(-limit);
      await slowLooks.shift();
      return { messages, cursor };
    },
    async message(_, id) {
      reads.push(id);
      return all.find((one) => one.id === id);
    },
    busy: async () => new Map(),
    conversations: async () => ({ items: [], hasOlder: false }),
    permissions: async () => [],
    questions: async () => [],
    events: async () =>
      new Response(
        new ReadableStream({
          start(stream) {
            tell = (event) => stream.enqueue(new TextEncoder().encode(`data: ${JSON.stringify(event)}\n\n`));
          },
        }),
      ),
  };
  const store = createStore();
  store.set({ conversationId: "one" });
  const feed = new WorkspaceFeed(engine as EngineClient, store, () => {});
  void feed.follow(() => {});
  await vi.advanceTimersByTimeAsync(10);
  const change = (type: string, properties: object) =>
    tell({ type, properties: { sessionID: "one", ...properties } });
  const pass = () => vi.advanceTimersByTimeAsync(1000);
  // The info has to come first: `ToldMessages` begins a message only with an info, and doesn't
  // keep a part of a message that it hasn't begun.
  const say = (id: string, role: Message["role"], text: string, time = { created: 1, completed: 2 }) => {
    change("message.updated", { info: { id, role, time } });
    change("message.part.updated", { part: { id: `${id}-text`, messageID: id, type: "text", text } });
  };
  const shown = () => store.get().messages.map(({ id, parts }) => `${id}: ${Object(parts[0]).text}`);
  reads.length = 0;
  say("c", "user", "How?");
  await vi.advanceTimersByTimeAsync(0);
  void feed.showSent({ id: "c", conversationId: "one", text: "" });
  say("d", "assistant", "So");
  await pass();
  // The engine also notes changes of the answer in the prompt's message.
  change("message.updated", { info: { id: "c", role: "user" } });
  await pass();
  // The second info for `c` replaces the first but leaves the parts alone, so the words are still
  // there without a read.
  expect([shown(), reads]).toEqual([["a: ", "b: ", "c: How?", "d: So"], []]);

  all[1] = message("b", "assistant", "Changed");
  change("message.part.updated", { part: { id: "b-text", messageID: "b", type: "text", text: "Changed" } });
  await pass();
  expect([shown()[1], reads]).toEqual(["b: Changed", ["b"]]);
  all.splice(1, 1);
  change("message.removed", { messageID: "b" });
  await pass();
  // `all` has never held `c` and `d`, so a new look at the whole conversation would have lost
  // them.
  expect(shown()).toEqual(["a: ", "c: How?", "d: So"]);

  // Nobody has heard how an answer began in a conversation that wasn't shown then.
  all.push(message("e", "assistant", "Begun elsewhere"));
  store.set({ conversationId: "two" });
  void feed.readMessages();
  store.set({ conversationId: "one" });
  // Not awaited yet, so that `e` is told while this look is under way. The engine holds it
  // already, and its events carry only the end of the text, so they mustn't be taken for a new
  // message.
  const back = feed.readMessages();
  say("e", "assistant", "elsewhere");
  await back;
  await pass();
  expect(shown().at(-1)).toBe("e: Begun elsewhere");

  // The look from before the person turned away ends only after they are back.
  const ends: (() => void)[] = [];
  // Each call of `history` takes one promise, and `ends` holds what frees them in the same order:
  // first the old look, then the one after the return.
  slowLooks = Array.from({ length: 2 }, () => new Promise((end) => ends.push(end)));
  void feed.readMessages();
  store.set({ conversationId: "two", messages: [] });
  all.push(message("f", "assistant", "Begun elsewhere"));
  store.set({ conversationId: "one", messages: [] });
  void feed.readMessages();
  // The old look was begun before `f` was written. If it counted as the newest state, `f` would
  // seem new and be shown with the word "elsewhere" alone. `f` is told once before the second look
  // ends and once after it.
  ends[0]?.();
  await pass();
  say("f", "assistant", "elsewhere");
  await pass();
  ends[1]?.();
  await pass();
  say("f", "assistant", "elsewhere");
  await pass();
  expect(shown().at(-1)).toBe("f: Begun elsewhere");

  // A change far above what is shown leaves no gap in the conversation.
  const latest = [{ ...message("h", "assistant"), created: 5 }];
  all.splice(0, all.length, { ...message("g", "user"), created: 4 }, ...latest);
  cursor = "more";
  store.set({ messages: latest, hasEarlier: true });
  // `hasEarlier` says that other messages lie above `h`. Adding `g` by its time would put it right
  // before `h`, as if nothing could stand between them.
  change("message.part.updated", { part: { id: "g-text", messageID: "g", type: "text", text: "" } });
  await pass();
  expect(shown()).toEqual(["h: "]);
  feed.end();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test("a message is on its way until all its files are told, and then the turn or the time of the one that goes on", async () => {
  let busy: Activity = new Map();
  const { store, tell, feed } = followOne([message("a", "user")], async () => busy);
  // Returns a question that can be asked again: each call lets one more second pass and tells
  // whether `showSent` is still waiting. The two seconds before rule out that a short wait alone
  // ends it.
  const isOnItsWay = async (id: string) => {
    let isOver = false;
    void feed.showSent({ id, conversationId: "one", text: "" }).then(() => {
      isOver = true;
    });
    await vi.advanceTimersByTimeAsync(2_000);
    return async () => {
      await vi.advanceTimersByTimeAsync(1_000);
      return !isOver;
    };
  };
  const begin = async (id: string) => {
    await tell("message.updated", { info: { id, role: "user", time: { created: 1 } } });
    await tell("message.part.updated", { part: { id: `${id}-text`, messageID: id, type: "text", text: "" } });
  };
  await vi.advanceTimersByTimeAsync(0);
  await begin("b");
  const first = await isOnItsWay("b");
  // No turn runs yet, so this event isn't enough to end the wait; the busy status below is.
  await tell("session.updated", {});
  expect(await first()).toBe(true);
  busy = new Map([["one", undefined]]);
  await tell("session.status", { status: { type: "busy" } });
  expect([await first(), store.get().busy.has("one")]).toEqual([false, true]);
  await begin("c");
  const second = await isOnItsWay("c");
  expect(await second()).toBe(true);
  // The conversation is busy already, so no turn begins for `c`. Here the update of the
  // conversation is the sign.
  await tell("session.updated", {});
  expect(await second()).toBe(false);
  await begin("d");
  const third = await isOnItsWay("d");
  expect(await third()).toBe(true);
  // Another engine takes over, which won't go on with it.
  for (let engine = 0; engine < 2; engine++) await tell("server.connected", {});
  expect(await third()).toBe(false);
});

test("silence counts from the last sign of the conversation at work, a model's thoughts included", async () => {
  const working = new Map([["one", undefined]]);
  let busy: typeof working = new Map();
  const { store, tell } = followOne([message("a", "user")], async () => busy);
  // The transcript has no message `b`, so the words have nowhere to appear and count only as a
  // sign of work.
  const think = (delta: string) =>
    tell("message.part.delta", { messageID: "b", partID: "thought", field: "text", delta });
  const isSilentAfter = async (seconds: number) => {
    // The server's signs of life don't count, but keep the stream open.
    for (let passed = 0; passed < seconds; passed += 10) {
      await vi.advanceTimersByTimeAsync(10_000);
      await tell("server.heartbeat", { sessionID: undefined });
    }
    return store.get().isSilent;
  };
  expect(await isSilentAfter(80)).toBe(false);
  busy = working;
  store.set({ busy });
  expect(await isSilentAfter(50)).toBe(false);
  await think("Hm");
  // The work began 100 seconds ago, but the thought came only 50 seconds ago. With 20 more it is
  // 70, which counts as silence, so the limit lies between the two.
  expect(await isSilentAfter(50)).toBe(false);
  expect(await isSilentAfter(20)).toBe(true);
  await think("Ah");
  await vi.advanceTimersByTimeAsync(10);
  expect(store.get().isSilent).toBe(false);
});

test("events tell who works: the last words come before the end, and an older answer changes nothing", async () => {
  const asked: ((busy: Activity) => void)[] = [];
  // Each question stays open until the test calls its entry in `asked`, so an answer can come as
  // late as needed.
  const { store, tell } = followOne([message("a", "user")], () => new Promise((end) => void asked.push(end)));
  const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
  const tellStatus = (type: string) => tell("session.status", { status: { type } });
  await pass();
  asked[0]?.(new Map());
  await pass();
  const seen = new Set<string>();
  // A set drops repeats and keeps the order of first entries, so it lists the states that the page
  // went through.
  store.subscribe(() => {
    const { messages, busy } = store.get();
    seen.add(`${messages.at(-1)?.id} ${busy.has("one")}`);
  });
  await tellStatus("busy");
  await pass();
  await tell("message.updated", { info: { id: "b", role: "assistant", time: { created: 1, completed: 2 } } });
  // Told without a pass in between: the feed still has to show `b` before it reports the end,
  // which the entry `b true` proves.
  await tellStatus("idle");
  await pass();
  expect([...seen]).toEqual(["a true", "b true", "b false"]);
  expect(asked).toHaveLength(1);

  await tellStatus("busy");
  await pass(5_000);
  expect(asked).toHaveLength(2);
  // The second question is still open. Its answer below says busy, but it was asked before this
  // event and must not bring the turn back.
  await tellStatus("idle");
  await pass();
  asked[1]?.(new Map([["one", undefined]]));
  await pass();
  expect(store.get().busy.size).toBe(0);
});

test("a conversation that another program has begun is listed, too", async () => {
  const { store, feed } = followOne([], async () => new Map());
  await vi.advanceTimersByTimeAsync(0);
  const two = { id: "two", title: "In a terminal", updated: 1 };
  // Changed only after the feed has started with an empty list. No event tells of `two`, so the
  // feed has to look again by itself within the minute.
  Object.assign(feed.engine, { conversations: async () => ({ items: [two], hasOlder: false }) });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(store.get().conversations).toEqual([two]);
});
