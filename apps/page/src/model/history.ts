// Makes the browser's "Back" lead to where the person was before: another conversation or workspace, or out of the
// settings.
import type { Memory } from "./memory.ts";
import type { State, Store } from "./state.ts";
import type { Workbench } from "./workbench.ts";

interface Place {
  workspaceId: string;
  conversationId: string;
  isInSettings: boolean;
}

export function followHistory(store: Store, workbench: Workbench, memory: Memory): void {
  let last: Place | undefined;
  let isGoing = false;
  /** Conversations that were in the list once. One that has just begun is missing there, but not deleted. */
  const established = new Set<string>();

  store.subscribe(() => {
    const state = store.get();
    // During a change of workspace, the person is in neither of the two.
    if (isGoing || state.phase.name !== "ready") return;
    const { workspaceId, conversationId, settings } = state;
    const now = { workspaceId, conversationId, isInSettings: settings !== undefined };
    if (!established.has(conversationId) && (!state.hasBegunHere || isListed(conversationId, state)))
      established.add(conversationId);
    if (JSON.stringify(now) === JSON.stringify(last)) return;
    if (!last || isOver(last, state, established)) history.replaceState(now, "");
    else history.pushState(now, "");
    last = now;
  });

  const go = ({ workspaceId, conversationId, isInSettings }: Place) => {
    const { settings = "" } = store.get();
    store.set({ settings: isInSettings ? settings : undefined });
    if (workspaceId === store.get().workspaceId) {
      if (conversationId !== store.get().conversationId) void workbench.conversations.open(conversationId);
      return;
    }
    memory.keep(`conversation:${workspaceId}`, conversationId);
    workbench.workspaces.select(workspaceId);
  };
  window.addEventListener("popstate", ({ state: place }: { state: Place | null }) => {
    // Ignore a workspace that is gone. The next "Back" leads past it.
    if (!place || !store.get().workspaces.some(({ id }) => id === place.workspaceId)) return;
    last = place;
    isGoing = true;
    go(place);
    isGoing = false;
  });
}

/**
 * Tells whether nobody wants to go back to this place: an empty conversation that has begun since, or one that was
 * deleted.
 */
function isOver(
  { workspaceId, conversationId }: Place,
  now: State,
  established: ReadonlySet<string>,
): boolean {
  if (workspaceId !== now.workspaceId || conversationId === now.conversationId) return false;
  if (conversationId === "") return now.hasBegunHere;
  return established.has(conversationId) && !isListed(conversationId, now);
}

function isListed(conversationId: string, { conversations }: State): boolean {
  return conversations.some(({ id }) => id === conversationId);
}
