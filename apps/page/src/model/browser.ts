// The built-in browser beside the conversation on screen.
import type { BrowserBounds } from "@tidewell/types";
import type { BrowserBridge, DesktopBridge } from "../host/bridge.ts";
import type { Activity } from "../server/shapes.ts";
import { reason } from "../server/values.ts";
import { createMemory, type Memory } from "./memory.ts";
import type { Store } from "./state.ts";

const PRACTICE_SITES = "localhost:4480";
const CONTROL_OFF = "browser:agent-off";
const OPEN = "browser:open";

export class Browser {
  readonly #bridge: BrowserBridge;
  readonly #store: Store;
  readonly #memory: Memory;
  /** Memory of the window. Like the tabs, it survives a reload of the page, but not the window. */
  readonly #ofWindow = createMemory(sessionStorage);
  /** The conversations in which the person has the browser open. */
  readonly #open = new Set(this.#ofWindow.recall(OPEN).split("\n").filter(Boolean));
  #session = "";
  #busy: Activity | undefined;
  /** The conversation whose tab the desktop draws into the page, or undefined. */
  #drawn: string | undefined;

  /** Settles when the last tab that the person has asked for is there. */
  #opening: Promise<void> | undefined;

  /** Address of pages on which developers can try the browser. */
  practiceSites: string | undefined;

  constructor(desktop: DesktopBridge, store: Store, memory: Memory) {
    const bridge = desktop.browser;
    this.#bridge = bridge;
    this.#store = store;
    this.#memory = memory;
    bridge.onStateChange((state) => this.#store.set({ browser: { ...state, isOpen: this.#isOpen } }));
    bridge.onPanelOpened(({ ownerSessionId }) => this.#setOpen(ownerSessionId, true));
    bridge.onPanelClosed(({ ownerSessionId }) => this.#setOpen(ownerSessionId, false));
    void desktop.invokeDesktop("appBuildInfo").then(({ tidewellDevMode }) => {
      if (tidewellDevMode) this.practiceSites = PRACTICE_SITES;
    });
    if (this.isAgentOff) void bridge.setControlEnabled(false);
    void bridge.getState().then((state) => {
      // After a reload of the page the tabs are still there, so show them.
      store.set({ browser: { ...state, isOpen: this.#isOpen } });
      store.subscribe(() => this.#follow());
      this.#follow();
    });
  }

  get isAgentOff(): boolean {
    return this.#memory.recall(CONTROL_OFF) !== "";
  }

  toggle(): void {
    this.#setOpen(this.#session, !this.#isOpen);
  }

  /** Opens an empty tab. Returns its id, or undefined if there is none. */
  async openTab(): Promise<string | undefined> {
    let tabId: string | undefined;
    this.#opening = this.attempt(async (bridge) => {
      ({ tabId } = await bridge.createTab());
    });
    await this.#opening;
    return tabId;
  }

  /** Puts a tab before the person, who may have closed the browser or be in another tab. */
  async showTab(tabId: string, session: string): Promise<void> {
    this.#setOpen(session, true);
    await this.attempt((bridge) => bridge.selectTab(tabId));
  }

  /** Opens an address. Returns what is wrong with it, as a text for the person. */
  async go(address: string): Promise<string | undefined> {
    // Wait for a tab that is just being opened, as the address was typed for that one.
    await this.#opening;
    try {
      if (this.#store.get().browser?.activeTabId) await this.#bridge.navigate(address);
      else await this.#bridge.createTab(address, this.#session);
      return undefined;
    } catch (error) {
      return reason(error);
    }
  }

  /**
   * Tells the desktop where to draw the tab, or to hide it if there are no bounds. Returns false if the place has to be
   * measured again.
   */
  async place(bounds: BrowserBounds | undefined): Promise<boolean> {
    const before = this.#drawn;
    const session = bounds && this.#session;
    this.#drawn = session;
    if (!bounds) {
      if (before !== undefined) await this.#bridge.hide().catch(() => {});
      return true;
    }
    const { show, setBounds } = this.#bridge;
    const isTaken = await (before === session ? setBounds(bounds) : show(bounds, session)).catch(() => false);
    if (isTaken || this.#drawn !== session) return true;
    this.#drawn = undefined;
    return false;
  }

  async setAgentOff(isOff: boolean): Promise<void> {
    this.#memory.keep(CONTROL_OFF, isOff ? "yes" : "");
    await this.attempt((bridge) => bridge.setControlEnabled(!isOff));
  }

  /** Runs `act` and shows a failure to the person. */
  async attempt(act: (bridge: BrowserBridge) => Promise<unknown>): Promise<void> {
    try {
      await act(this.#bridge);
    } catch (error) {
      this.#store.set({ notice: { tone: "error", text: reason(error) } });
    }
  }

  get #isOpen(): boolean {
    return this.#open.has(this.#session);
  }

  #setOpen(session: string, isOpen: boolean): void {
    if (isOpen) this.#open.add(session);
    else this.#open.delete(session);
    this.#rememberOpen();
    this.#showWhetherOpen();
  }

  /** Shows the tabs of the conversation on screen. Each conversation has its own, even one that has not begun. */
  #follow(): void {
    const { workspaceId, conversationId, hasBegunHere, busy } = this.#store.get();
    const session = conversationId || `new:${workspaceId}`;
    const running = [...busy.keys()];
    if (session === this.#session) {
      if (busy !== this.#busy) this.#tellDesktop({ running });
      this.#busy = busy;
      return;
    }
    const before = this.#session;
    this.#session = session;
    this.#busy = busy;
    if (hasBegunHere && this.#open.delete(before)) this.#open.add(session);
    this.#rememberOpen();
    // Hide the tab at once: the desktop would draw the other conversation's until the page has closed its panel.
    if (!this.#isOpen) void this.place(undefined);
    this.#tellDesktop({ running, ...(hasBegunHere && { from: before }) });
    this.#showWhetherOpen();
  }

  #tellDesktop(options: { from?: string; running: string[] }): void {
    void this.#bridge.setVisibleSession(this.#session, options).catch(() => {});
  }

  #rememberOpen(): void {
    this.#ofWindow.keep(OPEN, [...this.#open].join("\n"));
  }

  #showWhetherOpen(): void {
    const { browser } = this.#store.get();
    if (browser && browser.isOpen !== this.#isOpen) {
      this.#store.set({ browser: { ...browser, isOpen: this.#isOpen } });
    }
  }
}
