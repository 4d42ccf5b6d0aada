// Tracks requests to providers that use up a refresh token or the code of a sign-in. Their answers must be stored, so a
// server that stops waits for them.
import { sleep } from "@tidewell/base/deadline.ts";
import { perConfigState } from "../../platform/model/per-config.ts";

/** Less than the 10 s that starters, such as the desktop app, give a server to stop. */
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

  /** Refuses new requests, and waits for the running ones. All calls share one wait. */
  async stop(): Promise<void> {
    this.#stopping ??= Promise.race([Promise.allSettled(this.#running), sleep(LAST_ANSWERS_MS)]);
    await this.#stopping;
  }
}
