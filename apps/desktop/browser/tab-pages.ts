// Pages of the tabs: makes and follows them, closes some when there are too many, and brings those back as they were.
import { sleep, withDeadline } from "@tidewell/base/deadline.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { runDetachedTask } from "../app/process-resilience.ts";
import {
  type ContextMenuFacts,
  Emitter,
  type Frame,
  type Page,
  type PageDialog,
  type PageEvents,
  SHELL_WORLD,
} from "../shell/index.ts";
import { NEW_TAB_URL, withoutLogin } from "./addresses.ts";
import { readFavicon } from "./favicon.ts";
import type { BrowserSession } from "./session.ts";
import { type BrowserTab, type BrowserTabs, currentUrl, holderOfText, holdsEntries } from "./tabs.ts";

export interface TabPageEvents {
  /** A navigation has begun, so what was learnt of the tab's page no longer holds. */
  "navigation-started": BrowserTab;
  /** The document is about to go, and its question with it. */
  leaving: BrowserTab;
  stopped: BrowserTab;
  /** The site leads to an address for another program. */
  "other-program": { tab: BrowserTab; url: string; userGesture: boolean };
  dialog: { tab: BrowserTab; dialog: PageDialog };
  /** The person was asked whether to leave the page, and has said no. */
  stayed: BrowserTab;
  login: { tab: BrowserTab; login: PageEvents["login"] };
  "context-menu": { tab: BrowserTab; facts: ContextMenuFacts };
  "file-chooser": { tab: BrowserTab; chooser: PageEvents["file-chooser"] };
  message: { tab: BrowserTab; message: PageEvents["message"] };
  closed: BrowserTab;
}

export interface TabPagesNeeds {
  tabs: BrowserTabs;
  session: BrowserSession;
  /** Returns the conversation on screen. It gets the windows that no tab has asked for. */
  visibleSession(): string;
  isOnScreen(tab: BrowserTab): boolean;
}

/** How long a page may take to answer before it is closed anyway. */
const LAST_WORDS_MS = 500;
/** A page that gives no answer for this long counts as hanging. */
const HANGING_MS = 3_000;
/** A new window belongs to the tab that asked for one at most this long ago. */
const ASKING_MS = 2_000;
/**
 * Asks a document, as the browser would, whether it wants the "Leave this page?". Asking the browser itself would close
 * every page that doesn't, and hold up the others until the answer. Only a page that was used may ask.
 */
const ASKS_TO_STAY = `(() => {
  const event = document.createEvent("BeforeUnloadEvent");
  event.initEvent("beforeunload", false, true);
  if (navigator.userActivation.hasBeenActive) dispatchEvent(event);
  return event.defaultPrevented || event.returnValue !== "";
})()`;
/** Addresses that the browser itself shows, or refuses. */
const OWN_SCHEME = /^(https?|about|blob|data|javascript|file|chrome|chrome-error|devtools|view-source):/i;

export class TabPages extends Emitter<TabPageEvents> {
  readonly #needs: TabPagesNeeds;
  readonly #changes = new KeyedChain();
  /** Pages on their way to another document. They answer nothing until that is there. */
  readonly #leaving = new WeakSet<Page>();
  /** Pages that are being closed without a "Leave this page?". */
  readonly #closing = new WeakSet<Page>();
  #isMakingRoom = false;
  /** The last tab that asked for a window. The browser does not always tell which tab a new window comes from. */
  #asking: { tab: BrowserTab; inBackground: boolean; at: number } | undefined;

