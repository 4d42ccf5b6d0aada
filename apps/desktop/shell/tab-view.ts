// Shows a page of another partition inside an app window, and hands the user's input to it.
import { randomUUID } from "node:crypto";
import { isRecord } from "@tidewell/base/values.ts";
import { SHELL_WORLD } from "./chromium/chromium-page.ts";
import type { KeyInput, MouseInput, Page } from "./page.ts";
import { PictureFeed, pictureAddress } from "./picture-feed.ts";
import { Screencast } from "./screencast.ts";
import type { AppWindow, Bounds } from "./window.ts";

export interface TabView {
  readonly page: Page;
  /** In CSS pixels of the window at zoom factor 1. */
  place(bounds: Bounds): Promise<void>;
  hide(): Promise<void>;
  focus(): Promise<void>;
  /** As if the user had pasted the text into the page. */
  paste(text: string): Promise<void>;
  /** Ends the view, not the page. */
  detach(): Promise<void>;
}

export interface TabViewOptions {
  /** The view's `data-browser-tab-id` in the window's page. */
  tabId?: string;
  /** The user has pressed a button of the pointer on the tab; told before the tab gets it. */
  onPress?(): void;
}

export function attachTabView(window: AppWindow, page: Page, options: TabViewOptions = {}): TabView {
  return new ScreencastView(window, page, options);
}

type TabInput =
  | { id: string; kind: "mouse"; input: MouseInput }
  | { id: string; kind: "key"; input: KeyInput }
  | { id: string; kind: "text" | "compose" | "paste"; input: string }
  | { id: string; kind: "edit"; input: "copy" | "cut" }
  | { id: string; kind: "scheme"; input: "light" | "dark" };

/** The layer's own script makes these, and nobody else can speak for it; what matters is whose they are. */
function isInput(value: unknown, id: string): value is TabInput {
  return isRecord(value) && value.id === id;
}

export class ScreencastView implements TabView {
  readonly page: Page;
  readonly #window: AppWindow;
  readonly #options: TabViewOptions;
  readonly #id = randomUUID();
  readonly #pictures = new PictureFeed();
  readonly #screencast: Screencast;
  readonly #offs: (() => void)[];
  #bounds: Bounds | undefined;
  #lastMove: MouseInput | undefined;
  #isMoving = false;

  constructor(window: AppWindow, page: Page, options: TabViewOptions) {
    this.#window = window;
    this.#options = options;
    this.page = page;
    this.#screencast = new Screencast(page);
    this.#offs = [
      window.page.on("message", ({ frame, world, name, value }) => {
        const isOurs = world === SHELL_WORLD && name === "tab-input" && frame === window.page.mainFrame;
        if (isOurs && isInput(value, this.#id)) this.#input(value).catch(() => {});
      }),
      // After a reload of the window's page the view has to be placed anew.
      window.page.on("loaded", () => void this.#tellPlace().catch(() => {})),
      window.page.on("zoom", () => void this.#tellPlace().catch(() => {})),
      page.on("screencast", (picture) => {
        this.#pictures.show(picture);
        this.#screencast.follow();
      }),
      page.on("message", ({ world, name, value }) => {
        if (world !== SHELL_WORLD || !this.#bounds) return;
        if (name === "cursor") this.#tell("tab-cursor", { id: this.#id, cursor: value });
        if (name === "copied") this.#tell("tab-copied", value);
      }),
      page.on("destroyed", () => void this.detach()),
    ];
  }

  async place(bounds: Bounds): Promise<void> {
    const previous = this.#bounds;
    this.#bounds = bounds;
    // A document that is only just coming is told once it has loaded.
    await this.#tellPlace().catch(() => {});
    if (previous?.width !== bounds.width || previous.height !== bounds.height) {
      await this.page.setSize(bounds.width, bounds.height, this.#window.scale);
    }
    // It may have been hidden meanwhile.
    if (!previous && this.#bounds) await this.#screencast.start();
  }

  async hide(): Promise<void> {
    if (!this.#bounds) return;
    this.#bounds = undefined;
    this.#tell("tab-hide", this.#id);
    await this.#screencast.stop();
  }

  async focus(): Promise<void> {
    await this.#window.page.tell(SHELL_WORLD, "tab-focus", this.#id);
  }

  async paste(text: string): Promise<void> {
    // Through the clipboard of the tab's own process, so that the site sees an ordinary paste.
    await this.page.tell(SHELL_WORLD, "clipboard", text, undefined, { userGesture: true });
    await this.page.input.edit("paste");
  }

  async detach(): Promise<void> {
    for (const off of this.#offs) off();
    this.#pictures.close();
    await this.hide();
  }

  async #tellPlace(): Promise<void> {
    const address = await pictureAddress();
    if (!this.#bounds) return;
    const { x, y, width, height } = this.#bounds;
    // The window's page measures in pixels that grow with its zoom.
    const { zoom } = this.#window.page;
    await this.#window.page.tell(SHELL_WORLD, "tab-place", {
      id: this.#id,
      tabId: this.#options.tabId,
      pictures: { address, key: this.#pictures.key },
      left: x / zoom,
      top: y / zoom,
      shownWidth: width / zoom,
      shownHeight: height / zoom,
      width,
      height,
    });
  }

  #tell(name: string, value: unknown): void {
    this.#window.page.tell(SHELL_WORLD, name, value).catch(() => {});
  }

  async #input(message: TabInput): Promise<void> {
    const { input } = this.page;
    switch (message.kind) {
      case "mouse":
        if (message.input.type === "mouseMoved") return this.#move(message.input);
        if (message.input.type === "mousePressed") this.#options.onPress?.();
        return input.mouse(message.input);
      case "key":
        return input.key(message.input);
      case "text":
        return input.text(message.input);
      case "compose":
        return input.compose(message.input);
      case "paste":
        return this.paste(message.input);
      case "edit":
        return input.edit(message.input);
      case "scheme":
        await this.page.send("Emulation.setEmulatedMedia", {
          features: [{ name: "prefers-color-scheme", value: message.input }],
        });
    }
  }

  /** A page that is slow to take moves gets the last one, not all. */
  async #move(input: MouseInput): Promise<void> {
    this.#lastMove = input;
    if (this.#isMoving) return;
    this.#isMoving = true;
    while (this.#lastMove) {
      const move: MouseInput = this.#lastMove;
      this.#lastMove = undefined;
      await this.page.input.mouse(move).catch(() => {});
    }
    this.#isMoving = false;
  }
}
