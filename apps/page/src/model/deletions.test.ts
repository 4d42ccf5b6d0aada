/*
 * Feeds a store with lists of conversations from two workspaces, and records which questions reach
 * the engine and which traces are removed. Questions can be checked right after a list is read,
 * because they are asked during the store's update. Removals are polled for, as they wait for the
 * engine's failure to arrive.
 */
import { expect, test } from "vitest";
import { Refusal, Unreachable } from "../server/request.ts";
import { followDeletions } from "./deletions.ts";
import { createStore, NO_CONVERSATIONS } from "./state.ts";

const GONE = new Refusal(404, "session_not_found", "Session not found");

test("what is left of a conversation goes with it, and only when its own workspace says that it is gone", async () => {
  const store = createStore();
  /** The failure of each question about a conversation. */
  const failures = new Map<string, Error>();
  const asked: string[] = [];
  // `empty` is listed below but has no traces here, so nobody asks about it. `new:a` has traces
  // but is never listed, so it isn't asked about either.
  const left = new Set(["new:a", "old", "listed", "deleted", "silent", "removed", "opened", "of b"]);
  const removed: string[] = [];
  const engineOf = (workspaceId: string) => ({
    history: async (id: string) => {
      asked.push(`${workspaceId} ${id}`);
      const failure = failures.get(id);
      if (failure) throw failure;
      return { messages: [], cursor: "" };
    },
  });
  followDeletions(store, engineOf, {
    hasTraces: (id) => left.has(id),
    removeTraces(id) {
      left.delete(id);
      removed.push(id);
    },
  });

  const read = (workspaceId: string, ids: string[]) =>
    store.set({ workspaceId, conversations: ids.map((id) => ({ id, title: id, updated: 0 })) });
  read("b", ["of b"]);
  read("a", ["old", "listed", "empty", "deleted", "silent", "removed", "opened"]);
  store.set({ conversationId: "opened" });
  expect(asked).toEqual([]);

  for (const id of ["deleted", "empty", "opened", "of b", "new:a"]) failures.set(id, GONE);
  failures.set("silent", new Unreachable("The local server can't be reached."));
  failures.set("removed", new Refusal(404, "workspace_not_found", "Workspace not found"));
  // Five conversations with traces drop out of this list. `old` gets an answer and stays, `opened`
  // is gone but on screen, and `silent` and `removed` fail without proof of a deletion, which
  // leaves `deleted`.
  read("a", ["listed"]);
  await expect.poll(() => removed).toEqual(["deleted"]);
  expect(asked).toEqual(["a old", "a deleted", "a silent", "a removed", "a opened"]);

  // Only conversations without an answer are asked about again.
  asked.length = 0;
  read("a", ["listed"]);
  expect(asked).toEqual(["a silent", "a removed"]);

  // `of b` was missing from the lists of `a` too, but its home is `b`, so its turn comes only
  // here.
  store.set({ ...NO_CONVERSATIONS, workspaceId: "b" });
  read("b", []);
  await expect.poll(() => removed).toEqual(["deleted", "of b"]);
});
