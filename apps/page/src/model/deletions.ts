// Finds the conversations that somebody else has deleted while others were open, so that nothing of them stays here.
import { type EngineClient, isGone } from "../server/client.ts";
import type { Conversations } from "./conversations.ts";
import type { State, Store } from "./state.ts";

/** Looks each time when the conversations of a workspace have been read. */
export function followDeletions(
  store: Store,
  engineOf: (workspaceId: string) => Pick<EngineClient, "history"> | undefined,
  traces: Pick<Conversations, "hasTraces" | "removeTraces">,
): void {
  /** In which workspace each conversation was listed: all others would deny it. One that is missing is asked about once. */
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

  /** The list alone proves nothing: it has only the newest ones, and none while a workspace is being opened. */
  const removeIfGone = async (id: string, workspaceId: string) => {
    try {
      await engineOf(workspaceId)?.history(id, 1);
    } catch (error) {
      const now = store.get();
      // Without an answer, or too late for it, the next list leads to the question again.
      if (!isGone(error) || now.workspaceId !== workspaceId) homes.set(id, workspaceId);
      // What is written in the open one goes on elsewhere.
      else if (now.conversationId !== id) traces.removeTraces(id);
    }
  };

  store.subscribe(look);
  look();
}
