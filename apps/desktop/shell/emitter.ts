// Typed events. `on` returns the function that ends the subscription.

type Handler<Value> = (value: Value) => void;

/** The subscribing side, as handed to others. */
export interface Notices<Events> {
  on<Name extends keyof Events>(name: Name, handler: Handler<Events[Name]>): () => void;
  /** Waits for the next notice of this name, however long it takes. */
  next<Name extends keyof Events>(name: Name): Promise<Events[Name]>;
}

export class Emitter<Events> implements Notices<Events> {
  readonly #handlers: { [Name in keyof Events]?: Set<Handler<Events[Name]>> } = {};

  on<Name extends keyof Events>(name: Name, handler: Handler<Events[Name]>): () => void {
    // A new function for each subscription, so that one handler can be there twice and be removed once.
    const own: Handler<Events[Name]> = (value) => handler(value);
    const handlers = this.#handlers[name] ?? new Set<Handler<Events[Name]>>();
    this.#handlers[name] = handlers;
    handlers.add(own);
    return () => {
      handlers.delete(own);
    };
  }

  next<Name extends keyof Events>(name: Name): Promise<Events[Name]> {
    return new Promise((resolve) => {
      const off = this.on(name, (value) => {
        off();
        resolve(value);
      });
    });
  }

  /** Calls the handlers. If one throws, the error is reported, and the others still hear the notice. */
  emit<Name extends keyof Events>(name: Name, value: Events[Name]): void {
    for (const handler of [...(this.#handlers[name] ?? [])]) {
      try {
        handler(value);
      } catch (error) {
        console.error(`[shell] a handler of "${String(name)}" failed`, error);
      }
    }
  }

  has(name: keyof Events): boolean {
    return (this.#handlers[name]?.size ?? 0) > 0;
  }
}
