// Requests of a page's scripts that are still unanswered. Until the answers come, the page may show next to nothing.
import type { Session } from "./chromium.ts";

/** Older requests don't count: some stay open as long as the page, to wait for news. */
const FORGET_MS = 60_000;
/** How soon after a press a request counts as sent because of it. */
const PRESS_MS = 1_000;
/** Parts of the page's program count, too: what they will show is still to come. */
const AWAITED = new Set(["Fetch", "XHR", "Script", "EventSource"]);

/** Turns on notices of the network. Without the limits of 0, the browser would keep all that the page is sent. */
export function hearNetwork(session: Session): void {
  void session.send("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
}

interface DataRequest {
  at: number;
  session: Session;
  /** True if a press has sent something to the site, and nothing of the answer has come yet. */
  isOfPress: boolean;
}

export class DataRequests {
  readonly #begun = new Map<string, DataRequest>();
  #pressedAt = -Infinity;

  /** Notes a press of the user, or an answer to the page's question. */
  pressed(): void {
    this.#pressedAt = performance.now();
  }

  /** Counts the session's requests. Works only after `hearNetwork`. */
  follow(session: Session): void {
    session.on("Network.requestWillBeSent", ({ requestId, type, request }) => {
      if (!AWAITED.has(type ?? "")) return;
      const now = performance.now();
      for (const [id, { at, isOfPress }] of this.#begun)
        if (now - at > FORGET_MS && !isOfPress) this.#begun.delete(id);
      // Leave out requests that only read: after each message, for instance, a chat asks for news, and may wait long.
      const isOfPress = request.method !== "GET" && now - this.#pressedAt < PRESS_MS;
      this.#begun.set(requestId, { at: now, session, isOfPress });
    });
    session.on("Network.responseReceived", ({ requestId }) => {
      const request = this.#begun.get(requestId);
      if (request) request.isOfPress = false;
    });
    session.on("Page.javascriptDialogClosed", () => this.pressed());
    // The stream itself never ends.
    session.on("Network.eventSourceMessageReceived", ({ requestId }) => void this.#begun.delete(requestId));
    session.on("Network.loadingFinished", ({ requestId }) => void this.#begun.delete(requestId));
    session.on("Network.loadingFailed", ({ requestId }) => void this.#begun.delete(requestId));
  }

  /**
   * Forgets the requests of a document that is gone, or of a frame. The browser doesn't report the end of all of them.
   */
  forget(gone?: Session): void {
    for (const [id, { session }] of this.#begun) if (!gone || session === gone) this.#begun.delete(id);
  }

  /** How long ago the last unanswered request began. */
  get waitedMs(): number {
    return performance.now() - Math.max(-Infinity, ...[...this.#begun.values()].map(({ at }) => at));
  }

  /** Whether the site still owes an answer to what the page has sent it because of a press. */
  get hasOfPress(): boolean {
    return [...this.#begun.values()].some(({ isOfPress }) => isOfPress);
  }
}
