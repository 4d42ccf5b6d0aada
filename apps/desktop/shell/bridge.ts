// The private channel between the app's page and this process.
import { randomBytes } from "node:crypto";
import { isRecord } from "@tidewell/base/values.ts";
import { ChromiumPage } from "./chromium/chromium-page.ts";
import { PAGE_WORLD } from "./chromium/frames.ts";
import { codecSource, decode, encode } from "./codec.ts";
import type { Frame, Page } from "./page.ts";
import { callOf } from "./page-scripts.ts";
import type { AppWindow } from "./window.ts";

/** The asking side of a request, as the browser reports it, never as the message claims. */
export interface Sender {
  readonly window: AppWindow;
  readonly page: Page;
  /** Always the window's main frame. Requests of other frames are ignored. */
  readonly frame: Frame;
  /** Id of the document that asked. Its work ends when the page shows another document. */
  readonly documentId: string;
}

export type BridgeHandler = (sender: Sender, ...args: unknown[]) => unknown;

export interface BridgeOptions {
  /**
   * Addresses of the app's page. Only documents whose address begins with one of these get the bridge and can use it.
   */
  pages: string[];
  /**
   * A function expression that runs before the page's scripts and builds what the page sees. It gets
   * `{ call(name, ...args), on(name, handler), values, zoomFactor(), pathOf(file) }`: `call` answers a promise, `on`
   * the function that ends the subscription, `values` are the load values.
   */
  pageScript: string;
}

export interface Bridge {
  handle(name: string, handler: BridgeHandler): void;
  /**
   * Sends a value to the page's subscriptions. Returns false, and drops the value, while the window shows no page of
   * the app.
   */
  emit(name: string, value?: unknown): boolean;
  /** Sets what the page can read at once while it loads. `read` runs again for every document. */
  setLoadValues(read: () => Record<string, unknown>): void;
}

/** Makes the window's bridge. Must be called before the window's page is loaded. */
export function createBridge(window: AppWindow, options: BridgeOptions): Bridge {
  if (!(window.page instanceof ChromiumPage)) throw new Error("Only windows of the shell have a bridge");
  return new PageBridge(window, window.page, options);
}

const CHUNK = 65_536;

/** A document's function that receives the messages for this document. */
interface Receiver {
  objectId: string;
}

class PageBridge implements Bridge {
  readonly #window: AppWindow;
  readonly #page: ChromiumPage;
  readonly #pages: string[];
  readonly #pageScript: string;
  /**
   * Random name of the function that leads from the page into this process. Only the page's first script knows the
   * name, and removes the function at once.
   */
  readonly #binding = `tw${randomBytes(12).toString("hex")}`;
  readonly #handlers = new Map<string, BridgeHandler>();
  /** What has arrived of each request so far, as long ones come in parts. */
  readonly #parts = new Map<string, string[]>();
  #readValues: () => Record<string, unknown> = () => ({});
  #receiver: Receiver | undefined;
  /** The file whose path the page wants. The page stands still until `#answerPath` has told it. */
  #file: string | undefined;

