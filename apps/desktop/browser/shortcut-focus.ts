// Finds the tab that the browser's keys are for: the one whose surface in the app's page has the keyboard.
import type { AppWindow } from "../shell/index.ts";
import type { BrowserPanel } from "./panel.ts";
import { type BrowserKeys, type BrowserShortcut, hearBrowserKeys } from "./shortcuts.ts";

export class ShortcutFocus {
  readonly #panel: BrowserPanel;
  #tabId: string | undefined;
  #window: AppWindow | undefined;
  #keys: BrowserKeys | undefined;

  constructor(panel: BrowserPanel) {
    this.#panel = panel;
  }

  /** Prepares the main window, before its page is loaded. */
  register(window: AppWindow): void {
    this.#window = window;
    this.#tabId = undefined;
    this.#keys = hearBrowserKeys(window, (shortcut) => void this.#act(shortcut).catch(() => {}));
    window.on("key", (key) => {
      if (/^(shift\+)?(tab|escape)$/.test(key)) this.clear();
    });
    window.page.on("navigated", ({ inPlace }) => {
      if (!inPlace) this.clear();
    });
  }

  /** Notes which tab has the keyboard. Only the tab that the person sees can have it. */
  set(tabId: string | undefined): void {
    const isFront = tabId !== undefined && tabId === this.#panel.front?.tabId;
    this.#tabId = isFront ? tabId : undefined;
    this.#keys?.claim(isFront);
  }

  clear(): void {
    this.set(undefined);
  }

  /**
   * Closes the tab with the keyboard. Returns false if the window itself is meant: another one, or one whose keyboard
   * is elsewhere.
   */
  closeFocusedBrowserTab(host: AppWindow | undefined = this.#window): boolean {
    if (this.#tabId === undefined || !host || host !== this.#window) return false;
    const tab = this.#panel.tabs.get(this.#tabId);
    if (tab) void this.#panel.closeTab(tab).then(() => this.#returnFocus());
    return true;
  }

  /** Gives the keyboard to the tab that has come to the front, or else to the app's page. */
  async #returnFocus(): Promise<void> {
    const { front } = this.#panel;
    this.set(front?.tabId);
    if (front) await this.#panel.focus();
    else this.#panel.emit("left");
  }

  async #act(shortcut: BrowserShortcut): Promise<void> {
    const panel = this.#panel;
    switch (shortcut) {
      case "reopen":
        return panel.reopenClosedTab();
      case "reload":
        return panel.reload(panel.requireFront());
      case "back":
        return void (await panel.requireFront().page?.go(-1));
      case "forward":
        return void (await panel.requireFront().page?.go(1));
      case "next-tab":
      case "previous-tab":
        await panel.selectBeside(shortcut === "next-tab" ? 1 : -1);
        return this.#returnFocus();
      case "address":
      case "find":
        // The app's page draws the fields for these, so pass the shortcut on.
        return panel.emit(shortcut);
    }
  }
}
