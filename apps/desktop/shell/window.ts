// A window of the app: no tabs, no address bar, its own title and icon.
import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { sleep } from "@tidewell/base/deadline.ts";
import { pressedKeys } from "@tidewell/types/shortcuts.ts";
import { keyCombination } from "./accelerator.ts";
import { type ChromiumPage, SHELL_WORLD } from "./chromium/chromium-page.ts";
import type { MenuItem } from "./desk/popup-menu.ts";
import { Emitter, type Notices } from "./emitter.ts";
import { openPartition } from "./open-partitions.ts";
import type { Page, PageScript } from "./page.ts";
import { callOf, functionOf } from "./page-scripts.ts";
import type { ShellHost } from "./partition.ts";

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** A program with windows. It is told of each window that opens. */
export interface WindowHost extends ShellHost {
  windowOpened(window: AppWindow): void;
}

export interface WindowOptions {
  host: WindowHost;
  title: string;
  width: number;
  height: number;
  /** Path of a PNG, SVG or ICO file, or the bytes of a PNG. */
  icon?: string | Uint8Array;
}

export interface WindowEvents {
  focus: undefined;
  blur: undefined;
  closed: undefined;
  /** The user has pressed the window's close button. If this event has a handler, only the app closes the window. */
  "close-wish": undefined;
  /** A key combination of `setShortcuts`, by its name. */
  shortcut: string;
  /** The user chose an item of the menu bar. Carries its id. */
  menu: string;
  /** The window has moved to another display, or the display's settings have changed. */
  scale: number;
  /** A key was pressed in the window's own page. Written as "ctrl+shift+k" or "escape". */
  key: string;
}

export type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

export interface AppWindow extends Notices<WindowEvents> {
  readonly page: Page;
  readonly host: ShellHost;
  readonly destroyed: boolean;
  readonly focused: boolean;
  /** Number of device pixels for a CSS pixel at zoom factor 1. */
  readonly scale: number;
  /** Shows the window. It is made out of sight, so that its page can load first. */
  show(): Promise<void>;
  focus(): Promise<void>;
  minimize(): Promise<void>;
  restore(): Promise<void>;
  state(): Promise<WindowState>;
  setState(state: WindowState): Promise<void>;
  /** Sets the title, which the page cannot change. */
  setTitle(title: string): void;
  /** Takes an icon as `WindowOptions` does. */
  setIcon(icon: string | Uint8Array): Promise<void>;
  setTheme(theme: "system" | "light" | "dark"): Promise<void>;
  /**
   * Sets the app's own key combinations, such as "CommandOrControl+B", each under a name of your choice. They replace
   * the earlier ones of the same `part` of the app. If two parts want the same keys, the later one gets them.
   */
  setShortcuts(shortcuts: Record<string, string>, part?: string): void;
  /** Shows a bar of menus above the page. Each item has a submenu. */
  setMenuBar(menus: MenuItem[], isVisible: boolean): void;
  toggleDevTools(): Promise<void>;
  close(): Promise<void>;
  /** Acts as if the user had pressed the window's close button. */
  closeByUser(): Promise<void>;
}

const ICON_TYPES: Record<string, string> = {
  ".svg": "image/svg+xml",
  ".ico": "image/x-icon",
  ".png": "image/png",
};

export async function createWindow(options: WindowOptions): Promise<AppWindow> {
  const partition = openPartition("app", options.host);
  const { width, height, title } = options;
  const dress = { title, icon: options.icon ? await iconUrl(options.icon) : "", shortcuts: {} };
  const page = await partition.createPage({ width, height, scripts: windowScripts(dress) });
  const window = new ChromiumWindow(options, page, dress);
  await window.prepare();
  options.host.windowOpened(window);
  return window;
}

/** What the window's script needs from the app. */
interface Dress {
  title: string;
  icon: string;
  /** The name of each key combination. */
  shortcuts: Record<string, string>;
}

