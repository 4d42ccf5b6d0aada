// Passes requests from the agent's UI-control tools to the app window, and the window's answers back.
import { shortId } from "@tidewell/base/digests.ts";

export const WINDOW_CONNECTED_TIMEOUT_MS = 20_000;
export const REQUEST_TIMEOUT_MS = 5_000;
export const PENDING_WAIT_TIMEOUT_MS = 10_000;

const NOT_CONNECTED =
  "No Velmora window is connected to this server. Open the Velmora app or its web tab and try again.";
const NOT_ANSWERED =
  "The Velmora window did not answer within 5 seconds. If the command opened a confirmation dialog, only the person can answer it in the app; do not retry.";

export interface UiControlRequest {
  id: string;
  kind: string;
  input: unknown;
  createdAt: number;
}

interface PendingEntry {
  request: UiControlRequest;
  delivered: boolean;
  complete: (result: unknown) => void;
  timer: NodeJS.Timeout;
}

export class UiControlMailbox {
  /** Unanswered requests in order of creation. */
  readonly #entries = new Map<string, PendingEntry>();
  readonly #waitingPolls = new Set<() => void>();
  #lastPollAt = 0;

  /**
   * Sends a request, and settles with the window's result. Without a connected window, or without an answer in time,
   * the result is `{ok: false, error}`.
   */
  request(kind: string, input: unknown): Promise<unknown> {
    if (!this.connected()) return Promise.resolve({ ok: false, error: NOT_CONNECTED });
    const request: UiControlRequest = { id: shortId(), kind, input, createdAt: Date.now() };
    return new Promise((complete) => {
      const timer = setTimeout(
        () => this.reply(request.id, { ok: false, error: NOT_ANSWERED }),
        REQUEST_TIMEOUT_MS,
      );
      timer.unref();
      this.#entries.set(request.id, { request, delivered: false, complete, timer });
      for (const wake of [...this.#waitingPolls]) wake();
    });
  }

  /** Returns the requests that no poll has received yet. With `wait`, the call lasts until there is one. */
  async pending(options: { signal: AbortSignal; wait: boolean }): Promise<UiControlRequest[]> {
    const { signal, wait } = options;
    if (signal.aborted) return [];
    this.#lastPollAt = Date.now();
    const requests = this.takeUndelivered();
    if (requests.length > 0 || !wait) return requests;
    await this.#nextRequest(signal);
    return signal.aborted ? [] : this.takeUndelivered();
  }

  /** Hands in a result. Returns false if no request with this id waits for one. */
  reply(id: string, result: unknown): boolean {
    const entry = this.#entries.get(id);
    if (!entry) return false;
    clearTimeout(entry.timer);
    this.#entries.delete(id);
    entry.complete(result);
    return true;
  }

  connected(): boolean {
    return Date.now() - this.#lastPollAt <= WINDOW_CONNECTED_TIMEOUT_MS;
  }

  takeUndelivered(): UiControlRequest[] {
    const undelivered = [...this.#entries.values()].filter((entry) => !entry.delivered);
    for (const entry of undelivered) entry.delivered = true;
    return undelivered.map((entry) => entry.request);
  }

  #nextRequest(signal: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      const wake = () => {
        clearTimeout(timer);
        signal.removeEventListener("abort", wake);
        this.#waitingPolls.delete(wake);
        resolve();
      };
      const timer = setTimeout(wake, PENDING_WAIT_TIMEOUT_MS).unref();
      signal.addEventListener("abort", wake, { once: true });
      this.#waitingPolls.add(wake);
    });
  }
}
