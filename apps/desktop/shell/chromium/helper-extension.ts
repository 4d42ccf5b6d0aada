// A tiny extension inside a Chromium process. It does what Chromium allows extensions alone.
import { sleep } from "@tidewell/base/deadline.ts";
import { pageScriptPath } from "../page-scripts.ts";
import { type Chromium, type Session, withinStart } from "./chromium.ts";
import { evaluate } from "./evaluation.ts";

const LOOK_AGAIN_MS = 20;

/** The extension, loaded when first needed. */
export class HelperExtension {
  readonly #chromium: Chromium;
  readonly #folder: string;
  readonly #workerFile: string;
  #worker: Promise<Session> | undefined;
  #found = (_session: Session) => {};

  constructor(chromium: Chromium, folder = "extension", workerFile = "worker.js") {
    this.#chromium = chromium;
    this.#folder = folder;
    this.#workerFile = workerFile;
  }

  /** Must be called for every service worker that starts. Returns whether the worker belongs to this extension. */
  workerAttached(session: Session, url: string): boolean {
    const isOwn = url.startsWith("chrome-extension://") && url.endsWith(`/${this.#workerFile}`);
    if (isOwn) this.#found(session);
    return isOwn;
  }

  async run(expression: string): Promise<unknown> {
    const isNew = !this.#worker;
    try {
      return await this.#run(expression);
    } catch (error) {
      // The browser may have ended the worker, as it does when an extension is idle for long. Then a new one is
      // started.
      this.#worker = undefined;
      if (isNew) throw error;
      return this.#run(expression);
    }
  }

  async #run(expression: string): Promise<unknown> {
    this.#worker ??= this.#load();
    return evaluate(await this.#worker, expression);
  }

  async #load(): Promise<Session> {
    return withinStart(async (signal) => {
      const attached = new Promise<Session>((resolve) => {
        this.#found = resolve;
      });
      await this.#chromium.send("Extensions.loadUnpacked", { path: pageScriptPath(this.#folder) });
      const worker = await Promise.race([attached, this.#chromium.exited]);
      if (!worker) throw new Error("Chromium has ended");
      // The worker starts a little before the browser's functions are there, and no notice tells when they come.
      while (!signal.aborted && !(await evaluate(worker, "Boolean(self.chrome?.tabs)")))
        await sleep(LOOK_AGAIN_MS, signal);
      return worker;
    });
  }
}
