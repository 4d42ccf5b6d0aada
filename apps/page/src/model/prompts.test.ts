/*
 * Checks what becomes of a prompt that gets lost, arrives late or is cut off by the end of the
 * page. The tests fake just the engine calls they need, run real `Prompts`, `Attachments` and
 * `WorkspaceFeed` objects on a fake clock, and then read drafts, notices and attachments. The
 * `kept` map plays the page's storage, so a second page opened on the same map behaves like a
 * reload.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { EngineClient } from "../server/client.ts";
import { Unreachable } from "../server/request.ts";
import type { Part } from "../server/shapes.ts";
import { Attachments } from "./attachments.ts";
import { createAttempt } from "./attempt.ts";
import { draftOf } from "./memory.ts";
import { Models } from "./models.ts";
import { Prompts } from "./prompts.ts";
import { createStore } from "./state.ts";
import { WorkspaceFeed } from "./workspace-feed.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const WORDS: Part[] = [{ kind: "text", id: "", text: "Words" }];

/** Opens a page that remembers what the one before has kept. */
function openPage(engine: Partial<EngineClient>, kept = new Map<string, string>()) {
  vi.useFakeTimers();
  vi.stubGlobal("navigator", {});
  const store = createStore();
  store.set({ phase: { name: "ready" }, conversationId: "one" });
  const memory = {
    recall: (name: string) => kept.get(name) ?? "",
    keep: (name: string, value: string) => void kept.set(name, value),
  };
  const connect = () => new WorkspaceFeed(engine as EngineClient, store, () => {});
  const page = {
    ...{ store, kept, feed: connect() },
    // `send` compares the feed it began with to the present one, so a new object is enough to tell
    // it that the connection was renewed.
    reconnect() {
      page.feed = connect();
    },
  };
  const takenOut: string[] = [];
  const inbox = {
    put: async () => undefined,
    takeOut: ({ name }: { name: string }) => void takenOut.push(name),
  };
  const attachments = new Attachments(store, memory, inbox);
  // Without an engine, `forMessage` gets no offer and passes the wanted model on, so the search
  // for a model holds up no prompt.
  const prompts = new Prompts({
    ...{ store, memory, attachments, attempt: createAttempt(store), enter: async () => {} },
    feed: () => page.feed,
    models: new Models({ store, memory, engine: () => undefined }),
  });
  return Object.assign(page, { prompts, attachments, takenOut });
}

// A failure to reach the server is shown in its own words while the feed is the same. Once the
// feed was replaced, those words would be out of date, so the general text takes their place.
test.each([
  ["is still away", false, "Nobody is there."],
  ["is back by now", true, expect.stringContaining("could not be sent")],
])("what is told of a message that got lost when the server %s", async (_, isBack, told) => {
  const page = openPage({
    message: async () => undefined,
    async prompt() {
      if (isBack) page.reconnect();
      throw new Unreachable("Nobody is there.");
    },
  });
  const sending = page.prompts.send({ text: "Good morning" });
  // Run the clock before awaiting `sending`, as fake timers don't move by themselves.
  await vi.runAllTimersAsync();
  expect(await sending).toBe(false);
  expect(page.store.get().notice?.text).toEqual(told);
});

test("a message that has arrived after all leaves the field into which it came back", async () => {
  let arrives = false;
  const page = openPage({
    message: async (_, id) => (arrives ? { id, role: "user", parts: WORDS } : undefined),
    async prompt() {
      page.reconnect();
      throw new Unreachable("Nobody is there.");
    },
  });
  const draft = draftOf("", "one");
  const sending = page.prompts.send({ text: "Good morning" });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await sending).toBe(false);
  // `send` only resolves to false; putting the words back is up to its caller, which the test
  // plays here.
  page.prompts.takeBack(draft, "Good morning", []);
  const seen = () => [page.kept.get(draft), page.store.get().notice?.text];
  expect(seen()).toEqual(["Good morning", expect.stringContaining("could not be sent")]);
  arrives = true;
  await vi.advanceTimersByTimeAsync(10_000);
  // The search that `send` began after the failure finds the message now. It empties the draft and
  // removes the notice, which still has the text for unsent messages.
  expect(seen()).toEqual(["", undefined]);
});