/** The window's scripts, in the order in which they get the user's input. */
function windowScripts(dress: Dress): Record<string, PageScript> {
  return {
    window: windowScript(dress),
    clipboard: { world: SHELL_WORLD, source: `shell.clipboard = ${callOf("clipboard.js")}` },
    tab: { world: SHELL_WORLD, source: callOf("tab-canvas.js") },
    question: { world: SHELL_WORLD, source: callOf("question.js") },
    menu: { world: SHELL_WORLD, source: callOf("menu.js") },
    "menu-bar": menuBarScript({ menus: [], isVisible: false }),
    "context-menu": { world: SHELL_WORLD, source: callOf("context-menu.js") },
  };
}

function windowScript(dress: Dress): PageScript {
  return {
    world: SHELL_WORLD,
    source: `(${functionOf("window.js")})(${JSON.stringify(dress)}, ${pressedKeys})`,
  };
}

function menuBarScript(bar: { menus: MenuItem[]; isVisible: boolean }): PageScript {
  return { world: SHELL_WORLD, source: callOf("menu-bar.js", bar) };
}

export class ChromiumWindow extends Emitter<WindowEvents> implements AppWindow {
  readonly page: ChromiumPage;
  readonly host: ShellHost;
  focused = false;
  scale = 1;
  #isShown = false;
  #isClosing = false;
  readonly #dress: Dress;
  readonly #shortcuts = new Map<string, Record<string, string>>();
  readonly #size: { width: number; height: number };

  constructor(options: WindowOptions, page: ChromiumPage, dress: Dress) {
    super();
    this.page = page;
    this.host = options.host;
    this.#size = { width: options.width, height: options.height };
    this.#dress = dress;
    page.on("destroyed", () => this.emit("closed", undefined));
    // Chromium asks the page before it closes the window, but only if the user has clicked or typed there. So run an
    // empty script as if by the user. Leave out the empty document: to ask it, Chromium would bring the window to the
    // front.
    page.on("loaded", () => {
      if (page.url !== "about:blank") void page.run("0", { userGesture: true }).catch(() => {});
    });
    page.on("dialog", ({ kind, answer }) => {
      const isWish = kind === "beforeunload" && !page.isLoading && !this.#isClosing && this.has("close-wish");
      answer(kind === "beforeunload" && !isWish);
      if (isWish) this.emit("close-wish", undefined);
    });
    page.on("message", ({ frame, world, name, value }) => {
      if (world !== SHELL_WORLD) return;
      if (name === "menu-chosen" && frame === page.mainFrame) this.emit("menu", String(value));
      if (name === "shortcut") this.emit("shortcut", String(value));
      if (name === "key") this.emit("key", String(value));
      // An open menu doesn't hear the keys that are pressed in a frame, so close it from here.
      if (name === "key" && frame !== page.mainFrame)
        void page.tell(SHELL_WORLD, "menu-close").catch(() => {});
      if (name === "focus") this.#setFocused(value === true);
      if (name === "ratio") void this.#readScale().catch(() => {});
    });
  }

  get destroyed(): boolean {
    return this.page.destroyed;
  }

  async prepare(): Promise<void> {
    await this.#readScale();
    // Place the window before it is shown: its content would otherwise move away under the pointer.
    await this.#placeFirst();
  }

