// Closes the built-in browser's tabs of conversations that somebody else has deleted while others were open.
import type { BrowserBridge } from "../host/bridge.ts";
import { type EngineClient, isGone } from "../server/client.ts";
import type { State, Store } from "./state.ts";

/** Looks each time when the conversations of a workspace have been read. */
export function closeOrphanedTabs(
  store: Store,
  engineOf: (workspaceId: string) => Pick<EngineClient, "messages"> | undefined,
  bridge: Pick<BrowserBridge, "closeSessionTabs">,
): void {
  /** In which workspace each conversation was seen: all others would deny it. */
  const homes = new Map<string, string>();
  let seen: State["conversations"] = [];

  const look = () => {
    const { conversations, workspaceId, browser } = store.get();
    if (conversations === seen) return;
    seen = conversations;
    for (const { id } of conversations) homes.set(id, workspaceId);
    const listed = new Set(conversations.map(({ id }) => id));
    const owners = new Set(browser?.tabs.map(({ ownerSessionId }) => ownerSessionId));
    for (const id of owners) {
      if (!listed.has(id) && homes.get(id) === workspaceId) void closeIfGone(id, workspaceId);
    }
  };

  /** The list alone proves nothing: it has only the newest ones, and none while a workspace is being opened. */
  const closeIfGone = async (id: string, workspaceId: string) => {
    try {
      await engineOf(workspaceId)?.messages(id, 1);
    } catch (error) {
      if (isGone(error)) await bridge.closeSessionTabs(id).catch(() => {});
    }
  };

  store.subscribe(look);
  look();
}
