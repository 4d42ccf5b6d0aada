// Shows a page of another partition inside an app window, and hands the user's input to that page.
import { randomUUID } from "node:crypto";
import { sleep } from "@tidewell/base/deadline.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { SHELL_WORLD } from "./chromium/chromium-page.ts";
import type { Clipping, Frame, KeyInput, MouseInput, Page } from "./page.ts";
import { PictureFeed, pictureAddress } from "./picture-feed.ts";
import { RETRY_MS, Screencast } from "./screencast.ts";
import type { AppWindow, Bounds } from "./window.ts";

export interface TabView {
  readonly page: Page;
  /** Places the view, in CSS pixels of the window at zoom factor 1. */
  place(bounds: Bounds): Promise<void>;
  hide(): Promise<void>;
  focus(): Promise<void>;
  /** Pastes what lies on the system's clipboard, as if the user had pressed the keys for it. */
  paste(): Promise<void>;
  /** Sets what a screen reader finds in place of the picture. Returns false while there is no picture. */
  speak(title: string, nodes: readonly SpokenNode[]): Promise<boolean>;
  /** Has a screen reader say what the keyboard has reached in the page, if this view has the user's keyboard. */
  reach(text: string): Promise<void>;
  /** Opens the window's own calendar, clock or palette for a field. `onPick` gets each choice. */
  pick(field: PickedField, onPick: (value: string) => void): Promise<void>;
  /** Ends the view, not the page. */
  detach(): Promise<void>;
}

/** A part of the page, by its ARIA role; "text" for plain text. */
export interface SpokenNode {
  role: string;
  name?: string;
  value?: string;
  /** The part's `aria-` attributes, without that prefix. */
  states?: Record<string, string>;
  /** The browser's number of the element that gets the keyboard when the user presses this part. */
  element?: number | undefined;
  children?: SpokenNode[];
}

/** An `input` whose value is chosen rather than typed, with its place in the page. */
export interface PickedField extends Bounds {
  type: string;
  value: string;
  min: string;
  max: string;
  step: string;
}

export interface TabViewOptions {
  /** Becomes the view's `data-browser-tab-id` in the window's page. */
  tabId?: string;
  /**
   * False for a tab that the user hasn't opened. Other tabs get the keyboard at once, unless it is in use elsewhere.
   */
  takesKeyboard?: boolean;
  /** Runs when the user presses a button of the pointer on the tab, before the tab gets the press. */
  onPress?(at: { x: number; y: number }): void;
  onWrite?(): void;
  /**
   * True while the agent's pointer rests in the page. Moves of the user's aren't sent then: they would take it away.
   */
  isPointerTaken?(): boolean;
}

export function attachTabView(window: AppWindow, page: Page, options: TabViewOptions = {}): TabView {
  return new ScreencastView(window, page, options);
}

type TabInput =
  | { id: string; kind: "mouse"; input: MouseInput }
  | { id: string; kind: "key"; input: KeyInput }
  | { id: string; kind: "text" | "compose"; input: string }
  | { id: string; kind: "paste"; input: Clipping }
  | { id: string; kind: "edit"; input: "copy" | "cut" }
  | { id: string; kind: "picked"; input: string }
  | { id: string; kind: "reach"; input: number }
  | { id: string; kind: "focus"; input: boolean }
  | { id: string; kind: "scheme"; input: "light" | "dark" };

