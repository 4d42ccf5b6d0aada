// Requests to providers that spend what works once: a refresh token, or the code of a sign-in. What comes in its place
// must be stored, so a server that ends waits for it.
import { sleep } from "@tidewell/base/deadline.ts";
import { perConfigState } from "../../platform/model/per-config.ts";

/** Whoever ends a server, the desktop app too, gives it 10 s. */
const LAST_ANSWERS_MS = 8000;

export const tokenExchanges = perConfigState(() => new TokenExchanges());

class TokenExchanges {
  readonly #running = new Set<Promise<unknown>>();
  #stopping: Promise<unknown> | undefined;

  async run<T>(exchange: () => Promise<T>): Promise<T> {
    if (this.#stopping) throw new Error("The server is ending.");
    const running = exchange();
    this.#running.add(running);
    return running.finally(() => this.#running.delete(running));
  }

  /** Lets nothing new begin. Each call gives the same wait. */
  async stop(): Promise<void> {
    this.#stopping ??= Promise.race([Promise.allSettled(this.#running), sleep(LAST_ANSWERS_MS)]);
    await this.#stopping;
  }
}
