// Finds conversations that somebody else has deleted while others were open, and removes what is left of them here.
import { type EngineClient, isGone } from "../server/client.ts";
import type { Conversations } from "./conversations.ts";
import type { State, Store } from "./state.ts";

/** Looks for deleted conversations each time the list of a workspace has been read. */
export function followDeletions(
  store: Store,
  engineOf: (workspaceId: string) => Pick<EngineClient, "history"> | undefined,
  traces: Pick<Conversations, "hasTraces" | "removeTraces">,
): void {
  /**
   * The workspace in which each conversation was listed, as the engine has to be asked for it there. A conversation
   * leaves this map when it is missing in the list, and is then asked about once.
   */
  const homes = new Map<string, string>();
  let seen: State["conversations"] = [];

  const look = () => {
    const { conversations, workspaceId } = store.get();
    if (conversations === seen) return;
    seen = conversations;
    for (const { id } of conversations) homes.set(id, workspaceId);
    const listed = new Set(conversations.map(({ id }) => id));
    for (const [id, home] of homes) {
      if (home !== workspaceId || listed.has(id)) continue;
      homes.delete(id);
      if (traces.hasTraces(id)) void removeIfGone(id, workspaceId);
    }
  };

  /**
   * Asks the engine, since the list proves nothing: it has only the newest conversations, and none while a workspace is
   * being opened.
   */
  const removeIfGone = async (id: string, workspaceId: string) => {
    try {
      await engineOf(workspaceId)?.history(id, 1);
    } catch (error) {
      const now = store.get();
      // If no answer came, or too late, keep the conversation: the next list leads to the question again.
      if (!isGone(error) || now.workspaceId !== workspaceId) homes.set(id, workspaceId);
      // Leave the open conversation alone: what the person is writing there goes on in another one (`leaveGone`).
      else if (now.conversationId !== id) traces.removeTraces(id);
    }
  };

  store.subscribe(look);
  look();
}
