// Knows whether the tab in front has the keyboard, and turns the browser's shortcuts on only for that time.
import type { AppWindow } from "../shell/index.ts";
import type { BrowserPanel } from "./panel.ts";
import { type BrowserKeys, type BrowserShortcut, hearBrowserKeys } from "./shortcuts.ts";

export class ShortcutFocus {
  readonly #panel: BrowserPanel;
  #window: AppWindow | undefined;
  #keys: BrowserKeys | undefined;
  #hasShortcuts = false;

  constructor(panel: BrowserPanel) {
    this.#panel = panel;
  }

  /** Prepares the main window, before its page is loaded. */
  register(window: AppWindow): void {
    this.#window = window;
    this.#panel.hasKeys = false;
    this.#hasShortcuts = false;
    this.#keys = hearBrowserKeys(window, (shortcut) => void this.#act(shortcut).catch(() => {}));
    window.on("key", (key) => {
      if (/^(shift\+)?(tab|escape)$/.test(key)) this.clear();
      // Enter ends what was written, or answers a question.
      else if (this.#panel.hasKeys && key !== "enter") this.#panel.noteWriting();
    });
    window.page.on("navigated", ({ inPlace }) => {
      if (!inPlace) this.clear();
    });
  }

  /**
   * Notes for which tab the person writes, if for any. The agent may have put another one before it: the shortcuts are
   * then for that one, as Ctrl+W would close the window otherwise. So they are if the person only looks at a tab, which
   * the page tells by an id that no tab has.
   */
  set(tabId: string | undefined): void {
    const { front, tabs } = this.#panel;
    this.#hasShortcuts = tabId !== undefined && front !== undefined;
    this.#panel.hasKeys = this.#hasShortcuts && tabs.get(tabId) !== undefined;
    this.#keys?.claim(this.#hasShortcuts);
  }

  clear(): void {
    this.set(undefined);
  }

  /**
   * Closes the tab with the keyboard. Returns false if the window itself is meant: another one, or one whose keyboard
   * is elsewhere.
   */
  closeFocusedBrowserTab(host: AppWindow | undefined = this.#window): boolean {
    if (!this.#hasShortcuts || !host || host !== this.#window) return false;
    const { front } = this.#panel;
    if (front) void this.#panel.closeTab(front).then(() => this.#returnFocus());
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
