// The pages of the tabs: made, followed, put away when there are too many, and brought back as they were.
import { sleep, withDeadline } from "@tidewell/base/deadline.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { runDetachedTask } from "../app/process-resilience.ts";
import {
  type ContextMenuFacts,
  Emitter,
  type Page,
  type PageDialog,
  type PageEvents,
  SHELL_WORLD,
} from "../shell/index.ts";
import { NEW_TAB_URL, withoutLogin } from "./addresses.ts";
import { readFavicon } from "./favicon.ts";
import type { BrowserSession } from "./session.ts";
import { type BrowserTab, type BrowserTabs, currentUrl } from "./tabs.ts";

export interface TabPageEvents {
  /** What was learnt of the tab's page no longer holds. */
  "navigation-started": BrowserTab;
  /** The document is about to go, and with it whatever it has asked. */
  leaving: BrowserTab;
  stopped: BrowserTab;
  /** The site leads to an address that is for another program. */
  "other-program": { tab: BrowserTab; url: string; userGesture: boolean };
  dialog: { tab: BrowserTab; dialog: PageDialog };
  /** Asked whether to leave the page, the person has said no. */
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
  /** The conversation that gets windows which no tab has asked for. */
  visibleSession(): string;
  isOnScreen(tab: BrowserTab): boolean;
}

/** How long a page may take to answer before it is closed. */
const LAST_WORDS_MS = 500;
/** A page that answers nothing for so long is taken to hang. */
const HANGING_MS = 3_000;
/** A new window belongs to the tab that asked for one at most this long ago. */
const ASKING_MS = 2_000;
/** Addresses that the browser itself shows, or refuses. */
const OWN_SCHEME = /^(https?|about|blob|data|javascript|file|chrome|chrome-error|devtools|view-source):/i;

export class TabPages extends Emitter<TabPageEvents> {
  readonly #needs: TabPagesNeeds;
  readonly #changes = new KeyedChain();
  /** On their way to another document; they answer nothing until it is there. */
  readonly #leaving = new WeakSet<Page>();
  /** Pages that are being closed without a "Leave this page?". */
  readonly #closing = new WeakSet<Page>();
  #isMakingRoom = false;
  /** The last tab that asked for a window: the browser does not always tell whose a new one is. */
  #asking: { tab: BrowserTab; inBackground: boolean; at: number } | undefined;

  constructor(needs: TabPagesNeeds) {
    super();
    this.#needs = needs;
    const { session, tabs } = needs;
    session.on("page-opened", ({ page, opener }) => this.#adopt(page, opener));
    session.on("closed", () => {
      for (const tab of tabs.live) tabs.update(tab, { page: undefined, isLoading: false, isCrashed: true });
    });
  }

  /** An empty tab, in front of the others of its conversation. */
  async open(sessionId: string, url = NEW_TAB_URL, isUnasked = false): Promise<BrowserTab> {
    const page = await this.#needs.session.createPage();
    const isNew = url === NEW_TAB_URL;
    const tab = this.#needs.tabs.add(sessionId, { page, url: withoutLogin(url), isNew, isUnasked });
    this.#follow(tab, page);
    return tab;
  }

  /** Settles when the page has loaded; fails with the browser's reason when it cannot be. The signal calls it off. */
  async load(tab: BrowserTab, url: string, signal?: AbortSignal): Promise<void> {
    await this.restore(tab);
    signal?.throwIfAborted();
    this.#needs.tabs.update(tab, { url: withoutLogin(url), isLoading: true, isNew: url === NEW_TAB_URL });
    await this.replaceHanging(tab, signal);
    try {
      await tab.page?.load(url, signal);
    } catch (error) {
      // The tab still shows the page before, for instance when the address was a download.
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
    const { tabs, session } = this.#needs;
    return this.#changes.run(tab.tabId, async () => {
      if (tab.page) return;
      const page = await session.createPage();
      // Closed while the browser was at it.
      if (tabs.get(tab.tabId) !== tab) return this.#close(page);
      const { url, scroll } = tab;
      this.#follow(tab, page);
      tabs.update(tab, { page, isCrashed: false, canGoBack: false, canGoForward: false });
      if (url === NEW_TAB_URL) return;
      void page
        .load(url)
        .then(() => scrollTo(page, scroll))
        .catch(() => {});
    });
  }

  /** The next page of the same site would wait for it without end, as they share a process. */
  replaceHanging(tab: BrowserTab, signal?: AbortSignal): Promise<boolean> {
    const { tabs, session } = this.#needs;
    return this.#changes.run(tab.tabId, async () => {
      const { page } = tab;
      if (!page || tab.isCrashed || tab.approval || this.#leaving.has(page)) return false;
      const answer = page.runInFrame(page.mainFrame, "0", { world: SHELL_WORLD }).catch(() => {});
      const isHanging = await Promise.race([answer.then(() => false), sleep(HANGING_MS).then(() => true)]);
      if (!isHanging || signal?.aborted || tab.approval || tab.page !== page) return false;
      const next = await session.createPage();
      // Closed, or led on by somebody else, while the browser was at it.
      if (tab.page !== page) {
        await this.#close(next);
        return false;
      }
      this.#follow(tab, next);
      tabs.update(tab, { page: next, canGoBack: false, canGoForward: false });
      await this.#close(page);
      return true;
    });
  }

  /** In place of the browser's own pages, to which its warnings lead: a start page, and settings that aren't the app's. */
  async #empty(tab: BrowserTab): Promise<void> {
    this.#needs.tabs.update(tab, { url: NEW_TAB_URL, isNew: true });
    await this.suspend(tab);
    await this.restore(tab);
  }

  /** Whether another document is on its way. */
  isLeaving({ page }: BrowserTab): boolean {
    return page !== undefined && this.#leaving.has(page);
  }

  /** Gives up on a site that doesn't answer: until it does, nobody could read the page that is there. */
  async stopWaiting(tab: BrowserTab): Promise<void> {
    if (this.isLeaving(tab)) await tab.page?.stop();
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
    /** A page that the tab has left has no say in it any more. */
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
      // The steps that a site's scripts take within a document begin unannounced. A question outlasts a mere new address:
      // what it is about is looked at once more before it is done.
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
    on("message", (message) => this.emit("message", { tab, message }));
    on("file-chooser", (chooser) => this.emit("file-chooser", { tab, chooser }));
    on("login", (login) => this.emit("login", { tab, login }));
    on("context-menu", (facts) => this.emit("context-menu", { tab, facts }));
    on("crashed", () => {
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

  /** The limit holds for pages, not for tabs: the one used longest ago gives way, once it has loaded. */
  #makeRoom(newest?: BrowserTab): void {
    const { tabs, isOnScreen } = this.#needs;
    const canComeBack = ({ isNew, url }: BrowserTab) => isNew || /^https?:/i.test(url);
    // Until its page is gone, the one that gives way still counts, and another would go with it.
    if (this.#isMakingRoom) return;
    const surplus = tabs.surplus((tab) => tab !== newest && !isOnScreen(tab) && canComeBack(tab));
    if (!surplus) return;
    this.#isMakingRoom = true;
    void this.suspend(surplus).finally(() => {
      this.#isMakingRoom = false;
      // Many may have come at once.
      this.#makeRoom();
    });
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
