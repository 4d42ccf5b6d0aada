// The desktop around the windows: dialogs, notifications, menus, clipboard, power, secure storage.
import { dirname, resolve } from "node:path";
import type { App } from "../app.ts";
import { ChromiumFailed, ChromiumMissing } from "../chromium/chromium.ts";
import { SHELL_WORLD } from "../chromium/chromium-page.ts";
import { Emitter, type Notices } from "../emitter.ts";
import { openPartition } from "../open-partitions.ts";
import { hasTool, openWithSystem, runTool } from "../tools.ts";
import type { AppWindow } from "../window.ts";
import {
  buttonsOf,
  type MessageBox,
  markup,
  type OpenDialog,
  type SaveDialog,
  showMessageBox,
  showOpenDialog,
  showSaveDialog,
} from "./dialogs.ts";
import { showOwnBox } from "./own-box.ts";
import { type MenuItem, type Popup, popupMenu } from "./popup-menu.ts";
import { watchPower } from "./power.ts";
import { ScriptedDesk } from "./scripted-desk.ts";
import { createSecureStorage, type SecureStorage } from "./secure-storage.ts";
import { askIn, canAskIn } from "./window-box.ts";

export interface DesktopNotification {
  title: string;
  body?: string;
  silent?: boolean;
  /** Path of the notification's image file. */
  icon?: string;
  onClick?: () => void;
}

export interface DeskEvents {
  resume: undefined;
  "unlock-screen": undefined;
}

/** The system's clipboard. It is reached through a window of the app, so it needs one. */
export interface Clipboard {
  writeText(text: string): Promise<void>;
  /** Copies an image. Takes the bytes of any image file that Chromium can show. */
  writeImage(file: Uint8Array): Promise<void>;
}

export interface Desk extends Notices<DeskEvents> {
  /** Shows a box, and returns the index of the chosen button. */
  messageBox(box: MessageBox): Promise<number>;
  /** Returns the chosen paths, or null when the dialog was cancelled. */
  openDialog(dialog: OpenDialog): Promise<string[] | null>;
  saveDialog(dialog: SaveDialog): Promise<string | null>;
  notificationsSupported(): Promise<boolean>;
  notify(notification: DesktopNotification): Promise<void>;
  /** Opens a menu at a point, in CSS pixels of the window at zoom factor 1. */
  popupMenu(window: AppWindow, items: MenuItem[], point: { x: number; y: number }): Popup;
  /** Opens a file or folder with the program that the system has for it. */
  openPath(path: string): Promise<void>;
  openExternal(url: string): Promise<void>;
  showInFolder(path: string): Promise<void>;
  readonly clipboard: Clipboard;
  readonly secureStorage: SecureStorage;
}

/** Makes the desk. `sealedFiles` are the files in which the app keeps what the secure storage has sealed. */
export function createDesk(app: App, sealedFiles: string[] = []): Desk {
  return new ShellDesk(app, sealedFiles);
}

class ShellDesk extends Emitter<DeskEvents> implements Desk {
  readonly secureStorage: SecureStorage;
  readonly clipboard: Clipboard;
  readonly #app: App;
  readonly #scripted: ScriptedDesk;

  constructor(app: App, sealedFiles: string[]) {
    super();
    this.#app = app;
    this.#scripted = new ScriptedDesk(app.userData, !app.isPackaged);
    this.secureStorage = createSecureStorage({
      application: app.appName,
      hasDisplay: !app.headless,
      sealedFiles,
      messageBox: (box) => this.messageBox(box),
    });
    this.clipboard = createClipboard(app);
    if (!app.headless) watchPower((event) => this.emit(event, undefined));
  }

