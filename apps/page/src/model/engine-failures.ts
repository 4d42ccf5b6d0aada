// Shows failures that come before an answer has begun. They leave no message: the engine reports them only once, in an
// event.
import type { EngineEvent } from "../server/events.ts";
import type { Failure } from "../server/shapes.ts";
import type { Store } from "./state.ts";

export class EngineFailures {
  readonly #store: Store;
  /** Conversations in which a turn has begun and not ended. */
  readonly #running = new Set<string>();

  constructor(store: Store) {
    this.#store = store;
  }

  take({ conversationId, failure, isAtWork }: EngineEvent): void {
    if (isAtWork === false) this.#running.delete(conversationId);
    if (isAtWork) {
      this.#running.add(conversationId);
      this.#keep(conversationId, undefined);
    }
    if (failure && this.#running.has(conversationId)) this.#keep(conversationId, failure);
  }

  #keep(conversationId: string, failure: Failure | undefined): void {
    const failedTurns = new Map(this.#store.get().failedTurns);
    if (failure) failedTurns.set(conversationId, failure);
    else if (!failedTurns.delete(conversationId)) return;
    this.#store.set({ failedTurns });
  }
}
