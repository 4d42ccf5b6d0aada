// One page of a partition, driven through a session with each process that draws a part of it.
import { sleep, withDeadline } from "@tidewell/base/deadline.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { Emitter } from "../emitter.ts";
import type { Clipping, Frame, Page, PageClipboard, PageEvents, PageInput, PageScript } from "../page.ts";
import type { Chromium, Session } from "./chromium.ts";
import { DataRequests, hearNetwork } from "./data-requests.ts";
import { type ContextPlace, evaluate, findInContext, tellContext } from "./evaluation.ts";
import { FileAllowance } from "./file-allowance.ts";
import { FrameTree, PAGE_WORLD, type PageFrame } from "./frames.ts";
import { InstalledScripts } from "./installed-scripts.ts";
import { pageInput } from "./page-input.ts";
import { PageLoads } from "./page-loads.ts";
import { followDialogs, followFileChoosers } from "./page-questions.ts";
import type { PageZoom } from "./page-zoom.ts";
import type { Commands, WindowBounds } from "./protocol.ts";

export interface ChromiumPageOptions {
  chromium: Chromium;
  session: Session;
  targetId: string;
  scripts: Iterable<[string, PageScript]>;
  /** True if the page has no window, and is shown as pictures in the app's. */
  isOutOfSight: boolean;
  /** The zoom, which all pages of the process share. */
  pageZoom: PageZoom;
  clipboard: PageClipboard;
}

/** The script world that belongs to this layer. Scripts that a page must neither see nor imitate run there. */
export const SHELL_WORLD = "tidewell";

/**
 * How long to wait for a page's answer before loading another document in it. A page that hangs or has crashed never
 * answers.
 */
const SETTLE_MS = 1_000;
/**
 * How long to wait before asking again to close a page. Longer than the browser waits for a page that hangs, as each
 * request starts that wait anew.
 */
const CLOSE_AGAIN_MS = 5_000;
/** The browser's reason for a load that has ended without a document, such as one that became a download. */
const DOWNLOAD_INSTEAD = "net::ERR_ABORTED";
/** Tolerated difference in size, as a display's pixels may be no whole part of a page's. */
const ROUNDED_PX = 1;

export class ChromiumPage extends Emitter<PageEvents> implements Page {
  readonly id: string;
  readonly input: PageInput;
  readonly clipboard: PageClipboard;
  readonly session: Session;
  title = "";
  isLoading = false;
  isFormAnswer = false;
  hasBadCertificate = false;
  presses = 0;
  destroyed = false;
  zoom = 1;
  readonly files = new FileAllowance();
  readonly #chromium: Chromium;
  readonly #frames: FrameTree;
  readonly #scripts: InstalledScripts;
  readonly #isOutOfSight: boolean;
  readonly #pageZoom: PageZoom;
  readonly #loads = new PageLoads();
  readonly #dataRequests = new DataRequests();
  readonly #sizeChanges = new KeyedChain();
  /** Number of loads that this process asked for and that don't show yet. Such a load needs no permission. */
  #ownLoads = 0;
  #hasNavigated = false;
  #isInUse = false;
  /** True if the next document was requested by sending a form. */
  #isFormSent = false;
  #devTools: string | undefined;
  /** The page's size in CSS pixels; the window's size when absent. */
  #size: { width: number; height: number; deviceScaleFactor: number } | undefined;

