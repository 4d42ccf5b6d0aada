// Shows failures that come before an answer has begun. They leave no reason in a message: the engine reports them only
// once, in an event, at times after the turn's end.
import type { EngineEvent } from "../server/events.ts";
import type { Store } from "./state.ts";

/** Keeps the failure until the next turn begins. */
export function noteFailure(store: Store, { conversationId, failure, activity }: EngineEvent): void {
  const failedTurns = new Map(store.get().failedTurns);
  if (failure) failedTurns.set(conversationId, failure);
  else if (!activity?.size || !failedTurns.delete(conversationId)) return;
  store.set({ failedTurns });
}
