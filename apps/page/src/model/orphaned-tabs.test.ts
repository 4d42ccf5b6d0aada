/*
 * Checks that a browser tab is closed only when the workspace that listed its conversation denies
 * having it. The test replaces the store's list of conversations step by step, notes in `asked`
 * which workspace is asked about which id, and compares that with the tabs closed.
 */
import { expect, test } from "vitest";
import { Refusal, Unreachable } from "../server/request.ts";
import { closeOrphanedTabs } from "./orphaned-tabs.ts";
import { createStore, NO_CONVERSATIONS } from "./state.ts";

const GONE = new Refusal(404, "session_not_found", "Session not found");

test("tabs go with their conversation, and only when its own workspace says that it is gone", async () => {
  const store = createStore();
  /** What a question about a conversation fails with. */
  const failures = new Map<string, Error>();
  const asked: string[] = [];
  const closed: string[] = [];
  const engineOf = (workspaceId: string) => ({
    messages: async (id: string) => {
      asked.push(`${workspaceId} ${id}`);
      const failure = failures.get(id);
      if (failure) throw failure;
      return [];
    },
  });
  closeOrphanedTabs(store, engineOf, { closeSessionTabs: async (id) => void closed.push(id) });

  const tabs = ["new:a", "old", "listed", "deleted", "silent", "removed", "of b"].map((ownerSessionId) =>
    Object({ ownerSessionId }),
  );
  const browser = { activeTabId: null, activeTabIdByOwner: {}, visibleSessionId: null, tabs, isOpen: false };
  const read = (workspaceId: string, ids: string[]) =>
    store.set({ workspaceId, conversations: ids.map((id) => ({ id, title: id, updated: 0 })) });
  store.set({ browser });
  read("b", ["of b"]);
  read("a", ["old", "listed", "deleted", "silent", "removed"]);
  // A missing "of b" raises no question, as its home is b and not a. "new:a" was never listed, so
  // it has no home.
  expect(asked).toEqual([]);

  for (const id of ["deleted", "of b", "new:a"]) failures.set(id, GONE);
  failures.set("silent", new Unreachable("The local server can't be reached."));
  failures.set("removed", new Refusal(404, "workspace_not_found", "Workspace not found"));
  read("a", ["listed"]);
  // "old" still answers, "silent" fails with an outage and "removed" is refused because of its
  // workspace, so their tabs stay.
  await expect.poll(() => closed).toEqual(["deleted"]);
  expect(asked).toEqual(["a old", "a deleted", "a silent", "a removed"]);

  store.set({ ...NO_CONVERSATIONS, workspaceId: "b" });
  read("b", []);
  // Both updates bring a new list without "of b" while its tab stays in the store, so it is closed
  // twice.
  await expect.poll(() => closed).toEqual(["deleted", "of b", "of b"]);
});
