// The built-in browser as a whole: joins tabs, pages, their place in the window, the person's questions and the agent.

import { nonBlank } from "@tidewell/base/values.ts";
import type { BrowserState } from "@tidewell/types";
import { runDetachedTask } from "../app/process-resilience.ts";
import { type AppWindow, type Bridge, type Clipboard, type Partition, SHELL_WORLD } from "../shell/index.ts";
import { isWebLink, NEW_TAB_URL, typedAddress } from "./addresses.ts";
import { AgentControl } from "./agent/control.ts";
import { isAgentsPointer } from "./agent/pointer.ts";
import { type BrowserTaskHost, createBrowserTaskHost } from "./agent/task-host.ts";
import { BrowserApprovals } from "./approvals.ts";
import { mayLeave, maySendAgain } from "./dialogs.ts";
import { BrowserMenus, type NativeMenus } from "./menus.ts";
import type { PortWatch } from "./own-ports.ts";
import { NO_PAGE_TOOLS, type PageTools, type PageToolsHost } from "./page-tools.ts";
import { BrowserPlacement } from "./placement.ts";
import type { CheckPolicy } from "./policy-check.ts";
import { type BrowserSession, createBrowserSession } from "./session.ts";
import { serveSites } from "./site-requests.ts";
import { TabPages } from "./tab-pages.ts";
import { type BrowserTab, BrowserTabs, currentUrl } from "./tabs.ts";

export interface BrowserPanelOptions {
  partition: Partition;
  ownPorts: PortWatch;
  /** Port at which tools drive the browser, or 0 for none. */
  remoteDebugPort: number;
  /** Returns the main window, if there is one. */
  getWindow(): AppWindow | undefined;
  showNativeContextMenu: NativeMenus["show"];
  closeNativeContextMenu: NativeMenus["close"];
  /** Takes links that are for the app itself. */
  onDeepLink(urls: string[]): void;
  checkPolicy: CheckPolicy;
  isPolicyEnforced: boolean;
  openExternal(url: string): Promise<unknown>;
  clipboard: Pick<Clipboard, "writeText">;
  downloadsFolder(): string;
  /** Lets the person pick files, or a folder, for a site. Returns null if they pick nothing. */
  pickFiles(isMultiple: boolean, isFolder: boolean): Promise<string[] | null>;
  tabLimit?: number;
  createPageTools?(host: PageToolsHost): PageTools;
}

const SELECT_FIRST = "Select this conversation first.";
/**
 * Pauses before the page is told of changes. Those that come together are told together, as a site could make thousands
 * of them.
 */
const TELL_MS = 15;
const TELL_AGAIN_MS = 100;
const MAX_CLOSED = 25;

