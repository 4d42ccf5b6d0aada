// Requests of a page's scripts that are still unanswered. Until the answers come, the page may show next to nothing.
import type { Session } from "./chromium.ts";

/** Older requests don't count: some stay open as long as the page, to wait for news. */
const FORGET_MS = 60_000;
/** Parts of the page's program count, too: what they will show is still to come. */
const AWAITED = new Set(["Fetch", "XHR", "Script", "EventSource"]);

/** Turns on notices of the network. Without the limits of 0, the browser would keep all that the page is sent. */
export function hearNetwork(session: Session): void {
  void session.send("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
}

export class DataRequests {
  readonly #begun = new Map<string, number>();

  /** Counts the session's requests. Works only after `hearNetwork`. */
  follow(session: Session): void {
    session.on("Network.requestWillBeSent", ({ requestId, type }) => {
      if (!AWAITED.has(type ?? "")) return;
      const now = performance.now();
      for (const [id, at] of this.#begun) if (now - at > FORGET_MS) this.#begun.delete(id);
      this.#begun.set(requestId, now);
    });
    // The stream itself never ends.
    session.on("Network.eventSourceMessageReceived", ({ requestId }) => void this.#begun.delete(requestId));
    session.on("Network.loadingFinished", ({ requestId }) => void this.#begun.delete(requestId));
    session.on("Network.loadingFailed", ({ requestId }) => void this.#begun.delete(requestId));
  }

  /** Forgets the requests of a document that is gone. The browser doesn't report the end of all of them. */
  forget(): void {
    this.#begun.clear();
  }

  /** How long ago the last unanswered request began. */
  get waitedMs(): number {
    return performance.now() - Math.max(-Infinity, ...this.#begun.values());
  }
}