/** Whether the input belongs to this view. Its form needs no check: only the layer's own script can send it. */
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
  /** Whether the user's keys go to the page. */
  #hasKeyboard = false;
  #lastMove: MouseInput | undefined;
  #isMoving = false;
  #onPick = (_value: string) => {};
  /** What the page has copied, on its way to the system's clipboard. */
  #copying: Promise<Clipping | undefined> | undefined;
  /** What was put on the system's clipboard last. A copy by keys arrives twice, as the page reports it, too. */
  #put: Clipping | undefined;
  #pasting = Promise.resolve();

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
      // After a reload, the window's page has to be told the place again.
      window.page.on("loaded", () => void this.#tellPlace().catch(() => {})),
      window.page.on("zoom", () => void this.#tellPlace().catch(() => {})),
      window.on("scale", () => this.#bounds && void this.#resize(this.#bounds)),
      page.on("screencast", (picture) => {
        this.#pictures.show(picture);
        this.#screencast.follow();
      }),
      page.on("copied", (copied) => void (this.#bounds && this.#copied(copied))),
      page.on("message", ({ frame, world, name, value }) => {
        if (world === SHELL_WORLD && name === "text-cursor") this.#tellTextCursor([frame]);
        if (world !== SHELL_WORLD || !this.#bounds) return;
        if (name === "cursor") this.#tell("tab-cursor", { id: this.#id, cursor: value });
        if (name === "left") this.#tell("tab-left", { id: this.#id, isBackwards: value === "backwards" });
      }),
      page.on("destroyed", () => void this.detach()),
    ];
    this.#tellTextCursor(page.frames);
  }

  async place(bounds: Bounds): Promise<void> {
    const previous = this.#bounds;
    this.#bounds = bounds;
    // This fails while the window's page is still loading. That page is told the place when it has loaded.
    await this.#tellPlace().catch(() => {});
    const isSeen = this.#screencast.isRunning;
    if (!isSeen || previous?.width !== bounds.width || previous.height !== bounds.height) {
      await this.#resize(bounds);
    }
    // Check that the view still has this place: it may have been hidden or moved meanwhile. Start only after the
    // resize, as pictures that begin during one can miss the last state.
    if (this.#bounds === bounds && !this.#screencast.isRunning) await this.#screencast.start();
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

  async paste(): Promise<void> {
    await this.focus();
    await this.#window.page.input.edit("paste");
  }

  async speak(title: string, nodes: readonly SpokenNode[]): Promise<boolean> {
    return (await this.#window.page.tell(SHELL_WORLD, "tab-spoken", { id: this.#id, title, nodes })) === true;
  }

  async reach(text: string): Promise<void> {
    await this.#window.page.tell(SHELL_WORLD, "tab-reached", { id: this.#id, text });
  }

  async pick(field: PickedField, onPick: (value: string) => void): Promise<void> {
    this.#onPick = onPick;
    const picked = { id: this.#id, ...field };
    await this.#window.page.tell(SHELL_WORLD, "tab-pick", picked, undefined, { userGesture: true });
  }

  async detach(): Promise<void> {
    for (const off of this.#offs) off();
    this.#pictures.close();
    await this.hide();
  }

  /**
   * Sets the page's size. Tries until this works or another size is wanted, as a wrong size would stretch the picture.
   */
  async #resize({ width, height }: Bounds): Promise<void> {
    const isWanted = () => this.#bounds?.width === width && this.#bounds.height === height;
    while (isWanted() && !this.page.destroyed) {
      const isDone = await this.page.setSize(width, height, this.#window.scale).then(
        () => true,
        () => false,
      );
      if (isDone) return;
      await sleep(RETRY_MS);
    }
  }

  async #tellPlace(): Promise<void> {
    const address = await pictureAddress();
    if (!this.#bounds) return;
    const { x, y, width, height } = this.#bounds;
    // Divide by the zoom: the pixels of the window's page grow with it.
    const { zoom } = this.#window.page;
    await this.#window.page.tell(SHELL_WORLD, "tab-place", {
      id: this.#id,
      tabId: this.#options.tabId,
      takesKeyboard: this.#options.takesKeyboard ?? true,
      pictures: { address, key: this.#pictures.key },
      left: x / zoom,
      top: y / zoom,
      shownWidth: width / zoom,
      shownHeight: height / zoom,
      width,
      height,
    });
  }

  async #copy(command: "copy" | "cut"): Promise<Clipping | undefined> {
    const { clipboard, input } = this.page;
    const { last } = clipboard;
    await input.edit(command);
    const taken = await clipboard.take();
    return taken === last ? undefined : taken;
  }

  /** Puts what the page copies on the system's clipboard. */
  async #copied(copied: Promise<Clipping | undefined>): Promise<void> {
    const copying = copied.then(async (clipping) => {
      const gesture = { userGesture: true };
      const isNew = clipping !== undefined && clipping !== this.#put;
      this.#put = clipping ?? this.#put;
      if (isNew) await this.#window.page.tell(SHELL_WORLD, "tab-copied", clipping, undefined, gesture);
      return clipping;
    });
    this.#copying = copying;
    await copying.catch(() => {});
    if (this.#copying === copying) this.#copying = undefined;
  }

  async #paste(read: Clipping): Promise<void> {
    // If the user pastes right after a copy, `read` is what lay on the system's clipboard before the copy.
    const copied = await this.#copying?.catch(() => undefined);
    await this.page.clipboard.paste(copied ?? read, () => this.page.input.edit("paste"));
  }

  #tellTextCursor(frames: readonly Frame[]): void {
    for (const frame of frames)
      this.page.tell(SHELL_WORLD, "text-cursor", this.#hasKeyboard, frame).catch(() => {});
  }

  #tell(name: string, value: unknown): void {
    this.#window.page.tell(SHELL_WORLD, name, value).catch(() => {});
  }

  async #input(message: TabInput): Promise<void> {
    const { input } = this.page;
    // Input that follows a paste waits until the paste is done.
    const earlier = this.#pasting;
    if (message.kind === "paste")
      this.#pasting = earlier.then(() => this.#paste(message.input).catch(() => {}));
    await earlier;
    if (["key", "text", "compose", "paste"].includes(message.kind)) this.#options.onWrite?.();
    switch (message.kind) {
      case "mouse":
        if (message.input.type === "mouseMoved") return this.#move(message.input);
        if (message.input.type === "mousePressed") this.#options.onPress?.(message.input);
        return input.mouse(message.input);
      case "key":
        return input.key(message.input);
      case "text":
        return input.text(message.input);
      case "compose":
        return input.compose(message.input);
      case "edit":
        return this.#copied(this.#copy(message.input));
      case "picked":
        return this.#onPick(message.input);
      case "reach":
        await this.page.send("DOM.focus", { backendNodeId: message.input });
        return this.focus();
      case "focus":
        this.#hasKeyboard = message.input;
        return this.#tellTextCursor(this.page.frames);
      case "scheme":
        await this.page.send("Emulation.setEmulatedMedia", {
          features: [{ name: "prefers-color-scheme", value: message.input }],
        });
    }
  }

  /** Sends the pointer's moves. A page that takes them slowly gets only the last one. */
  async #move(input: MouseInput): Promise<void> {
    if (input.button === "none" && this.#options.isPointerTaken?.()) return;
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