export class BrowserPanel {
  readonly session: BrowserSession;
  readonly tabs: BrowserTabs;
  readonly control = new AgentControl(() => this.#changed());
  readonly tasks: BrowserTaskHost;
  readonly menus: BrowserMenus;
  /** Whether the keyboard is in the tab that the person sees, or in what belongs to it, such as its address. */
  hasKeys = false;
  readonly #options: BrowserPanelOptions;
  readonly #pages: TabPages;
  readonly #placement: BrowserPlacement;
  readonly #approvals: BrowserApprovals;
  readonly #pageTools: PageTools;
  readonly #closed: { ownerSessionId: string; url: string }[] = [];
  /** Tabs for which the person has typed an address. */
  readonly #navigated = new WeakSet<BrowserTab>();
  #bridge: Bridge | undefined;
  #telling: NodeJS.Timeout | undefined;
  #toldAt = -Infinity;

  constructor(options: BrowserPanelOptions) {
    this.#options = options;
    const tabs = new BrowserTabs(() => this.#changed(), options.tabLimit);
    this.tabs = tabs;
    const { control } = this;
    const isOnScreen = (tab: BrowserTab) => this.#placement.isOnScreen(tab);
    this.session = createBrowserSession(options);
    const isAgentAt = (tab: BrowserTab) =>
      tab.working !== null && this.tasks.isAtWork(tab) && !control.isPaused(tab.ownerSessionId);
    this.#placement = new BrowserPlacement({
      tabs,
      getWindow: options.getWindow,
      isAgentAt,
      isPointerTaken: (tab) =>
        isAgentAt(tab) && (this.tasks.isBusy(tab) || (tab.page !== undefined && isAgentsPointer(tab.page))),
      onPress: (tab) => {
        this.menus.close();
        if (isAgentAt(tab)) control.pause(tab.ownerSessionId);
      },
    });
    this.#approvals = new BrowserApprovals(tabs, isOnScreen);
    this.#pages = new TabPages({
      tabs,
      session: this.session,
      visibleSession: () => this.#placement.sessionId ?? "",
      isOnScreen,
    });
    const isAllowed = (url: string) => this.isAllowed(url);
    this.#pageTools =
      options.createPageTools?.({
        partition: options.partition,
        tabs,
        isAllowed,
        isLeaving: (tab) => this.#pages.isLeaving(tab),
        confirmBrowserAction: (question) => this.#approvals.confirm({ ...question, isPatient: true }),
        assertTabAccess: (tabId, sessionId) => this.#assertTabAccess(tabId, sessionId),
      }) ?? NO_PAGE_TOOLS;
    this.tasks = createBrowserTaskHost({
      tabs,
      control,
      isAllowed,
      isOnScreen,
      isWriting: (tab) => this.#placement.isWriting(tab),
      // Without a time limit, as the person may think about the next word for long.
      isInHand: (tab) => this.hasKeys && tab === this.front && this.#placement.isWriting(tab, Infinity),
      pages: this.#pages,
      pageTools: this.#pageTools,
      approvals: this.#approvals,
      opened: (tab) => this.#tellOpened(tab, false),
    });
    this.menus = new BrowserMenus(
      { show: options.showNativeContextMenu, close: options.closeNativeContextMenu },
      {
        openTab: (url, sessionId) => this.#openLinked(url, sessionId),
        openOutside: (url) => this.#openOutside(url),
        copyText: (text) => options.clipboard.writeText(text),
        paste: () => this.#placement.paste(),
        closeTab: (tab) => this.closeTab(tab),
        closeOthers: async (tab) => {
          const others = tabs.ownedBy(tab.ownerSessionId).filter((one) => one !== tab);
          await Promise.all(others.map((one) => this.closeTab(one)));
        },
        reload: (tab) => this.reload(tab),
        step: (tab, offset) => tab.page?.go(offset),
      },
    );
    this.#follow();
    serveSites({
      ...options,
      tabs,
      pages: this.#pages,
      session: this.session,
      placement: this.#placement,
      approvals: this.#approvals,
      menus: this.menus,
      openOutside: (url) => this.#openOutside(url),
      openDeepLink: (tab, url) => this.#openDeepLink(tab, url),
    });
  }

  /** Connects the page of a new main window. */
  connect(bridge: Bridge): void {
    this.#bridge = bridge;
  }

  /**
   * Hides the tab when the window's page is loaded anew. The new page says itself where it wants the tab, if at all.
   */
  follow({ page }: AppWindow): void {
    page.on("navigated", ({ inPlace }) => {
      if (!inPlace) this.hide();
    });
  }

  get state(): BrowserState {
    return this.tabs.describe(this.#placement.sessionId, (id) => this.control.isPaused(id));
  }

  counts() {
    return {
      nativeViews: this.tabs.live.length,
      tabLimit: this.tabs.limit,
      // Pages that nobody looks at need no window here, so there is none to count.
      backgroundWindowCount: 0,
      backgroundWindowVisible: false,
      visibleWindowCount: this.#options.getWindow() ? 1 : 0,
    };
  }

  get visibleSession(): string | null {
    return this.#placement.sessionId;
  }

  /** The tab that the person sees. */
  get front(): BrowserTab | undefined {
    return this.#placement.tab;
  }

  get checkPolicy(): CheckPolicy {
    return this.#options.checkPolicy;
  }

  show(geometry: unknown, sessionId: string | undefined): boolean {
    if (!this.#placement.setBounds(geometry)) return false;
    if (sessionId !== undefined) this.#placement.sessionId = sessionId;
    this.#placement.show();
    this.#bringBack();
    this.#changed();
    return true;
  }

  setBounds(geometry: unknown): boolean {
    return this.#placement.setBounds(geometry);
  }

  hide(): void {
    this.#placement.hide();
    this.menus.close();
    this.#changed();
  }

  /** Shows a conversation's tabs. `from` is the name under which this conversation had its tabs before it began. */
  setVisibleSession(sessionId: string | null, from?: string): void {
    if (from !== undefined && sessionId !== null) this.tabs.adopt(from, sessionId);
    this.#placement.sessionId = sessionId;
    this.#bringBack();
    this.#changed();
  }

  /** Returns the tab on screen. Fails if there is none for the conversation on screen. */
  requireFront(): BrowserTab {
    const tab = this.#placement.tab;
    if (!tab) throw new Error(SELECT_FIRST);
    return tab;
  }

  requireVisible(tabId: unknown): BrowserTab {
    const tab = this.tabs.get(String(tabId));
    if (!tab || tab.ownerSessionId !== this.#placement.sessionId) throw new Error(SELECT_FIRST);
    return tab;
  }

  async createTab(address: string | undefined, sessionId: string): Promise<BrowserTab> {
    const url = address ? typedAddress(address) : NEW_TAB_URL;
    const tab = await this.#pages.open(sessionId, url);
    // The person may have typed another address while the tab was on its way.
    if (url !== NEW_TAB_URL && !this.#navigated.has(tab)) this.#load(tab, url);
    return tab;
  }

  /** Opens a tab and shows it, for links and whatever else asks for an address to be seen. */
  async openUrl(address: string, sessionId: string): Promise<BrowserTab> {
    const tab = await this.createTab(address, sessionId);
    this.#tellOpened(tab, true);
    return tab;
  }

  /** Opens a link that the person has followed in another way than by a plain click. What they type next is for it. */
  #openLinked(url: string, sessionId: string): Promise<BrowserTab> {
    this.emit("coming");
    return this.openUrl(url, sessionId);
  }

  navigate(address: string): void {
    const tab = this.requireFront();
    const url = typedAddress(address);
    this.#navigated.add(tab);
    this.#load(tab, url);
  }

  /**
   * Loads the page again. One that has crashed counts as crashed until its document is there: shown before, it would get a
   * size, and Chromium would end with all tabs.
   */
  async reload(tab: BrowserTab): Promise<void> {
    if (tab.page?.isFormAnswer && !(await maySendAgain(tab, this.#approvals))) return;
    if (!tab.page) await this.#pages.restore(tab);
    // The page shows an error of the browser, or hangs: load the wanted address.
    else if (tab.page.url.startsWith("chrome-error:") || (await this.#pages.replaceHanging(tab)))
      this.#load(tab, tab.url);
    else await tab.page.reload();
  }

  async selectTab(tab: BrowserTab): Promise<void> {
    // The person has turned to this tab, so from now on it may take the keyboard.
    this.tabs.update(tab, { isUnasked: false });
    this.tabs.select(tab);
    await this.#pages.restore(tab);
  }

  /** Selects the neighbour of the tab in front. The first tab follows the last. */
  async selectBeside(offset: 1 | -1): Promise<void> {
    const tab = this.requireFront();
    const tabs = this.tabs.ownedBy(tab.ownerSessionId);
    const next = tabs.at((tabs.indexOf(tab) + offset) % tabs.length);
    if (next) await this.selectTab(next);
  }

  /** Closes a tab for the person, who is asked before if the site wants it. */
  async closeTab(tab: BrowserTab): Promise<void> {
    // Answer the tab's question with no. Until then, the page may stand still, and couldn't say that it wants to stay.
    this.#approvals.withdraw(tab);
    if (await this.#pages.asksToStay(tab)) {
      await this.selectTab(tab);
      if (!(await mayLeave(tab, this.#approvals))) return;
    }
    await this.#pages.close(tab);
  }

  /**
   * Closes the tabs of a conversation that is gone. Those whose site wants the person to be asked come to the
   * conversation on screen, where the question can be seen.
   */
  async closeSessionTabs(sessionId: string): Promise<void> {
    const asking = await this.#thatAskToStay(this.tabs.ownedBy(sessionId));
    await this.#closeAll(this.tabs.ownedBy(sessionId).filter((tab) => !asking.includes(tab)));
    this.tabs.adopt(sessionId, this.#placement.sessionId ?? "");
    this.#changed();
    for (const tab of asking) {
      this.#tellOpened(tab, false);
      runDetachedTask("close browser tab", () => this.closeTab(tab));
    }
  }

  /** Returns what the pages are called whose sites want the person to be asked before the app ends. */
  async unsavedPages(): Promise<string[]> {
    return (await this.#thatAskToStay(this.tabs.live)).map((tab) => tab.title || currentUrl(tab));
  }

  async closeAllTabs(): Promise<void> {
    await this.#closeAll(this.tabs.all);
  }

  suspendTab(tab: BrowserTab): Promise<void> {
    return this.#pages.suspend(tab);
  }

  restoreTab(tab: BrowserTab): Promise<void> {
    return this.#pages.restore(tab);
  }

  async reopenClosedTab(): Promise<void> {
    const at = this.#closed.findLastIndex((one) => one.ownerSessionId === this.#placement.sessionId);
    const [last] = at < 0 ? [] : this.#closed.splice(at, 1);
    if (!last) return;
    await this.#options.checkPolicy({ url: last.url });
    await this.openUrl(last.url, last.ownerSessionId);
  }

  approve(tab: BrowserTab, approvalId: unknown, allowed: boolean, text?: string): boolean {
    return this.#approvals.answer(tab, approvalId, allowed, text);
  }

  async focus(): Promise<void> {
    await this.#placement.focus();
  }

  /** Notes that the person writes in a field of the panel. */
  noteWriting(): void {
    if (this.front) this.#placement.noteWriting(this.front);
  }

  async find(text: string, backwards: boolean): Promise<boolean> {
    const { page } = this.requireFront();
    if (!page || !text) return false;
    const search = `window.find(${JSON.stringify(text)}, false, ${backwards}, true)`;
    return (await page.runInFrame(page.mainFrame, search, { world: SHELL_WORLD })) === true;
  }

  emit(name: string, value?: unknown): void {
    this.#bridge?.emit(`tidewell:browser:${name}`, value);
  }

  /** Whether the agent may use this address. */
  async isAllowed(url: string): Promise<boolean> {
    if (!this.control.isEnabled || this.session.isOwnPort(url)) return false;
    if (url === NEW_TAB_URL) return true;
    return this.#options.checkPolicy({ url }).then(
      () => true,
      () => false,
    );
  }

  /** Opens a web address here that the main window must not go to. */
  routeBlockedMainWindowNavigation(url: string): void {
    if (!/^https?:/i.test(url)) return;
    runDetachedTask("open linked browser page", () => this.#openLinked(url, this.#placement.sessionId ?? ""));
  }

  /** Closes all tabs, as the main window has closed. */
  async destroy(): Promise<void> {
    this.#bridge = undefined;
    this.#placement.hide();
    this.#placement.sessionId = null;
    await this.closeAllTabs();
  }

  #follow(): void {
    const { tabs } = this;
    this.#pages.on("navigation-started", (tab) => {
      const webMcpRevision = tab.webMcpRevision + 1;
      tabs.update(tab, { webMcpRevision, webMcpToolCount: 0, webMcpTools: [] });
      this.#pageTools.invalidateTab(tab.tabId);
    });
    this.#pages.on("leaving", (tab) => {
      this.#approvals.withdraw(tab);
      // Forget what the agent has seen only now. Steps within the document, or in one of its frames, leave the rest as
      // it was.
      this.tasks.forget(tab);
    });
    this.#pages.on("message", ({ tab, message }) => this.#pageTools.hear(tab, message));
    this.#pages.on("stopped", (tab) => this.#pageTools.pageStopped(tab.tabId));
    this.#pages.on("closed", (tab) => {
      this.#approvals.withdraw(tab);
      this.tasks.forget(tab);
      this.#pageTools.invalidateTab(tab.tabId);
      const { ownerSessionId, url } = tab;
      if (isWebLink(url)) this.#closed.push({ ownerSessionId, url });
      if (this.#closed.length > MAX_CLOSED) this.#closed.shift();
      if (tabs.ownedBy(ownerSessionId).length === 0) {
        // Without a tab, nothing shows that the person has taken over, nor how to give the browser back.
        this.control.resume(ownerSessionId);
        this.emit("panel-closed", { ownerSessionId });
      }
      this.#bringBack();
    });
  }

  #changed(): void {
    this.#placement.refresh();
    for (const tab of this.tabs.live)
      tab.page?.setInUse(this.#placement.isOnScreen(tab) || tab.working !== null);
    if (this.#telling) return;
    const wait = Math.max(TELL_MS, this.#toldAt + TELL_AGAIN_MS - performance.now());
    this.#telling = setTimeout(() => {
      this.#telling = undefined;
      this.#toldAt = performance.now();
      this.emit("state-changed", this.state);
    }, wait).unref();
  }

  /** Restores the tab on screen if it was suspended. */
  #bringBack(): void {
    const { tab } = this.#placement;
    if (tab && !tab.page && !tab.isCrashed) {
      runDetachedTask("restore browser tab", () => this.#pages.restore(tab));
    }
  }

  #load(tab: BrowserTab, url: string): void {
    // The tab itself shows why a load has failed.
    void this.#pages.load(tab, url).catch(() => {});
  }

  async #thatAskToStay(tabs: readonly BrowserTab[]): Promise<BrowserTab[]> {
    const answers = await Promise.all(tabs.map((tab) => this.#pages.asksToStay(tab)));
    return tabs.filter((_, at) => answers[at]);
  }

  async #closeAll(tabs: readonly BrowserTab[]): Promise<void> {
    await Promise.all([...tabs].map((tab) => this.#pages.close(tab)));
  }

  #tellOpened(tab: BrowserTab, isExplicit: boolean): void {
    const { ownerSessionId } = tab;
    this.emit("panel-opened", {
      ownerSessionId,
      tab: isExplicit ? this.state.tabs.find(({ tabId }) => tabId === tab.tabId) : undefined,
    });
  }

  #openDeepLink(tab: BrowserTab, url: string): void {
    this.#options.onDeepLink([url]);
    if (this.front === tab) this.hide();
    this.#load(tab, NEW_TAB_URL);
    this.emit("panel-closed", { ownerSessionId: tab.ownerSessionId });
  }

  async #openOutside(url: string): Promise<void> {
    await this.#options.checkPolicy({ url, external: true });
    await this.#options.openExternal(url);
  }

  async #assertTabAccess(tabId: string, sessionId: string): Promise<BrowserTab> {
    const tab = this.tabs.get(tabId);
    if (!nonBlank(sessionId) || (tab && tab.ownerSessionId !== sessionId))
      throw new Error("wrong_conversation");
    if (!tab || !(await this.isAllowed(currentUrl(tab)))) throw new Error("website_blocked");
    return tab;
  }
}
