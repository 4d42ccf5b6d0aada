// Places the tab in front: one view in the main window, where the app's page keeps room for it.

import { isRecord } from "@tidewell/base/values.ts";
import type { BrowserBounds } from "@tidewell/types";
import { type AppWindow, attachTabView, type Page, type PickedField, type TabView } from "../shell/index.ts";
import { speakPage } from "./spoken-page.ts";
import type { BrowserTab, BrowserTabs } from "./tabs.ts";

export interface PlacementNeeds {
  tabs: BrowserTabs;
  getWindow(): AppWindow | undefined;
  /** Called when the person has clicked into the tab. */
  onPress(tab: BrowserTab): void;
  /** Whether the agent is at work in the tab, and the person hasn't taken over. */
  isAgentAt(tab: BrowserTab): boolean;
  /** Whether the pointer in the tab is the agent's. */
  isPointerTaken(tab: BrowserTab): boolean;
  attach?: typeof attachTabView;
}

/** How long a person counts as writing after a key: they may be thinking between two words. */
const WRITING_MS = 3_000;
const ZOOM_TOLERANCE = 0.000_001;

export class BrowserPlacement {
  readonly #needs: PlacementNeeds;
  readonly #attach: typeof attachTabView;
  #sessionId: string | null = null;
  #bounds: BrowserBounds | undefined;
  #isShown = false;
  /** Where the person has last pressed, in the tab's own pixels. */
  lastPress = { x: 0, y: 0 };
  /** The document of each tab in which the person has last written, and when. */
  readonly #written = new WeakMap<BrowserTab, { documentId: string | undefined; at: number }>();
  #view:
    | { window: AppWindow; page: Page; view: TabView; end: AbortController; placed?: BrowserBounds }
    | undefined;

  constructor(needs: PlacementNeeds) {
    this.#needs = needs;
    this.#attach = needs.attach ?? attachTabView;
  }

  get sessionId(): string | null {
    return this.#sessionId;
  }

  set sessionId(id: string | null) {
    this.#sessionId = id;
    this.refresh();
  }

  /** The tab that the panel shows, whether as a picture or with a question in its place. */
  get tab(): BrowserTab | undefined {
    const { tabs, getWindow } = this.#needs;
    return this.#isShown && this.#sessionId !== null && getWindow()
      ? tabs.active(this.#sessionId)
      : undefined;
  }

  isOnScreen(tab: BrowserTab): boolean {
    return tab.page !== undefined && this.tab === tab;
  }

  /** Notes that the person has written in the tab, or in a field of the panel that is for it, such as its address. */
  noteWriting(tab: BrowserTab): void {
    this.#written.set(tab, { documentId: tab.page?.mainFrame.documentId, at: performance.now() });
  }

  /** Whether the person has written in the tab, by default at this moment. */
  isWriting(tab: BrowserTab, withinMs = WRITING_MS): boolean {
    const { documentId, at = -Infinity } = this.#written.get(tab) ?? {};
    // Nobody goes on writing in a document that has gone, for instance because its form was sent.
    return documentId === tab.page?.mainFrame.documentId && performance.now() - at < withinMs;
  }

  /**
   * Takes the place for the tab. Returns false if the place is impossible, or was measured at another zoom of the
   * window.
   */
  setBounds(geometry: unknown): boolean {
    const window = this.#needs.getWindow();
    const bounds = window && scaledBounds(geometry, window.page.zoom);
    if (!bounds) return false;
    this.#bounds = bounds;
    this.refresh();
    return true;
  }

  show(): void {
    this.#isShown = true;
    this.refresh();
  }

  hide(): void {
    this.#isShown = false;
    this.refresh();
  }

  async focus(): Promise<void> {
    await this.#view?.view.focus();
  }

  async paste(): Promise<void> {
    await this.#view?.view.paste();
  }

  async pick(field: PickedField, onPick: (value: string) => void): Promise<void> {
    await this.#view?.view.pick(field, onPick);
  }

  /** Converts a point of the tab to the window's page, in that page's own pixels. */
  pointInPage({ x, y }: { x: number; y: number }): { x: number; y: number } {
    const { x: left = 0, y: top = 0 } = this.#bounds ?? {};
    const zoom = this.#needs.getWindow()?.page.zoom ?? 1;
    return { x: (x + left) / zoom, y: (y + top) / zoom };
  }

  /** Brings the view up to date. Call this after whatever may change what is seen. */
  refresh(): void {
    const window = this.#needs.getWindow();
    const { tab } = this;
    const page = tab?.approval || tab?.isCrashed || tab?.isNew ? undefined : tab?.page;
    if (this.#view && (this.#view.page !== page || this.#view.window !== window)) {
      this.#view.end.abort();
      this.#view.view.detach().catch(() => {});
      this.#view = undefined;
    }
    if (!window || !tab || !page || !this.#bounds) return;
    this.#view ??= this.#open(window, tab, page);
    if (this.#view.placed === this.#bounds) return;
    this.#view.placed = this.#bounds;
    this.#view.view.place(this.#bounds).catch(() => {});
  }

  #open(window: AppWindow, tab: BrowserTab, page: Page) {
    const view = this.#attach(window, page, {
      tabId: tab.tabId,
      // While the agent works in the tab, the person's next keys would go into the field in which the agent writes.
      takesKeyboard: !this.#needs.isAgentAt(tab) && !tab.isUnasked,
      onPress: ({ x, y }) => {
        this.lastPress = { x, y };
        tab.isUnasked = false;
        this.#needs.onPress(tab);
      },
      isPointerTaken: () => this.#needs.isPointerTaken(tab),
      onWrite: () => this.noteWriting(tab),
    });
    const end = new AbortController();
    void speakPage(page, view, end.signal);
    return { window, page, view, end };
  }
}

function scaledBounds(geometry: unknown, zoom: number): BrowserBounds | undefined {
  if (!isRecord(geometry)) return undefined;
  const { x, y, width, height, zoomFactor = zoom } = geometry;
  const isZoomNow = isReal(zoomFactor) && zoomFactor > 0 && Math.abs(zoomFactor - zoom) <= ZOOM_TOLERANCE;
  if (!isZoomNow || !isReal(x) || !isReal(y) || !isReal(width) || !isReal(height)) return undefined;
  if (width <= 0 || height <= 0) return undefined;
  const left = Math.round(x * zoom);
  const top = Math.round(y * zoom);
  return {
    x: left,
    y: top,
    // Round the far edges instead of the size, so that neighbours neither overlap nor leave a gap.
    width: Math.max(1, Math.round((x + width) * zoom) - left),
    height: Math.max(1, Math.round((y + height) * zoom) - top),
  };
}

function isReal(value: unknown): value is number {
  return Number.isFinite(value);
}
