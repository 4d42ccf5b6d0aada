// The zoom of all pages in a Chromium process, which Chromium remembers for its next start. Set for a single page, the
// zoom would show a notice with buttons over the page, and end with the document.
import { sleep, withDeadline } from "@tidewell/base/deadline.ts";
import type { Chromium, Session } from "./chromium.ts";
import { evaluate } from "./evaluation.ts";

/** The lightest of the browser's own pages that may change its settings. No site can open such a page. */
export const SETTINGS_PAGE = "chrome://password-manager/strings.m.js";
const LIMIT_MS = 10_000;
const LOOK_AGAIN_MS = 10;

export class PageZoom {
  readonly #chromium: Chromium;
  /**
   * The session of the settings page. The page stays open after the first change, as another change often follows at
   * once.
   */
  #settings: Promise<Session> | undefined;

  constructor(chromium: Chromium) {
    this.#chromium = chromium;
  }

  async set(factor: number): Promise<void> {
    this.#settings ??= this.#openSettings();
    try {
      await evaluate(await this.#settings, `chrome.settingsPrivate.setDefaultZoom(${factor})`);
    } catch (error) {
      this.#settings = undefined;
      throw error;
    }
  }

  #openSettings(): Promise<Session> {
    return withDeadline(LIMIT_MS, async (signal) => {
      const page = { url: SETTINGS_PAGE, hidden: true };
      const { targetId } = await this.#chromium.send("Target.createTarget", page);
      const { sessionId } = await this.#chromium.send("Target.attachToTarget", { targetId, flatten: true });
      const session = this.#chromium.session(sessionId);
      while (!(await evaluate(session, "Boolean(globalThis.chrome?.settingsPrivate)")))
        await sleep(LOOK_AGAIN_MS, signal);
      return session;
    });
  }
}