  constructor(options: ChromiumPageOptions) {
    super();
    this.id = options.targetId;
    this.session = options.session;
    this.#chromium = options.chromium;
    this.#frames = new FrameTree(options.targetId, options.session);
    this.#scripts = new InstalledScripts(options.scripts);
    this.#isOutOfSight = options.isOutOfSight;
    this.#pageZoom = options.pageZoom;
    this.clipboard = options.clipboard;
    const onPress = () => {
      this.presses++;
      this.#dataRequests.pressed();
      this.files.pressed();
    };
    this.input = pageInput(options.session, onPress, this.#sizeChanges);
    this.follow(options.session);
    this.#followMainFrame();
    if (this.#isOutOfSight) this.#followCertificate();
  }

  get url(): string {
    return this.#frames.main.url;
  }

  get waitsForDataMs(): number {
    return this.#dataRequests.waitedMs;
  }

  get awaitsAnswer(): boolean {
    return this.#dataRequests.hasOfPress;
  }

  get mainFrame(): PageFrame {
    return this.#frames.main;
  }

  get frames(): PageFrame[] {
    return this.#frames.all();
  }

  frame(id: string): PageFrame | undefined {
    return this.#frames.get(id);
  }

  /** Returns the frame and the world to which a script context of the main frame's process belongs. */
  contextOf(id: number): { frame: PageFrame; world: string } | undefined {
    return this.#frames.context(this.session, id);
  }

  /** Prepares a process of this page. Must be called while the process's target waits to run. */
  follow(session: Session): void {
    this.#frames.follow(session);
    void session.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    });
    void session.send("Page.enable");
    void session.send("Page.setLifecycleEventsEnabled", { enabled: true });
    void session.send("Runtime.enable");
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      if (name === "toShell") this.#receive(session, payload, executionContextId);
    });
    // Frames in the app's own page may open no windows.
    const mayOpen = this.#isOutOfSight || session === this.session;
    session.on("Page.windowOpen", ({ url, userGesture }) => {
      if (mayOpen) this.emit("new-window", { url, userGesture, inBackground: false });
    });
    session.on("Page.frameRequestedNavigation", ({ url, disposition }) => {
      if (mayOpen && (disposition === "newTab" || disposition === "newWindow")) {
        this.emit("new-window", { url, userGesture: true, inBackground: disposition === "newTab" });
      }
    });
    session.on("Page.frameStartedNavigating", ({ frameId, navigationType }) => {
      const isMainFrame = frameId === this.id;
      if (isMainFrame && navigationType === "historyDifferentDocument") this.files.leave();
      this.emit("navigation-started", { isMainFrame, inPlace: /samedocument/i.test(navigationType) });
    });
    if (this.#isOutOfSight) {
      this.#dataRequests.follow(session);
      hearNetwork(session);
    }
    followDialogs(session, this);
    if (this.#isOutOfSight) followFileChoosers(session, this);
    this.#scripts.install(session);
  }

  unfollow(session: Session): void {
    this.#scripts.forget(session);
    this.#dataRequests.forget(session);
  }

  /** Whether the main frame may load a document. Asked before the request leaves. */
  mayNavigate(url: string, method = "GET"): boolean {
    this.#isFormSent = method !== "GET";
    const isAllowed = this.#ownLoads > 0 || this.#askNavigation(url, false);
    if (isAllowed) this.emit("document-requested", undefined);
    return isAllowed;
  }

  gone(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.#frames.detachAll();
    this.#loads.abort();
    this.emit("destroyed", undefined);
  }

  async load(url: string, signal?: AbortSignal): Promise<void> {
    // Wait until the page has the scripts that were set just before: the browser would change the page without waiting
    // for them.
    await withDeadline(SETTLE_MS, () => this.session.send("Runtime.enable")).catch(() => {});
    signal?.throwIfAborted();
    this.#ownLoads++;
    this.files.opening(true);
    // The answer comes when the new document begins to show. If its scripts then open another address, that needs
    // permission again.
    const { loaderId, errorText } = await this.session.send("Page.navigate", { url }).finally(() => {
      this.#ownLoads--;
    });
    if (errorText !== DOWNLOAD_INSTEAD) this.files.opening(false);
    if (errorText) throw new Error(`${errorText}: ${url}`);
    // An answer without a loader's id means a move within the document.
    if (loaderId) await this.#loads.settled(loaderId);
  }

  async reload(options: { ignoreCache?: boolean } = {}): Promise<void> {
    await this.session.send("Page.reload", options);
  }

  async stop(): Promise<void> {
    await this.session.send("Page.stopLoading");
  }

  async history(): Promise<{ canGoBack: boolean; canGoForward: boolean }> {
    const { currentIndex, entries } = await this.#history();
    return { canGoBack: currentIndex > 0, canGoForward: currentIndex < entries.length - 1 };
  }

  async go(offset: number): Promise<boolean> {
    const { currentIndex, entries } = await this.#history();
    const entry = entries[currentIndex + offset];
    if (!entry) return false;
    await this.session.send("Page.navigateToHistoryEntry", { entryId: entry.id });
    return true;
  }

  run(script: string, options: { userGesture?: boolean } = {}): Promise<unknown> {
    return this.runInFrame(this.mainFrame, script, options);
  }

  async runInFrame(
    frame: Frame,
    script: string,
    options: { userGesture?: boolean; world?: string; sameDocument?: boolean } = {},
  ): Promise<unknown> {
    const { world = PAGE_WORLD, sameDocument = false, userGesture } = options;
    if (userGesture) this.files.pressed();
    const mayBeNewDocument = frame === this.mainFrame && world === PAGE_WORLD && !sameDocument;
    if (mayBeNewDocument) return evaluate(this.session, script, { userGesture });
    const { session, uniqueContextId } = this.#context(frame, world);
    return evaluate(session, script, { uniqueContextId, userGesture });
  }

  async tell(
    world: string,
    name: string,
    value: unknown = null,
    frame: Frame = this.mainFrame,
    options: { userGesture?: boolean; element?: number } = {},
  ): Promise<unknown> {
    return tellContext(this.#context(frame, world), name, value, options);
  }

  async findElements(world: string, name: string, frame: Frame): Promise<number[]> {
    return findInContext(this.#context(frame, world), name);
  }

  setScript(key: string, script: PageScript): void {
    this.#scripts.set(key, script);
  }

  async setZoom(factor: number): Promise<void> {
    if (factor !== this.zoom) await this.#pageZoom.set(factor);
    this.zoom = factor;
    this.emit("zoom", factor);
  }

  /** Reads the zoom factor that the browser has remembered. */
  async readZoom(): Promise<number> {
    const { cssVisualViewport } = await this.session.send("Page.getLayoutMetrics");
    const { zoom = 1 } = cssVisualViewport;
    this.zoom = Number(zoom.toFixed(3));
    return zoom;
  }

  async setSize(width: number, height: number, scale = 0): Promise<void> {
    const size = { width: Math.round(width), height: Math.round(height), deviceScaleFactor: scale };
    this.#size = size;
    await this.#sizeChanges.run("", async () => {
      // While the user drags an edge, sizes come faster than a large page can be laid out. Only the last one matters.
      if (this.#size === size)
        await this.session.send("Emulation.setDeviceMetricsOverride", { ...size, mobile: false });
    });
  }

  setInUse(isInUse: boolean): void {
    if (isInUse === this.#isInUse) return;
    this.#isInUse = isInUse;
    void this.session.send("Emulation.setFocusEmulationEnabled", { enabled: isInUse });
  }

  async startScreencast(kind: "exact" | "quick"): Promise<void> {
    // A running screencast can't change its format, so it is stopped first.
    void this.session.send("Page.stopScreencast");
    const { width: maxWidth, height: maxHeight } = this.#size ?? {};
    const picture =
      kind === "exact"
        ? ({ format: "png" } as const)
        : ({ format: "jpeg", quality: 60, maxWidth, maxHeight } as const);
    await this.session.send("Page.startScreencast", { ...picture, everyNthFrame: 1 });
  }

  async stopScreencast(): Promise<void> {
    await this.session.send("Page.stopScreencast");
  }

  async resource(url: string): Promise<Buffer> {
    for (const { id: frameId, session } of this.frames) {
      const found = await session.send("Page.getResourceContent", { frameId, url }).catch(() => undefined);
      if (found) return Buffer.from(found.content, found.base64Encoded ? "base64" : "utf8");
    }
    throw new Error("The page has not loaded that");
  }

  send(method: string, params: Record<string, unknown> = {}): Promise<Record<string, unknown>> {
    return this.session.sendOther(method, params);
  }

  async sendInFrame(
    frame: Frame,
    method: string,
    params: Record<string, unknown> = {},
  ): Promise<Record<string, unknown>> {
    return this.#context(frame, PAGE_WORLD).session.sendOther(method, params);
  }

  /** Returns the browser's own window around this page. Every page has one. */
  browserWindow(): Promise<Commands["Browser.getWindowForTarget"][1]> {
    return this.#chromium.send("Browser.getWindowForTarget", { targetId: this.id });
  }

  async setBrowserWindow(bounds: WindowBounds): Promise<void> {
    const { windowId } = await this.browserWindow();
    await this.#chromium.send("Browser.setWindowBounds", { windowId, bounds });
  }

  async toggleDevTools(): Promise<void> {
    const targetId = this.#devTools;
    this.#devTools = undefined;
    // The user may have closed the developer tools since.
    const wasOpen =
      targetId && (await this.#chromium.send("Target.closeTarget", { targetId }).catch(() => false));
    if (!wasOpen)
      this.#devTools = (await this.#chromium.send("Target.openDevTools", { targetId: this.id })).targetId;
  }

  async bringToFront(): Promise<void> {
    await this.session.send("Page.bringToFront");
  }

  async close(): Promise<void> {
    if (this.destroyed) return;
    const gone = this.next("destroyed");
    // Repeat until the page is gone: a document that arrives at this moment takes the place of the one that was told to
    // close.
    while (!this.destroyed) {
      await this.#chromium.send("Target.closeTarget", { targetId: this.id }).catch((error) => {
        if (!this.destroyed) throw error;
      });
      await Promise.race([gone, this.next("navigated"), this.next("loading"), sleep(CLOSE_AGAIN_MS)]);
    }
  }

  #history(): Promise<Commands["Page.getNavigationHistory"][1]> {
    return this.#betweenDocuments(() => this.session.send("Page.getNavigationHistory"));
  }

  /** Repeats a command that the browser refuses. For a moment after a new document has come, some commands fail. */
  async #betweenDocuments<Result>(command: () => Promise<Result>): Promise<Result> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await command();
      } catch (error) {
        if (attempt === 5 || this.destroyed) throw error;
        await sleep(20);
      }
    }
  }

  #followMainFrame(): void {
    const isMain = (frameId: string) => frameId === this.id;
    this.session.on("Page.frameNavigated", ({ frame }) => {
      if (!isMain(frame.id)) return;
      this.#loads.begin(frame.loaderId);
      this.#dataRequests.forget();
      if (!this.#hasNavigated) this.#forgetBlankPage();
      this.#hasNavigated = true;
      this.isFormAnswer = this.#isFormSent && !frame.unreachableUrl;
      this.#isFormSent = false;
      this.emit("navigated", { url: frame.unreachableUrl ?? this.url, inPlace: false });
    });
    this.session.on("Page.navigatedWithinDocument", ({ frameId, url, navigationType }) => {
      const isRewritten = navigationType === "historyApi";
      if (isMain(frameId)) this.emit("navigated", { url, inPlace: true, isRewritten });
    });
    this.session.on("Page.screencastFrame", ({ data, sessionId, metadata }) => {
      void this.session.send("Page.screencastFrameAck", { sessionId });
      this.#keepSize(metadata);
      this.emit("screencast", data);
    });
    this.session.on("Page.frameStartedLoading", ({ frameId }) => {
      if (isMain(frameId)) this.#setLoading(true);
    });
    this.session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (!isMain(frameId)) return;
      this.#loads.stop(this.mainFrame.documentId);
      this.#setLoading(false);
    });
    this.session.on("Page.lifecycleEvent", ({ frameId, loaderId, name }) => {
      if (!isMain(frameId) || loaderId !== this.mainFrame.documentId) return;
      if (name !== "load") return;
      this.#loads.finish(loaderId);
      this.emit("loaded", undefined);
    });
  }

  #followCertificate(): void {
    this.session.on("Security.visibleSecurityStateChanged", ({ visibleSecurityState }) => {
      this.hasBadCertificate = Boolean(
        visibleSecurityState.certificateSecurityState?.certificateNetworkError,
      );
      this.emit("certificate", undefined);
    });
    void this.session.send("Security.enable");
  }

  /**
   * Restores the page's size after a part of it has filled the screen. The browser gives such a page the size of its
   * own window, which nobody sees.
   */
  #keepSize({ deviceWidth, deviceHeight }: { deviceWidth: number; deviceHeight: number }): void {
    if (!this.#size) return;
    const { width, height, deviceScaleFactor } = this.#size;
    const isKept = [deviceWidth - width, deviceHeight - height].every((off) => Math.abs(off) <= ROUNDED_PX);
    if (!isKept) void this.setSize(width, height, deviceScaleFactor).catch(() => {});
  }

  /** Removes the empty document with which every page begins, as no step back should lead there. */
  #forgetBlankPage(): void {
    this.#betweenDocuments(() => this.session.send("Page.resetNavigationHistory")).catch(() => {});
  }

  #setLoading(isLoading: boolean): void {
    if (isLoading === this.isLoading) return;
    this.isLoading = isLoading;
    this.emit("loading", isLoading);
  }

  #askNavigation(url: string, userGesture: boolean): boolean {
    let isAllowed = true;
    this.emit("will-navigate", {
      url,
      userGesture,
      refuse: () => {
        isAllowed = false;
      },
    });
    return isAllowed;
  }

  #receive(session: Session, payload: string, contextId: number): void {
    const context = this.#frames.context(session, contextId);
    if (!context) return;
    const [name, value] = JSON.parse(payload);
    const { frame, world } = context;
    if (world === SHELL_WORLD && frame === this.mainFrame && this.#hearGuard(name, value)) return;
    // This message can be trusted: only the layer's own scripts run in that world.
    if (world === SHELL_WORLD && name === "context-menu") this.emit("context-menu", value);
    if (world === SHELL_WORLD && name === "copied") this.emit("copied", this.#takeCopied(frame));
    this.emit("message", { frame, world, name, value });
  }

  async #takeCopied(frame: Frame): Promise<Clipping | undefined> {
    const { last } = this.clipboard;
    // The page tells of a copy just before it is made. The frame answers once that is done. The frame of a PDF copies
    // nothing: the viewer around it knows what is selected.
    for (const one of [frame, frame.parent]) {
      if (!one) break;
      await withDeadline(SETTLE_MS, () => this.tell(SHELL_WORLD, "copy", null, one)).catch(() => {});
      const taken = await this.clipboard.take().catch(() => last);
      if (taken !== last) return taken;
    }
    return undefined;
  }

  #hearGuard(name: string, value: unknown): boolean {
    // The page's guard has stopped this navigation already, so the network never saw it.
    if (name === "navigation-refused") {
      const { url, userGesture } = Object(value);
      this.#askNavigation(String(url), userGesture === true);
    } else if (name === "title") {
      this.title = String(value);
      this.emit("title", this.title);
    } else return false;
    return true;
  }

  #context(frame: Frame, world: string): ContextPlace {
    const own = this.#frames.get(frame.id);
    const context = own?.contexts.get(world);
    if (!own || !context) throw new Error("The frame is gone or has no document yet");
    return { session: own.session, uniqueContextId: context.uniqueId, executionContextId: context.id };
  }
}
