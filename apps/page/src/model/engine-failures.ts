// Shows failures that come before an answer has begun. They leave no reason in a message: the engine reports them only
// once, in an event, at times after the turn's end.
import type { EngineEvent } from "../server/events.ts";
import type { Store } from "./state.ts";

export class EngineFailures {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  /** Keeps the failure until the next turn begins. */
  take({ conversationId, failure, isAtWork }: EngineEvent): void {
    const failedTurns = new Map(this.#store.get().failedTurns);
    if (failure) failedTurns.set(conversationId, failure);
    else if (!isAtWork || !failedTurns.delete(conversationId)) return;
    this.#store.set({ failedTurns });
  }
}