  constructor(needs: TabPagesNeeds) {
    super();
    this.#needs = needs;
    const { session, tabs } = needs;
    session.on("page-opened", ({ page, opener }) => this.#adopt(page, opener));
    session.on("closed", () => {
      for (const tab of tabs.live) {
        tabs.update(tab, { page: undefined, isLoading: false, isCrashed: true });
        this.emit("leaving", tab);
      }
    });
  }

  /** Opens an empty tab, in front of the others of its conversation unless it comes `behind` one of them. */
  async open(
    sessionId: string,
    url = NEW_TAB_URL,
    { isUnasked = false, behind }: Partial<Pick<BrowserTab, "isUnasked" | "behind">> = {},
  ): Promise<BrowserTab> {
    const { tabs } = this.#needs;
    const isNew = url === NEW_TAB_URL;
    // Show the tab before it has a page, as the browser may have to start first.
    const facts = { page: undefined, url: withoutLogin(url), isNew, isUnasked, behind, isLoading: !isNew };
    const tab = tabs.add(sessionId, facts, { behind: behind !== undefined });
    try {
      await this.#changes.run(tab.tabId, () => this.#givePage(tab));
    } catch (error) {
      this.#forget(tab);
      throw error;
    }
    return tab;
  }

  /**
   * Loads an address. Settles when the page has loaded, and fails with the browser's reason. The signal calls the load
   * off.
   */
  async load(tab: BrowserTab, url: string, signal?: AbortSignal): Promise<void> {
    await this.restore(tab);
    signal?.throwIfAborted();
    this.#needs.tabs.update(tab, { url: withoutLogin(url), isLoading: true, isNew: url === NEW_TAB_URL });
    await this.replaceHanging(tab, signal);
    try {
      await tab.page?.load(url, signal);
    } catch (error) {
      // The tab still shows the page before if, for instance, the address was a download.
      this.#needs.tabs.update(tab, { url: currentUrl(tab) });
      throw error;
    } finally {
      if (tab.isLoading && !tab.page?.isLoading) this.#needs.tabs.update(tab, { isLoading: false });
    }
  }

  /** Closes the page and keeps what is needed to bring it back. */
  suspend(tab: BrowserTab): Promise<void> {
    return this.#changes.run(tab.tabId, async () => {
      const { page } = tab;
      if (!page) return;
      const scroll = await scrollOf(page);
      if (tab.page !== page) return;
      this.#needs.tabs.update(tab, { page: undefined, isLoading: false, scroll });
      await this.#close(page);
    });
  }

  restore(tab: BrowserTab): Promise<void> {
    return this.#changes.run(tab.tabId, async () => {
      const page = await this.#givePage(tab);
      const { url, scroll } = tab;
      if (!page || url === NEW_TAB_URL) return;
      void page
        .load(url)
        .then(() => scrollTo(page, scroll))
        .catch(() => {});
    });
  }

  /**
   * Makes an empty page for a tab without one, or in the place of `replaced`. Returns undefined if the tab has another
   * page, or closes meanwhile.
   */
  async #givePage(tab: BrowserTab, replaced?: Page): Promise<Page | undefined> {
    const { tabs, session } = this.#needs;
    if (tab.page !== replaced) return undefined;
    const page = await session.createPage();
    if (tabs.get(tab.tabId) !== tab || tab.page !== replaced) {
      await this.#close(page);
      return undefined;
    }
    this.#follow(tab, page);
    tab.entries.clear();
    tabs.update(tab, { page, isCrashed: false, canGoBack: false, canGoForward: false });
    return page;
  }

  /**
   * Replaces a page that hangs. The next page of the same site would wait for it without end, as both share a process.
   */
  replaceHanging(tab: BrowserTab, signal?: AbortSignal): Promise<boolean> {
    return this.#changes.run(tab.tabId, async () => {
      const { page } = tab;
      if (!page || tab.isCrashed || tab.approval || this.#leaving.has(page)) return false;
      const answer = page.runInFrame(page.mainFrame, "0", { world: SHELL_WORLD }).catch(() => {});
      const isHanging = await Promise.race([answer.then(() => false), sleep(HANGING_MS).then(() => true)]);
      if (!isHanging || signal?.aborted || tab.approval) return false;
      if (!(await this.#givePage(tab, page))) return false;
      await this.#close(page);
      return true;
    });
  }

  /**
   * Shows an empty tab in place of the browser's own pages, to which its warnings lead: a start page, and settings that
   * aren't the app's.
   */
  async #empty(tab: BrowserTab): Promise<void> {
    this.#needs.tabs.update(tab, { url: NEW_TAB_URL, isNew: true });
    await this.suspend(tab);
    await this.restore(tab);
  }

  /** Whether another document is on its way. */
  isLeaving({ page }: BrowserTab): boolean {
    return page !== undefined && this.#leaving.has(page);
  }

  /** Gives up on a site that doesn't answer. Until then, nobody could read the present page. */
  async stopWaiting(tab: BrowserTab): Promise<void> {
    if (this.isLeaving(tab)) await tab.page?.stop();
  }

  /**
   * Takes the keyboard out of the field in which the agent has written, as the next press elsewhere would: many sites
   * save a text only then. Returns false if it isn't there.
   */
  async leaveField({ page, isCrashed }: BrowserTab): Promise<boolean> {
    if (!page || isCrashed || this.#leaving.has(page)) return false;
    const leave = (frame: Frame) =>
      withDeadline(LAST_WORDS_MS, () => page.tell(SHELL_WORLD, "leave", null, frame)).catch(() => false);
    return (await Promise.all(page.frames.map(leave))).includes(true);
  }

  /**
   * Whether the site wants the person to be asked before its page goes. A page that hangs can't say so: they are then
   * asked if they have entered something there.
   */
  async asksToStay(tab: BrowserTab, whenSilent = holdsEntries(tab)): Promise<boolean> {
    const { page, isCrashed } = tab;
    // A page on its way to another document has been asked already.
    if (!page || isCrashed || this.#leaving.has(page)) return false;
    const ask = (frame: Frame) =>
      withDeadline(LAST_WORDS_MS, () => page.runInFrame(frame, ASKS_TO_STAY, { world: SHELL_WORLD }));
    // A frame that hasn't loaded anything yet is silent, too.
    const answers = page.frames.map((frame) => ask(frame).catch(() => whenSilent && frame.documentId !== ""));
    return (await Promise.all(answers)).includes(true);
  }

  async close(tab: BrowserTab): Promise<void> {
    const { page } = tab;
    this.#forget(tab);
    if (page) await this.#close(page);
  }

  async #close(page: Page): Promise<void> {
    this.#closing.add(page);
    if (!page.destroyed) await page.close().catch(() => {});
  }

  #forget(tab: BrowserTab): void {
    const { tabs } = this.#needs;
    if (tabs.get(tab.tabId) !== tab) return;
    tabs.remove(tab);
    tab.page = undefined;
    this.emit("closed", tab);
  }

  #adopt(page: Page, opener: Page | undefined): void {
    const { tabs, visibleSession } = this.#needs;
    const isRecent = this.#asking && performance.now() - this.#asking.at < ASKING_MS;
    const asking = isRecent ? this.#asking : undefined;
    this.#asking = undefined;
    const from = (opener && tabs.ofPage(opener)) ?? asking?.tab;
    const owner = from?.ownerSessionId ?? visibleSession();
    const tab = tabs.add(
      owner,
      { page, url: NEW_TAB_URL, opener: from },
      { behind: asking?.inBackground ?? !from },
    );
    this.#follow(tab, page);
  }

  #follow(tab: BrowserTab, page: Page): void {
    const { tabs } = this.#needs;
    /** Ignore events of a page that the tab has left. */
    const on = <Name extends keyof PageEvents>(name: Name, handler: (value: PageEvents[Name]) => void) =>
      page.on(name, (value) => {
        if (tab.page === page) handler(value);
      });
    on("title", (title) => tabs.update(tab, { title }));
    on("certificate", () => tabs.update(tab, {}));
    on("navigation-started", ({ isMainFrame, inPlace }) => {
      if (isMainFrame && !inPlace) {
        this.#leaving.add(page);
        this.emit("leaving", tab);
      }
      if (isMainFrame || !inPlace) this.emit("navigation-started", tab);
    });
    on("navigated", ({ url, inPlace, isRewritten }) => {
      if (!inPlace) this.#leaving.delete(page);
      // Steps of a site's scripts within a document begin without notice. A question stays when only the address was
      // rewritten: the page is checked once more before its action is done.
      else if (!isRewritten || !tab.approval) this.emit("navigation-started", tab);
      tabs.update(tab, {
        url: withoutLogin(url),
        isCrashed: false,
        ...(!inPlace && { title: "", favicon: null }),
      });
      if (/^chrome:/i.test(url)) runDetachedTask("leave page of the browser", () => this.#empty(tab));
      else void this.#readHistory(tab, page);
    });
    on("loading", (isLoading) => {
      tabs.update(tab, { isLoading });
      if (isLoading) return;
      this.#leaving.delete(page);
      void this.#readHistory(tab, page);
      void readFavicon(page).then((favicon) => {
        if (tab.page === page && favicon !== tab.favicon) tabs.update(tab, { favicon });
      });
      this.emit("stopped", tab);
      this.#makeRoom();
    });
    on("will-navigate", ({ url, userGesture, refuse }) => {
      if (OWN_SCHEME.test(url)) return;
      refuse();
      this.emit("other-program", { tab, url, userGesture });
    });
    on("new-window", ({ inBackground }) => {
      this.#asking = { tab, inBackground, at: performance.now() };
    });
    on("message", (message) => {
      const { frame, world, name, value } = message;
      if (world !== SHELL_WORLD || name !== "entered") this.emit("message", { tab, message });
      else if (value) tab.entries.set(frame, holderOfText(frame).documentId);
      else tab.entries.delete(frame);
    });
    on("file-chooser", (chooser) => this.emit("file-chooser", { tab, chooser }));
    on("login", (login) => this.emit("login", { tab, login }));
    on("context-menu", (facts) => this.emit("context-menu", { tab, facts }));
    on("crashed", () => {
      tab.entries.clear();
      tabs.update(tab, { isCrashed: true, isLoading: false });
      this.emit("leaving", tab);
    });
    on("destroyed", () => this.#forget(tab));
    page.on("dialog", (dialog) => {
      if (this.#closing.has(page)) dialog.answer(true);
      else this.emit("dialog", { tab, dialog });
    });
    this.#makeRoom(tab);
  }

  /** Suspends the page that was used longest ago if there are too many. The limit holds for pages, not for tabs. */
  #makeRoom(newest?: BrowserTab): void {
    const { tabs, isOnScreen } = this.#needs;
    const canComeBack = ({ isNew, url }: BrowserTab) => isNew || /^https?:/i.test(url);
    // A page still counts until it has closed, so a second call would suspend another one as well.
    if (this.#isMakingRoom) return;
    const surplus = tabs.surplus((tab) => tab !== newest && !isOnScreen(tab) && canComeBack(tab));
    if (!surplus) return;
    this.#isMakingRoom = true;
    void this.#suspendUnasked(surplus).finally(() => {
      this.#isMakingRoom = false;
      // More than one page may be too many.
      this.#makeRoom();
    });
  }

  async #suspendUnasked(tab: BrowserTab): Promise<void> {
    const { page } = tab;
    // The site may hold what no field shows, such as a drawing.
    if (page && (await this.asksToStay(tab))) tab.entries.set(page.mainFrame, page.mainFrame.documentId);
    // The person may have turned to the tab meanwhile.
    if (!holdsEntries(tab) && !this.#needs.isOnScreen(tab)) await this.suspend(tab);
  }

  async #readHistory(tab: BrowserTab, page: Page): Promise<void> {
    const history = await page.history().catch(() => undefined);
    const isNew = history?.canGoBack !== tab.canGoBack || history?.canGoForward !== tab.canGoForward;
    if (history && isNew && tab.page === page) this.#needs.tabs.update(tab, history);
  }
}

async function scrollOf(page: Page): Promise<{ x: number; y: number }> {
  const read = page.runInFrame(page.mainFrame, "({ x: scrollX, y: scrollY })", { world: SHELL_WORLD });
  const { x, y } = ensurePlainObject(await withDeadline(LAST_WORDS_MS, () => read).catch(() => undefined));
  return { x: Number(x) || 0, y: Number(y) || 0 };
}

async function scrollTo(page: Page, { x, y }: { x: number; y: number }): Promise<void> {
  if (x === 0 && y === 0) return;
  const script = `scrollTo({ left: ${x}, top: ${y}, behavior: "instant" })`;
  await page.runInFrame(page.mainFrame, script, { world: SHELL_WORLD });
}