test.each<[string, Partial<EngineClient>]>([
  ["says nothing of the turn", { busy: () => new Promise(() => {}) }],
  [
    "is too busy to tell the conversation",
    { busy: () => Promise.reject(new Error("Not now")), history: () => new Promise(() => {}) },
  ],
])("a message that the engine has is in sight and can be stopped while the engine %s", async (_, answers) => {
  const page = openPage({
    prompt: async () => {},
    message: async (_, id) => ({ id, role: "user", parts: WORDS }),
    history: async () => ({ messages: [], cursor: "" }),
    conversations: async () => ({ items: [], hasOlder: false }),
    ...answers,
  });
  // Don't await this: `send` goes on to show the message, which waits for answers that never come.
  void page.prompts.send({ text: "Good morning" });
  await vi.advanceTimersByTimeAsync(1000);
  // The note is settled as soon as the engine has the prompt, before the page shows it. Otherwise
  // a reload would put a delivered message back into its draft.
  expect(page.kept.get("on-the-way")).toBe("");
  expect(page.store.get().sending).toHaveLength(1);
  expect(page.prompts.stop("one")).toBe("one");
});

test("messages that were on their way when the page ended come back in their order", async () => {
  const left = openPage({ prompt: () => new Promise(() => {}), message: async () => undefined });
  // Each message is noted before it waits for its model, so "Two" and "Three" are kept though
  // "One" never gets an answer.
  for (const text of ["One", "Two", "Three"]) void left.prompts.send({ text });
  await vi.advanceTimersByTimeAsync(1000);
  expect(openPage({}, left.kept).kept.get(draftOf("", "one"))).toBe("One\n\nTwo\n\nThree");
});

test("a message is in its draft once, with its file, if the page ended before it had emptied the field", async () => {
  const file = { name: "photo.jpg", type: "image/jpeg", url: "file:///photo.jpg", workspaceId: "" };
  const draft = draftOf("", "one");
  const left = openPage({});
  // The field differs from the prompt in its white space only. The next page must see them as the
  // same message and empty the field first, or the draft would read "Look" twice.
  left.kept.set(draft, "Look \n");
  // The file is kept here under the id "a", but comes back with its address as id. It must still
  // count once.
  left.attachments.putBack([{ id: "a", draft, name: file.name, file }]);
  void left.prompts.send({ text: "Look", files: [file] });
  const next = openPage({}, left.kept);
  expect([next.kept.get(draft), next.store.get().attachments.length]).toEqual(["Look", 1]);
});

test("a message that arrives after the page has ended leaves the draft with its files, which stay in the folder", async () => {
  let arrives = false;
  const engine: Partial<EngineClient> = {
    prompt: () => new Promise(() => {}),
    // Without its words, the message hasn't arrived: the engine ended while it stored it.
    message: async (_, id) => ({ id, role: "user", parts: arrives ? WORDS : [] }),
  };
  const draft = draftOf("", "one");
  const file = { name: "photo.jpg", type: "image/jpeg", url: "file:///photo.jpg", workspaceId: "" };
  const left = openPage(engine);
  void left.prompts.send({ text: "Look", files: [file] });
  await vi.advanceTimersByTimeAsync(20_000);
  left.kept.set(draft, "And then?");

  // The person discards the file before its message is known to have arrived. The file must not be deleted, as the
  // conversation needs it.
  const impatient = openPage(engine, new Map(left.kept));
  // This page works on a copy of the map, so that discarding here changes nothing for `next`. The
  // file is marked as named by a message, so it leaves the draft without being taken out of the
  // folder.
  impatient.attachments.discard(impatient.store.get().attachments);
  expect([impatient.store.get().attachments, impatient.takenOut]).toEqual([[], []]);

  const next = openPage(engine, left.kept);
  const written = () => [next.kept.get(draft), next.store.get().attachments.length];
  expect(written()).toEqual(["Look\n\nAnd then?", 1]);
  next.prompts.settleLeft();
  await vi.advanceTimersByTimeAsync(60_000);
  // A minute of answers without parts doesn't count as an arrival, so the words and the file stay.
  expect(written()).toEqual(["Look\n\nAnd then?", 1]);
  arrives = true;
  await vi.advanceTimersByTimeAsync(10_000);
  // Only "Look" and its file leave the draft; what the person wrote afterwards remains.
  expect(written()).toEqual(["And then?", 0]);
});
