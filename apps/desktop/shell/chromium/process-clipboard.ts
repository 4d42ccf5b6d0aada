// The clipboard of a Chromium process without windows, which has one of its own. A page could get at whatever lies
// there, so it is empty except while somebody pastes.
import { pathToFileURL } from "node:url";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { Clipping, PageClipboard } from "../page.ts";
import { callOf, pageScriptPath } from "../page-scripts.ts";
import type { Chromium, Session } from "./chromium.ts";
import { evaluate } from "./evaluation.ts";
import { pageInput } from "./page-input.ts";

/** A file, as only secure pages can put pictures on the clipboard. */
const PAGE = pathToFileURL(pageScriptPath("start.html")).href;
const NOTHING: Clipping = { texts: { "text/plain": "" } };
/**
 * Reads the clipboard and empties it in one step, as a copy made between two steps would be lost. If somebody copies at
 * this very moment, the clipboard names types without a content. It is then left as it is, for the next reading.
 */
const SCRIPT = `globalThis.clipboard = ${callOf("clipboard.js")};
  addEventListener("paste", (event) => {
    const { types, files } = event.clipboardData;
    clipboard.pasted = clipboard.read(event);
    const isThere = files.length > 0 || types.some((type) => event.clipboardData.getData(type));
    if (isThere) clipboard.write(${JSON.stringify(NOTHING)});
  })`;
/** How long a page may take for a paste. Others wait for the clipboard meanwhile. */
const PASTE_MS = 10_000;
const LIMIT_MS = 20_000;

export class ProcessClipboard implements PageClipboard {
  last: Clipping | undefined;
  readonly #chromium: Chromium;
  readonly #turns = new KeyedChain<"clipboard">();
  #window: Session | undefined;
  /** Settles when the window's page is ready to read and write. */
  #ready: Promise<unknown> | undefined;
  #waiting: Promise<Clipping | undefined> | undefined;

  constructor(chromium: Chromium) {
    this.#chromium = chromium;
  }

  /**
   * Opens an empty window that stays. Without any window, Chromium would also drop the cookies that have no date of
   * expiry, and people would be signed out of sites.
   */
  async open(url: string): Promise<void> {
    const page = { url, newWindow: true, background: true };
    const { targetId } = await this.#chromium.send("Target.createTarget", page);
    const { sessionId } = await this.#chromium.send("Target.attachToTarget", { targetId, flatten: true });
    const window = this.#chromium.session(sessionId);
    this.#window = window;
    // Prepare the page early, as a person may copy and paste within a moment. A new window waits until it is let go, and
    // a page that it is sent to before that may never answer.
    this.#ready = evaluate(window, "0").then(() => load(window));
    this.#ready.catch(() => {});
  }

  take(): Promise<Clipping | undefined> {
    this.#waiting ??= this.#turns.run("clipboard", async () => {
      this.#waiting = undefined;
      const taken = await this.#inPage(async (page) => {
        await pageInput(page, () => {}).edit("paste");
        return (await evaluate(page, "clipboard.pasted")) as Clipping;
      });
      if (taken.picture || Object.keys(taken.texts).length > 0) this.last = taken;
      return this.last;
    });
    return this.#waiting;
  }

  paste(clipping: Clipping, press: () => Promise<void>): Promise<void> {
    return this.#turns.run("clipboard", async () => {
      await this.#write(clipping);
      await withDeadline(PASTE_MS, press).finally(() => this.#write(NOTHING));
    });
  }

  async #write(clipping: Clipping): Promise<void> {
    const script = `clipboard.write(${JSON.stringify(clipping)})`;
    await this.#inPage((page) => evaluate(page, script, { userGesture: true }));
  }

  /** Works in the empty window. If its page has crashed, that is loaded anew. */
  async #inPage<Result>(work: (page: Session) => Promise<Result>): Promise<Result> {
    const page = this.#window;
    if (!page) throw new Error("The app's own windows share the system's clipboard");
    const isNew = !this.#ready;
    this.#ready ??= load(page);
    const ready = this.#ready;
    try {
      return await withDeadline(LIMIT_MS, () => ready.then(() => work(page)));
    } catch (error) {
      this.#ready = undefined;
      if (isNew) throw error;
      return this.#inPage(work);
    }
  }
}

async function load(page: Session): Promise<void> {
  // Don't wait for the answer: a crashed page gives it only after it was loaded again.
  void page.send("Emulation.setFocusEmulationEnabled", { enabled: true });
  await page.send("Page.navigate", { url: PAGE });
  await evaluate(page, SCRIPT);
}
