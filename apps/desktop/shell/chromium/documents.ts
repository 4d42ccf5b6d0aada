// Every document that the pages of a partition are about to load: whether they may, and what its response says.

import type { Protocol } from "devtools-protocol";
import type { PageRequest, ResponseHeaders } from "../partition.ts";
import type { Chromium, Session } from "./chromium.ts";
import type { ChromiumPage } from "./chromium-page.ts";
import { hearNetwork } from "./data-requests.ts";
import type { Commands, ProtocolEvents } from "./protocol.ts";

type Paused = ProtocolEvents["Fetch.requestPaused"];
type PageOf = (frameId: string) => ChromiumPage | undefined;

export class Documents {
  /** Decides on every request of the pages. Without it, only documents pass through here. */
  decide: ((request: PageRequest) => Promise<boolean>) | undefined;
  readonly #headerHandlers = new Set<(response: ResponseHeaders) => void>();
  readonly #refused = new Set<string>();

  onHeaders(handler: (response: ResponseHeaders) => void): () => void {
    this.#headerHandlers.add(handler);
    return () => this.#headerHandlers.delete(handler);
  }

  /** Blocks all requests of a window that is about to be closed. */
  refuse(targetId: string): void {
    this.#refused.add(targetId);
  }

  follow(chromium: Chromium, pageOf: PageOf): void {
    chromium.on("Fetch.requestPaused", (paused) => {
      if (paused.responseStatusCode === undefined && paused.responseErrorReason === undefined) {
        this.#requested(chromium, paused, pageOf(paused.frameId));
      } else this.#answered(chromium, paused, pageOf(paused.frameId));
    });
    chromium.on("Fetch.authRequired", ({ requestId, frameId, authChallenge }) => {
      const answer = (authChallengeResponse: Protocol.Fetch.AuthChallengeResponse) =>
        void chromium.send("Fetch.continueWithAuth", { requestId, authChallengeResponse });
      const page = pageOf(frameId);
      // Hand the question to the listeners of "login": without a window, the browser itself asks nobody and fails.
      if (authChallenge.source !== "Server" || !page?.has("login")) answer({ response: "Default" });
      else {
        page.emit("login", {
          origin: authChallenge.origin,
          answer: (login) =>
            answer(login ? { response: "ProvideCredentials", ...login } : { response: "CancelAuth" }),
        });
      }
    });
    chromium.on("Target.targetDestroyed", ({ targetId }) => this.#refused.delete(targetId));
    void chromium.send("Fetch.enable", {
      handleAuthRequests: true,
      patterns: [
        { urlPattern: "*", resourceType: this.decide ? undefined : "Document" },
        { urlPattern: "http*://*/*", resourceType: "Document", requestStage: "Response" },
      ],
    });
  }

  /** Reports responses from a site's own service worker, as the interception never sees them. */
  followPage(session: Session, page: ChromiumPage): void {
    if (this.#headerHandlers.size === 0) return;
    session.on("Network.responseReceived", ({ requestId: documentId, type, frameId, response }) => {
      if (type !== "Document" || !response.fromServiceWorker || !frameId) return;
      const headers = Object.entries(response.headers).flatMap(([name, values]) =>
        values.split("\n").map((value) => ({ name, value })),
      );
      this.#tellHeaders({ page, frameId, documentId, url: response.url, status: response.status, headers });
    });
    hearNetwork(session);
  }

  /** Decides on a request. Nothing here may wait for the page: its commands are held back until the request goes on. */
  #requested(chromium: Chromium, paused: Paused, page: ChromiumPage | undefined): void {
    const { requestId, frameId, request, resourceType } = paused;
    const isNavigation = page?.id === frameId && resourceType === "Document";
    if (this.#refused.has(frameId) || (isNavigation && !page.mayNavigate(request.url, request.method)))
      fail(chromium, requestId);
    else if (this.decide && /^http/i.test(request.url)) void this.#ask(chromium, paused, this.decide);
    else void chromium.send("Fetch.continueRequest", { requestId });
  }

  async #ask(
    chromium: Chromium,
    { requestId, request }: Paused,
    decide: (request: PageRequest) => Promise<boolean>,
  ): Promise<void> {
    const { url, method, hasPostData: hasUpload = false } = request;
    const isAllowed = await decide({ url, method, hasUpload }).catch(() => false);
    if (isAllowed) void chromium.send("Fetch.continueRequest", { requestId });
    // With this reason, the browser tells the user that the request was blocked.
    else fail(chromium, requestId, "BlockedByClient");
  }

  #answered(chromium: Chromium, paused: Paused, page: ChromiumPage | undefined): void {
    const {
      requestId,
      networkId: documentId = "",
      frameId,
      request,
      responseStatusCode: status = 0,
      responseHeaders: headers = [],
    } = paused;
    this.#tellHeaders({ page, frameId, documentId, url: request.url, status, headers });
    const program = otherProgram(paused);
    if (program && page?.id === frameId) {
      // Only reports the address to the app, which may open the other program. The page stays where it is.
      page.mayNavigate(program);
      fail(chromium, requestId);
    } else void chromium.send("Fetch.continueResponse", { requestId });
  }

  #tellHeaders(response: ResponseHeaders): void {
    for (const handler of this.#headerHandlers) handler(response);
  }
}

function fail(
  chromium: Chromium,
  requestId: string,
  errorReason: Commands["Fetch.failRequest"][0]["errorReason"] = "Aborted",
): void {
  void chromium.send("Fetch.failRequest", { requestId, errorReason });
}

/**
 * Returns the address if a site redirects its visitor to another program. The browser would ask the user about it,
 * where nobody sees the question.
 */
function otherProgram({ responseHeaders, request }: Paused): string | undefined {
  const location = responseHeaders?.find(({ name }) => name.toLowerCase() === "location")?.value;
  if (!location || !URL.canParse(location, request.url)) return undefined;
  const target = new URL(location, request.url);
  return /^https?:$/.test(target.protocol) ? undefined : target.href;
}
