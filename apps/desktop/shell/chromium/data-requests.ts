// What a page's scripts have asked a site for and not got yet: until then, the page may show next to nothing.
import type { Session } from "./chromium.ts";

/** Some are open as long as the page, for news. */
const FORGET_MS = 60_000;
/** Parts of the page's program count, too: what they will show is still to come. */
const AWAITED = new Set(["Fetch", "XHR", "Script", "EventSource"]);

/** Left to itself, the browser would keep all that the page is sent. */
export function hearNetwork(session: Session): void {
  void session.send("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
}

export class DataRequests {
  readonly #begun = new Map<string, number>();

  /** Heard only where the session tells of the network. */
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

  /** They were of a document that is gone, and not all of them are told to have ended. */
  forget(): void {
    this.#begun.clear();
  }

  /** How long ago the last one began. */
  get waitedMs(): number {
    return performance.now() - Math.max(-Infinity, ...this.#begun.values());
  }
}
