// One partition's Chromium process from start to end, and the pages in it.

import { randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { Emitter } from "../emitter.ts";
import type { PageScript } from "../page.ts";
import { callOf } from "../page-scripts.ts";
import type {
  CertificateProblem,
  CookieStore,
  CookieToSet,
  PageOptions,
  PageRequest,
  Partition,
  PartitionEvents,
  ProxyServer,
  ResponseHeaders,
  ShellHost,
} from "../partition.ts";
import { applyBlockedPorts, applyProxy } from "./browser-settings.ts";
import { type Chromium, type Session, withinStart } from "./chromium.ts";
import { ChromiumPage, SHELL_WORLD } from "./chromium-page.ts";
import { Documents } from "./documents.ts";
import { followDownloads } from "./downloads.ts";
import { PAGE_WORLD } from "./frames.ts";
import { HelperExtension } from "./helper-extension.ts";
import { APP_PARTITION, dataFolder, launchChromium, requestPage } from "./launch.ts";
import { PageZoom, SETTINGS_PAGE } from "./page-zoom.ts";
import { ProcessClipboard } from "./process-clipboard.ts";
import type { ProtocolEvents, TargetInfo } from "./protocol.ts";
import { RequestGate } from "./request-gate.ts";

const PAGE_MS = 30_000;
const TOKEN = /tw-[0-9a-f]{24}/;

interface Process {
  chromium: Chromium;
  helper: HelperExtension;
  pageZoom: PageZoom;
  clipboard: ProcessClipboard;
  /** The gate, if somebody decides on every request. */
  gate: RequestGate | undefined;
}

interface ExpectedPage {
  options: PageOptions;
  /**
   * True for the app's first window, which shows at once that the app is starting. Others stay hidden until they have
   * content.
   */
  isFirst: boolean;
  arrived(page: ChromiumPage): void;
  lost(reason: Error): void;
}

export class ChromiumPartition extends Emitter<PartitionEvents> implements Partition {
  readonly name: string;
  readonly cookies: CookieStore;
  wasLost = false;
  processId: number | undefined;
  readonly #host: ShellHost;
  readonly #pages = new Map<string, ChromiumPage>();
  readonly #scripts = new Map<string, PageScript>();
  /** Pages that this process has asked for and that haven't come yet, by the token in their first address. */
  readonly #expected = new Map<string, ExpectedPage>();
  readonly #documents = new Documents();
  /** Address of the empty window that stays open and counts as no page. Random, so that no site can guess it. */
  readonly #keptUrl = `about:blank#kept-${randomBytes(12).toString("hex")}`;
  /** The page that last asked for a window. */
  #asking: ChromiumPage | undefined;
  #process: Promise<Process> | undefined;
  /** The page that opened together with Chromium, kept until `createPage` hands it out. */
  #firstPage: Promise<ChromiumPage> | undefined;
  #decideCertificate: ((problem: CertificateProblem) => boolean | Promise<boolean>) | undefined;
  #proxy: ProxyServer | null = null;
  #blockedPorts: readonly number[] = [];
  #hasEnded = false;

  constructor(name: string, host: ShellHost) {
    super();
    this.name = name;
    this.#host = host;
    this.cookies = this.#cookieStore();
    this.setScript("guard", { world: SHELL_WORLD, source: callOf("guard.js", { isApp: this.#isApp }) });
    if (this.#isApp) {
      // Frames in the app's page could reach any host through a WebRTC connection, past the page's content policy.
      const source = "delete globalThis.RTCPeerConnection; delete globalThis.webkitRTCPeerConnection;";
      this.setScript("no-calls", { world: PAGE_WORLD, source });
      return;
    }
    this.setScript("tab", { world: SHELL_WORLD, source: callOf("tab.js") });
    this.setScript("pdf-viewer", { world: SHELL_WORLD, source: callOf("pdf-viewer.js") });
    this.setScript("context-menu", { world: SHELL_WORLD, source: callOf("context-menu.js") });
    this.setScript("clipboard", { world: PAGE_WORLD, source: callOf("tab-clipboard.js") });
  }

  get pages(): ChromiumPage[] {
    return [...this.#pages.values()];
  }

  get wasStarted(): boolean {
    return this.#process !== undefined || existsSync(dataFolder(this.name, this.#host));
  }

  async start(): Promise<void> {
    await this.#start();
  }

  async createPage(options: PageOptions = {}): Promise<ChromiumPage> {
    const { chromium } = await this.#start();
    const first = this.#firstPage;
    this.#firstPage = undefined;
    if (first) {
      const page = await withinStart(() => first);
      for (const [key, script] of Object.entries(options.scripts ?? {})) page.setScript(key, script);
      return page;
    }
    const { token, arrived } = this.#expectPage(options);
    try {
      return await withDeadline(PAGE_MS, async () => {
        await requestPage(chromium, token, options, this.#host);
        return arrived;
      });
    } finally {
      this.#expected.delete(token);
    }
  }

  #expectPage(options: PageOptions, isFirst = false): { token: string; arrived: Promise<ChromiumPage> } {
    const token = `tw-${randomBytes(12).toString("hex")}`;
    const arrived = new Promise<ChromiumPage>((resolve, lost) => {
      this.#expected.set(token, { options, isFirst, arrived: resolve, lost });
    });
    // The caller may not be waiting yet. Without a handler, a failure would then end the process.
    arrived.catch(() => {});
    return { token, arrived };
  }

  setScript(key: string, script: PageScript): void {
    this.#scripts.set(key, script);
  }

  async clear(origin = "*"): Promise<void> {
    if (!this.wasStarted) return;
    // The browser clears storage only through a page.
    const [open] = this.pages;
    const page = open ?? (await this.createPage());
    await page.session.send("Storage.clearDataForOrigin", { origin, storageTypes: "all" });
    if (!open) await page.close();
  }

  async setProxy(proxy: ProxyServer | null): Promise<void> {
    const running = await this.#process?.catch(() => undefined);
    if (running) await applyProxy(running.helper, proxy);
    this.#proxy = proxy;
  }

  async blockPorts(ports: readonly number[]): Promise<void> {
    this.#blockedPorts = ports;
    const running = await this.#process?.catch(() => undefined);
    if (!running) return;
    await applyBlockedPorts(running.helper, ports).catch((error) => {
      // If the process has ended meanwhile, the ports don't matter. The next process gets them at its start.
      if (this.#process) throw error;
    });
  }

  onRequest(decide: (request: PageRequest) => Promise<boolean>): void {
    this.#documents.decide = decide;
  }

  onResponseHeaders(handler: (response: ResponseHeaders) => void): () => void {
    return this.#documents.onHeaders(handler);
  }

  onCertificate(decide: (problem: CertificateProblem) => boolean | Promise<boolean>): void {
    this.#decideCertificate = decide;
  }

  async setPermission(
    name: string,
    setting: "granted" | "denied" | "prompt",
    origin?: string,
  ): Promise<void> {
    const { chromium } = await this.#start();
    await chromium.send("Browser.setPermission", {
      permission: { name },
      setting,
      ...(origin && { origin }),
    });
  }

  async close(): Promise<void> {
    const running = await this.#process?.catch(() => undefined);
    await running?.chromium.close();
  }

  async end(): Promise<void> {
    this.#hasEnded = true;
    await this.close();
  }

  get #isApp(): boolean {
    return this.name === APP_PARTITION;
  }

  #start(): Promise<Process> {
    if (this.#hasEnded) return Promise.reject(new Error("The app is closing"));
    this.#process ??= this.#startProcess().catch((error) => {
      this.#process = undefined;
      throw error;
    });
    return this.#process;
  }

  async #startProcess(): Promise<Process> {
    // The app's first window opens together with Chromium. Other partitions open pages on demand.
    const first = this.#isApp ? this.#expectPage({}, true) : undefined;
    const chromium = await launchChromium(this.name, this.#host, first?.token);
    this.processId = chromium.pid;
    this.#firstPage = first?.arrived;
    const { decide } = this.#documents;
    const gate = decide && new RequestGate(chromium, decide);
    const running = {
      chromium,
      helper: new HelperExtension(chromium),
      pageZoom: new PageZoom(chromium),
      clipboard: new ProcessClipboard(chromium),
      gate,
    };
    void chromium.exited.then(() => this.#ended());
    this.#follow(running);
    try {
      const downloads = `${chromium.dataDir}-downloads`;
      // Downloads of an earlier run: nobody can take them any more.
      await rm(downloads, { recursive: true, force: true });
      followDownloads(
        chromium,
        downloads,
        (frameId) => this.#pageOf(frameId),
        (download) => {
          this.emit("download", download);
          return this.has("download");
        },
      );
      await gate?.load();
      if (this.#proxy) await applyProxy(running.helper, this.#proxy);
      if (this.#blockedPorts.length > 0) await applyBlockedPorts(running.helper, this.#blockedPorts);
      if (!this.#isApp) await running.clipboard.open(this.#keptUrl);
    } catch (error) {
      // Without the gate, the proxy and the blocked ports there is no browsing.
      await chromium.close();
      throw error;
    }
    return running;
  }

  #ended(): void {
    this.#process = undefined;
    this.processId = undefined;
    this.wasLost = this.#pages.size > 0 || this.#expected.size > 0;
    // Before "closed" is emitted, as its listeners may already ask the next process for pages.
    for (const { lost } of this.#expected.values()) lost(new Error("Chromium has ended"));
    this.#expected.clear();
    this.emit("closed", undefined);
    for (const page of this.pages) this.#pageGone(page);
  }

  #pageGone(page: ChromiumPage): void {
    this.#pages.delete(page.id);
    page.gone();
  }

  #follow(running: Process): void {
    const { chromium } = running;
    chromium.on("Target.attachedToTarget", (target) => this.#attached(running, target, undefined));
    chromium.on("Target.targetDestroyed", ({ targetId }) => {
      const page = this.#pages.get(targetId);
      if (page) this.#pageGone(page);
    });
    chromium.on("Target.targetCrashed", ({ targetId, status }) =>
      this.#pages.get(targetId)?.emit("crashed", { reason: status }),
    );
    void chromium.send("Target.setDiscoverTargets", { discover: true });
    void chromium.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    });
    this.#documents.follow(chromium, (frameId) => this.#pageOf(frameId));
  }

  /** Prepares a new target, which waits until it is told to run. `page` is the page of a frame or worker. */
  #attached(
    running: Process,
    { sessionId, targetInfo }: ProtocolEvents["Target.attachedToTarget"],
    page: ChromiumPage | undefined,
  ): void {
    const session = running.chromium.session(sessionId);
    if (targetInfo.type === "page") {
      this.#pageAttached(running, session, targetInfo);
      return;
    }
    if (targetInfo.type === "iframe" && page) this.#frameAttached(running, session, page, targetInfo);
    else if (targetInfo.type === "service_worker") {
      running.helper.workerAttached(session, targetInfo.url);
      running.gate?.workerAttached(session, targetInfo.url);
    }
    void session.send("Runtime.runIfWaitingForDebugger");
  }

  #pageAttached(running: Process, session: Session, target: TargetInfo): void {
    const { chromium, pageZoom, clipboard } = running;
    // Opened by this process. No page can open these addresses.
    if (target.url.startsWith("devtools://") || [SETTINGS_PAGE, this.#keptUrl].includes(target.url)) {
      void session.send("Runtime.runIfWaitingForDebugger");
      return;
    }
    const token = TOKEN.exec(target.url)?.[0] ?? "";
    const expected = this.#expected.get(token);
    if (!expected && this.#isApp) {
      // Pages of the app open no windows. The new window must run before it is closed: closed while it waits, it would
      // block its opener for good.
      this.#documents.refuse(target.targetId);
      void session.send("Runtime.runIfWaitingForDebugger");
      void chromium.send("Target.closeTarget", { targetId: target.targetId });
      return;
    }
    if (expected) this.#expected.delete(token);
    const page = new ChromiumPage({
      chromium,
      session,
      targetId: target.targetId,
      scripts: [...this.#scripts, ...Object.entries(expected?.options.scripts ?? {})],
      isOutOfSight: !this.#isApp,
      pageZoom,
      clipboard,
    });
    this.#pages.set(page.id, page);
    this.wasLost = false;
    const opener = this.#pages.get(target.openerId ?? "");
    // The browser does not always tell which page has asked for a new window.
    if (!expected) page.files.opener = (opener ?? this.#asking)?.files;
    this.#asking = undefined;
    page.on("new-window", () => {
      this.#asking = page;
    });
    if (this.#isApp && !this.#host.headless && !expected?.isFirst)
      void page.setBrowserWindow({ windowState: "minimized" }).catch(() => {});
    this.#prepare(running, session, page);
    const runs = session.send("Runtime.runIfWaitingForDebugger");
    // Load only now: a load asked for earlier would overtake the scripts on their way into the new page.
    if (expected) void runs.then(() => expected.arrived(page)).catch(() => {});
    else this.emit("page-opened", { page, opener });
  }

  #frameAttached(running: Process, session: Session, page: ChromiumPage, target: TargetInfo): void {
    page.follow(session);
    // A `srcdoc` document is there already, and no later event tells its address.
    const frame = page.frame(target.targetId);
    if (frame && target.url) frame.url = target.url;
    this.#prepare(running, session, page);
  }

  #prepare(running: Process, session: Session, page: ChromiumPage): void {
    session.on("Target.attachedToTarget", (target) => this.#attached(running, target, page));
    session.on("Target.detachedFromTarget", ({ sessionId }) =>
      page.unfollow(running.chromium.session(sessionId)),
    );
    this.#documents.followPage(session, page);
    if (this.#decideCertificate) this.#followCertificates(session, page, this.#decideCertificate);
  }

  #pageOf(frameId: string): ChromiumPage | undefined {
    return this.#pages.get(frameId) ?? this.pages.find((page) => page.frame(frameId));
  }

  #followCertificates(
    session: Session,
    page: ChromiumPage,
    decide: (problem: CertificateProblem) => boolean | Promise<boolean>,
  ): void {
    session.on("Security.certificateError", async ({ eventId, errorType, requestURL }) => {
      const isAccepted = await Promise.resolve()
        .then(() => decide({ url: requestURL, error: errorType, page }))
        .catch(() => false);
      void session.send("Security.handleCertificateError", {
        eventId,
        action: isAccepted ? "continue" : "cancel",
      });
    });
    void session.send("Security.enable");
    void session.send("Security.setOverrideCertificateErrors", { override: true });
  }

  #cookieStore(): CookieStore {
    return {
      all: async () => {
        const { chromium } = await this.#start();
        return (await chromium.send("Storage.getCookies")).cookies;
      },
      set: async (cookies: CookieToSet[]) => {
        const { chromium } = await this.#start();
        await chromium.send("Storage.setCookies", { cookies });
      },
      remove: async (cookie) => {
        const { chromium } = await this.#start();
        // The browser is given an expired cookie in its place. The new one must be valid itself: some cookies need a
        // value, others `httpOnly`.
        const expired = { ...cookie, value: "-", httpOnly: true, expires: 1 };
        await chromium.send("Storage.setCookies", { cookies: [expired] });
      },
    };
  }
}
