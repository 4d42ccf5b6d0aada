// The browser's "Back" leads to the conversation that was open before.
import type { Memory } from "./memory.ts";
import type { Store } from "./state.ts";
import type { Workbench } from "./workbench.ts";

interface Place {
  workspaceId: string;
  conversationId: string;
}

export function followHistory(store: Store, workbench: Workbench, memory: Memory): void {
  let last: Place | undefined;

  store.subscribe(() => {
    const { workspaceId, conversationId, hasBegunHere } = store.get();
    if (!workspaceId) return;
    if (last?.workspaceId === workspaceId && last.conversationId === conversationId) return;
    // A conversation that has just begun takes the place of the empty one.
    const isSame = !last || (hasBegunHere && last.conversationId === "");
    last = { workspaceId, conversationId };
    if (isSame) history.replaceState(last, "");
    else history.pushState(last, "");
  });

  window.addEventListener("popstate", ({ state }: { state: Place | null }) => {
    if (!state) return;
    last = state;
    const { workspaceId, conversationId } = state;
    if (workspaceId === store.get().workspaceId) return void workbench.openConversation(conversationId);
    memory.keep(`conversation:${workspaceId}`, conversationId);
    workbench.selectWorkspace(workspaceId);
  });
}