  async #readScale(): Promise<void> {
    const [ratio, zoom] = await Promise.all([this.page.run("devicePixelRatio"), this.page.readZoom()]);
    this.scale = Number(ratio) / zoom;
    this.host.displayScale = this.scale;
    this.emit("scale", this.scale);
  }

  async show(): Promise<void> {
    if (!this.#isShown) await this.#placeFirst();
    else if ((await this.state()) === "minimized") await this.restore();
    this.#isShown = true;
    await this.focus();
  }

  /** Sets the first size. A window larger than the screen would hide its own edge, so it fills the screen instead. */
  async #placeFirst(): Promise<void> {
    const { width, height } = this.#size;
    const fits = `screen.availWidth >= ${width} && screen.availHeight >= ${height}`;
    if (!this.host.headless && !(await this.page.run(fits))) return this.setState("maximized");
    await this.setState("normal");
    await this.page.setBrowserWindow({ width, height });
    // Without a display, the browser would keep room for bars that nobody sees.
    if (this.host.headless) await this.page.setSize(width, height);
  }

  async focus(): Promise<void> {
    await this.page.bringToFront();
  }

  async minimize(): Promise<void> {
    await this.setState("minimized");
  }

  async restore(): Promise<void> {
    await this.setState("normal");
  }

  async state(): Promise<WindowState> {
    const { bounds } = await this.page.browserWindow();
    return bounds.windowState ?? "normal";
  }

  async setState(windowState: WindowState): Promise<void> {
    const current = await this.state();
    if (current === windowState) return;
    // The browser changes only from or to "normal", not directly between the other states.
    if (windowState !== "normal" && current !== "normal") {
      await this.page.setBrowserWindow({ windowState: "normal" });
    }
    await this.page.setBrowserWindow({ windowState });
    // The window manager takes its time, and may refuse.
    for (let look = 0; look < 25 && (await this.state()) !== windowState; look++) await sleep(20);
  }

  setTitle(title: string): void {
    this.#dress.title = title;
    this.#redress();
  }

  async setIcon(icon: string | Uint8Array): Promise<void> {
    this.#dress.icon = await iconUrl(icon);
    this.#redress();
  }

  async setTheme(theme: "system" | "light" | "dark"): Promise<void> {
    const value = theme === "system" ? "" : theme;
    await this.page.session.send("Emulation.setEmulatedMedia", {
      features: [{ name: "prefers-color-scheme", value }],
    });
  }

  setShortcuts(shortcuts: Record<string, string>, part = "app"): void {
    this.#shortcuts.delete(part);
    this.#shortcuts.set(part, shortcuts);
    const all = [...this.#shortcuts.values()].flatMap((record) => Object.entries(record));
    this.#dress.shortcuts = Object.fromEntries(
      all.map(([name, accelerator]) => [keyCombination(accelerator), name]),
    );
    this.#redress();
  }

  setMenuBar(menus: MenuItem[], isVisible: boolean): void {
    const bar = { menus, isVisible };
    this.page.setScript("menu-bar", menuBarScript(bar));
    void this.page.tell(SHELL_WORLD, "menu-bar", bar).catch(() => {});
  }

  async toggleDevTools(): Promise<void> {
    await this.page.toggleDevTools();
  }

  async close(): Promise<void> {
    this.#isClosing = true;
    await this.page.close();
  }

  async closeByUser(): Promise<void> {
    if (this.has("close-wish")) this.emit("close-wish", undefined);
    else await this.close();
  }

  /** Hands title, icon and key combinations to the document on screen and to later ones. */
  #redress(): void {
    this.page.setScript("window", windowScript(this.#dress));
    for (const frame of this.page.frames) {
      void this.page.tell(SHELL_WORLD, "shortcuts", this.#dress.shortcuts, frame).catch(() => {});
    }
    void this.page.tell(SHELL_WORLD, "dress", this.#dress).catch(() => {});
  }

  #setFocused(focused: boolean): void {
    if (focused === this.focused) return;
    this.focused = focused;
    this.emit(focused ? "focus" : "blur", undefined);
  }
}

async function iconUrl(icon: string | Uint8Array): Promise<string> {
  const type = typeof icon === "string" ? ICON_TYPES[extname(icon).toLowerCase()] : undefined;
  const bytes = typeof icon === "string" ? await readFile(icon) : Buffer.from(icon);
  return `data:${type ?? "image/png"};base64,${bytes.toString("base64")}`;
}