  async messageBox(box: MessageBox): Promise<number> {
    if (!this.#app.headless) return this.#showBox(box);
    const { buttons, cancelId } = buttonsOf(box);
    const answer = await this.#scripted.ask("message-box", box);
    return typeof answer === "number" && buttons[answer] !== undefined ? answer : cancelId;
  }

  async openDialog(dialog: OpenDialog): Promise<string[] | null> {
    if (!this.#app.headless) return showOpenDialog(dialog, this.#owner);
    const answer = await this.#scripted.ask("open-dialog", dialog);
    return Array.isArray(answer) ? answer.map(String) : null;
  }

  async saveDialog(dialog: SaveDialog): Promise<string | null> {
    if (!this.#app.headless) return showSaveDialog(dialog, this.#owner);
    const answer = await this.#scripted.ask("save-dialog", dialog);
    return typeof answer === "string" ? answer : null;
  }

  async notificationsSupported(): Promise<boolean> {
    if (this.#app.headless) return !this.#app.isPackaged;
    return Boolean(process.env.DBUS_SESSION_BUS_ADDRESS) && (await hasTool("notify-send"));
  }

  async notify(notification: DesktopNotification): Promise<void> {
    if (this.#app.headless) {
      if ((await this.#scripted.ask("notification", notification)) === "click") notification.onClick?.();
      return;
    }
    await showNotification(notification, this.#app.appName);
  }

  popupMenu(window: AppWindow, items: MenuItem[], point: { x: number; y: number }): Popup {
    if (this.#app.headless) void this.#scripted.note("menu", { items, point });
    return popupMenu(window.page, items, point);
  }

  async openPath(path: string): Promise<void> {
    await this.#open(resolve(path));
  }

  async openExternal(url: string): Promise<void> {
    // The tool could take a text that is not an address for an option.
    if (!URL.canParse(url)) throw new Error("Not an address");
    await this.#open(url);
  }

  async showInFolder(path: string): Promise<void> {
    await this.#open(dirname(resolve(path)));
  }

  async #showBox(box: MessageBox): Promise<number> {
    if (await hasTool("zenity")) return showMessageBox(box, this.#app.appName, this.#owner);
    const [window] = this.#app.windows;
    if (window && (await canAskIn(window))) return askIn(window, box);
    try {
      return await showOwnBox(box, this.#app);
    } catch (error) {
      // Nobody can be asked, but they can be told.
      if (error instanceof ChromiumMissing || error instanceof ChromiumFailed)
        await showNotification(asNotice(box), this.#app.appName);
      throw error;
    }
  }

  /** The process whose window dialogs belong to. Looked up late, as the first questions come before the window does. */
  readonly #owner = () => openPartition("app", this.#app).processId;

  async #open(target: string): Promise<void> {
    if (this.#app.headless) await this.#scripted.note("open", { target });
    else await openWithSystem(target);
  }
}

function asNotice({ title, message, detail }: MessageBox): DesktopNotification {
  const body = [title && message, detail].filter(Boolean).join("\n");
  return { title: title ?? message, ...(body && { body }) };
}

/** Shows a notification, and settles once it is on screen. The command itself lasts until the notification is gone. */
function showNotification(notification: DesktopNotification, appName: string): Promise<void> {
  const { title, body, icon, silent, onClick } = notification;
  const args = [
    ...(icon ? [`--icon=${icon}`] : []),
    ...(silent ? ["--hint=boolean:suppress-sound:true"] : []),
    "--",
    title,
    ...(body ? [markup(body)] : []),
  ];
  const send = (...options: string[]) =>
    new Promise<void>((resolve, reject) => {
      const onOutput = (text: string) => {
        resolve();
        if (/^default$/m.test(text)) onClick?.();
      };
      runTool("notify-send", [...options, ...args], { onOutput }).then(({ status, stderr }) => {
        if (status === 0) resolve();
        else reject(new Error(stderr.trim() || "The notification could not be shown"));
      }, reject);
    });
  const name = `--app-name=${appName}`;
  // Older versions of the program refuse the options that they don't know. Without an action, a click does nothing.
  return send(name, "--print-id", "--action=default=Open")
    .catch(() => send(name))
    .catch(() => send());
}

function createClipboard(app: App): Clipboard {
  const inWindow = async (script: string): Promise<unknown> => {
    const [window] = app.windows;
    if (!window) throw new Error("The clipboard needs a window");
    const { page } = window;
    return page.runInFrame(page.mainFrame, script, { userGesture: true, world: SHELL_WORLD });
  };
  return {
    writeText: async (text) => {
      await inWindow(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
    },
    writeImage: async (file) => {
      const base64 = Buffer.from(file).toString("base64");
      // The clipboard takes only PNG, so other images are drawn first. Ask for it before that: the browser allows a copy
      // for just a few seconds after a press, and a large image takes longer.
      await inWindow(`{
        const draw = async () => {
          const drawing = Object.assign(new Image(), { src: "data:image/svg+xml;base64,${base64}" });
          const image = await createImageBitmap(new Blob([Uint8Array.fromBase64("${base64}")]))
            .catch(() => drawing.decode().then(() => drawing));
          const canvas = new OffscreenCanvas(image.width, image.height);
          canvas.getContext("2d").drawImage(image, 0, 0);
          return canvas.convertToBlob();
        };
        navigator.clipboard.write([new ClipboardItem({ "image/png": draw() })]);
      }`);
    },
  };
}