  constructor(window: AppWindow, page: ChromiumPage, options: BridgeOptions) {
    this.#window = window;
    this.#page = page;
    this.#pages = options.pages.map((url) => new URL(url).href.replace(/[?#].*/, ""));
    this.#pageScript = options.pageScript;
    const { session } = page;
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      if (name === this.#binding && this.#isAppPage(executionContextId)) this.#receive(payload);
    });
    session.on("Runtime.consoleAPICalled", ({ args: [mark, handed], executionContextId }) => {
      if (mark?.value !== this.#binding || !handed?.objectId || !this.#isAppPage(executionContextId)) return;
      if (handed.type === "function") this.#receiver = { objectId: handed.objectId };
      else this.#file = handed.objectId;
    });
    session.on("Debugger.paused", ({ callFrames }) => this.#answerPath(callFrames[0]?.callFrameId));
    void session.send("Runtime.addBinding", { name: this.#binding });
    void session.send("Debugger.enable");
    window.on("scale", (scale) => {
      this.#install();
      this.emit("scale", scale);
    });
    page.on("document-requested", () => this.#install());
    page.on("navigated", ({ inPlace }) => {
      if (!inPlace) this.#forgetDocument();
    });
    this.#install();
  }

  handle(name: string, handler: BridgeHandler): void {
    this.#handlers.set(name, handler);
  }

  emit(name: string, value?: unknown): boolean {
    if (this.#receiver) this.#send(this.#receiver, encode({ event: name, value }));
    return this.#receiver !== undefined;
  }

  setLoadValues(read: () => Record<string, unknown>): void {
    this.#readValues = read;
    this.#install();
  }

  #install(): void {
    const facts = {
      binding: this.#binding,
      pages: this.#pages,
      scale: this.#window.scale,
      values: encode(this.#readValues()),
    };
    const source = `${callOf("bridge.js", facts).slice(0, -1)}, () => ${codecSource}, ${this.#pageScript})`;
    this.#page.setScript("bridge", { world: PAGE_WORLD, source });
  }

  /** Accepts only the page's own scripts in the main frame, and only while that shows the app. */
  #isAppPage(contextId: number): boolean {
    const context = this.#page.contextOf(contextId);
    if (context?.frame !== this.#page.mainFrame || context.world !== PAGE_WORLD) return false;
    const address = context.frame.url.replace(/[?#].*/, "");
    return this.#pages.some((page) => (page.endsWith("/") ? address.startsWith(page) : address === page));
  }

  #forgetDocument(): void {
    this.#receiver = undefined;
    this.#parts.clear();
  }

  #receive(payload: string): void {
    const [, id = "", hasMore, text = ""] = /^(\d+) ([01]) (.*)$/s.exec(payload) ?? [];
    const parts = this.#parts.get(id) ?? [];
    this.#parts.set(id, parts);
    parts.push(text);
    if (hasMore === "1") return;
    this.#parts.delete(id);
    const receiver = this.#receiver;
    if (receiver) void this.#answer(receiver, Number(id), parts.join(""));
  }

  async #answer(receiver: Receiver, id: number, text: string): Promise<void> {
    const { page } = this.#window;
    const sender = {
      window: this.#window,
      page,
      frame: page.mainFrame,
      documentId: page.mainFrame.documentId,
    };
    try {
      const { name, args } = readCall(decode(text));
      const handler = this.#handlers.get(name);
      if (!handler) throw new Error(`No handler registered for "${name}"`);
      this.#send(receiver, encode({ id, value: await handler(sender, ...args) }));
    } catch (error) {
      this.#send(receiver, encode({ id, error: error instanceof Error ? error.message : String(error) }));
    }
  }

  #send({ objectId }: Receiver, text: string): void {
    for (let at = 0; at === 0 || at < text.length; at += CHUNK) {
      void this.#page.session.send("Runtime.callFunctionOn", {
        objectId,
        functionDeclaration: "function (hasMore, text) { this(hasMore, text); }",
        arguments: [{ value: at + CHUNK < text.length }, { value: text.slice(at, at + CHUNK) }],
        silent: true,
      });
    }
  }

  /** Tells the page the path of a file, then resumes the page. Resumes in any case, whatever has paused the page. */
  async #answerPath(callFrameId: string | undefined): Promise<void> {
    const { session } = this.#page;
    const file = this.#file;
    this.#file = undefined;
    if (file && callFrameId) {
      const { path } = await session.send("DOM.getFileInfo", { objectId: file }).catch(() => ({ path: "" }));
      const expression = `path = ${JSON.stringify(path)}`;
      // Wait for the answer: otherwise the page would resume before it has the path.
      await session
        .send("Debugger.evaluateOnCallFrame", { callFrameId, expression, silent: true })
        .catch(() => {});
    }
    void session.send("Debugger.resume");
  }
}

function readCall(message: unknown): { name: string; args: unknown[] } {
  if (isRecord(message) && typeof message.name === "string" && Array.isArray(message.args)) {
    return { name: message.name, args: message.args };
  }
  throw new Error("Not a request");
}
