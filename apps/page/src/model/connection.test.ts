/*
 * Drives the endless loop of `Connection.run` with fake timers, a first fetch that is answered and
 * later ones that never settle.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { Host } from "../host/host.ts";
import { Connection } from "./connection.ts";
import { createStore } from "./state.ts";
import type { WorkspaceFeed } from "./workspace-feed.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a server that has fallen silent is not shown as connected until a request is given up", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("document", new EventTarget());
  const answers = [Response.json({ actor: { scope: "owner" } })];
  vi.stubGlobal("fetch", async () => answers.shift() ?? new Promise(() => {}));
  const host: Partial<Host> = { connect: async () => ({ baseUrl: "http://127.0.0.1:1", token: "" }) };
  // Following ends as soon as it has opened, so the loop pauses for 250 ms and connects again,
  // this time without an answer.
  const feed: Partial<WorkspaceFeed> = { follow: async (onOpen) => onOpen() };
  const store = createStore();
  const connection = new Connection({
    ...{ host: host as Host, store, attempt: async () => true, onReady() {} },
    enter: async () => feed as WorkspaceFeed,
  });
  void connection.run();
  await vi.advanceTimersByTimeAsync(1000);
  expect(store.get().phase.name).toBe("ready");
  // The silence timer of 4000 ms starts with that second attempt, so it fires at about 4250 ms,
  // well within these 6000.
  await vi.advanceTimersByTimeAsync(5000);
  expect(store.get().phase.name).toBe("lost");
});
