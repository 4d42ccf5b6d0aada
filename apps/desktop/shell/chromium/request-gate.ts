// Decides on web sockets and the like, which the interception of requests never sees. Only an extension can hold them
// back.
import type { PageRequest } from "../partition.ts";
import type { Chromium, Session } from "./chromium.ts";
import { HelperExtension } from "./helper-extension.ts";
import type { ProtocolEvents } from "./protocol.ts";

/**
 * Id of the extension, which follows from the key in its manifest. Chromium lets no other extension hold requests back.
 */
export const REQUEST_GATE_ID = "ebanfmpaleegnambgallpnfhbcboonag";

export class RequestGate {
  readonly #extension: HelperExtension;
  readonly #decide: (request: PageRequest) => Promise<boolean>;

  constructor(chromium: Chromium, decide: (request: PageRequest) => Promise<boolean>) {
    this.#extension = new HelperExtension(chromium, "request-gate", "gate.js");
    this.#decide = decide;
  }

  /** Loads the extension. Throws if this browser would let the requests pass unasked. */
  async load(): Promise<void> {
    const permissions = JSON.stringify({ permissions: ["webRequestBlocking"] });
    const mayBlock = await this.#extension.run(`chrome.permissions.contains(${permissions})`);
    if (mayBlock !== true) throw new Error("This Chromium lets nobody decide on web sockets");
  }

  /** Must be called for every service worker that starts, before the worker runs. */
  workerAttached(session: Session, url: string): void {
    if (!this.#extension.workerAttached(session, url)) return;
    session.on("Debugger.paused", (paused) => void this.#answer(session, paused));
    void session.send("Debugger.enable");
  }

  async #answer(session: Session, { callFrames }: ProtocolEvents["Debugger.paused"]): Promise<void> {
    const callFrameId = callFrames[0]?.callFrameId ?? "";
    const evaluate = (expression: string) =>
      session.send("Debugger.evaluateOnCallFrame", { callFrameId, expression, returnByValue: true });
    try {
      const { result } = await evaluate("request");
      if (await this.#decide(result.value)) await evaluate("isAllowed = true");
    } catch {
      // After a failure the request stays refused.
    }
    void session.send("Debugger.resume");
  }
}
