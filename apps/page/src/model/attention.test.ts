/*
 * Plays one long story through Attention, with a fake engine whose answers change between looks.
 * The steps build on each other: the store, the kept memory and the ids already told carry over
 * from one look to the next.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { EngineClient } from "../server/client.ts";
import { Attention } from "./attention.ts";
import { createStore, NO_CONVERSATIONS, type State } from "./state.ts";

afterEach(() => vi.unstubAllGlobals());

test("a workspace in which the agent works is asked again after a failure, and the person hears that it waits", async () => {
  vi.stubGlobal("document", { hasFocus: () => false });
  // Keeps watch from looking on its own, so that each look happens where the test calls it.
  vi.stubGlobal("setInterval", () => {});
  const store = createStore();
  const workspaces = ["here", "there"].map((id) => ({ id, name: id, path: `/${id}`, folder: `/${id}` }));
  store.set({ phase: { name: "ready" }, workspaces, workspaceId: "here" });
  // Attention reads this when it is constructed. Without the entry, look would pass over "there"
  // and ask nothing.
  const kept = new Map([["at-work", "there"]]);
  const memory = {
    recall: (name: string) => kept.get(name) ?? "",
    keep: (name: string, value: string) => void kept.set(name, value),
  };
  let permissions = async (): Promise<{ id: string }[]> => [];
  const engine: Partial<EngineClient> = {
    busy: async () => new Map([["a", undefined]]),
    questions: async () => [],
  };
  const told: string[] = [];
  const attention = new Attention({
    store,
    memory,
    engineOf: () => Object.assign(engine, { permissions: () => permissions() }) as EngineClient,
    notify: async (_, body) => void told.push(body),
  });
  const look = async () => {
    await attention.look();
    return store.get().elsewhere.get("there");
  };
  expect(await look()).toBe("working");
  permissions = async () => {
    throw new Error("no");
  };
  // The failed request rejects the whole activity, so look falls back to the earlier "working" and
  // keeps the workspace among those to ask.
  expect(await look()).toBe("working");
  permissions = async () => [];
  const asking = (ownerSessionId: string) => ({ ownerSessionId, browserApproval: { id: ownerSessionId } });
  const tabs = (...owners: string[]): Partial<State> => Object({ browser: { tabs: owners.map(asking) } });
  // Only conversation "a" is busy in this engine, so a browser question of another owner doesn't
  // count here.
  store.set(tabs("of another workspace"));
  expect(await look()).toBe("working");
  store.set(tabs("a"));
  expect(await look()).toBe("waiting");
  store.set(tabs());
  permissions = async () => [{ id: "request" }];
  expect(await look()).toBe("waiting");
  // One notice is for the question of "a" and one for "request". The other owner's question gave
  // none.
  expect(told).toEqual(Array(2).fill("It waits for an answer in there."));
  attention.watch();
  store.set({ workspaceId: "there" });
  expect(store.get().elsewhere.size).toBe(0);
  // The person sends a message and turns away a moment later.
  store.set({ sending: [{ id: "msg_1", conversationId: "", text: "Good morning", files: [] }] });
  store.set({ ...NO_CONVERSATIONS, workspaceId: "here" });
  // Showing "there" with nothing going on had dropped it from the workspaces to ask. The message
  // being sent put it back, or this look would find nothing.
  expect(await look()).toBe("waiting");
});
