// The app's icon on Windows: the button in the taskbar, the entry in the Start Menu, and the identity that joins them.
import { join } from "node:path";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { exists } from "@tidewell/base/own-files.ts";
import type { AppWindow } from "../../shell/index.ts";
import type { IconSystem } from "./brand-icon.ts";
import { encodeWindowsIcon, windowsBrandAppUserModelId } from "./brand-icon-windows.ts";
import type { CachedIcon } from "./icon-cache.ts";
import { IconFailure, orFail } from "./icon-failure.ts";
import type { IconImage, ReadIconImage } from "./icon-image.ts";
import type { WindowsShell } from "./windows-shell.ts";
import { type ShortcutOptions, WindowsShortcut } from "./windows-shortcut.ts";
import { applyWindowsTaskbarIcon } from "./windows-taskbar.ts";

export interface WindowsIconOptions extends ShortcutOptions {
  shell: WindowsShell;
  appIdentifier: string;
  /** Path of the organisation's icon file in the cache. */
  iconPath: string;
  readImage: ReadIconImage;
  stockImage(): Promise<IconImage | undefined>;
  getWindow(): AppWindow | undefined;
}

/** An icon in the form that the taskbar wants. */
interface TaskbarFacts {
  image: Uint8Array;
  iconPath: string;
  appId: string;
}

export class WindowsIcons implements IconSystem {
  readonly #options: WindowsIconOptions;
  readonly #shortcut: WindowsShortcut;
  /**
   * Holds the stock icon in a file of its own, so that writing it never touches the organisation's
   * file at iconPath.
   */
  readonly #stockIconPath: string;

  constructor(options: WindowsIconOptions) {
    this.#options = options;
    this.#shortcut = new WindowsShortcut(options);
    this.#stockIconPath = join(options.userData, "tidewell-stock.ico");
  }

  /**
   * Runs before there is a window, so that process and shortcut already share the identity when
   * the window is made. A failure here is only logged, and the window still gets the small
   * picture. Without a cached icon nothing is registered, and the result is the small stock
   * picture or undefined.
   */
  async prepareWindow(icon: CachedIcon | undefined): Promise<Uint8Array | undefined> {
    if (!icon) return (await this.#options.stockImage())?.small;
    await this.#identify(icon).catch((error) =>
      console.warn("[brand-icon] failed to register cached Windows shortcut before window creation", error),
    );
    return icon.image.small;
  }

  /**
   * Writes the icon file and the shortcut first, then calls goOn, then changes the taskbar. If
   * goOn throws, its error reaches the caller as it is and the button stays untouched, though
   * shortcut and process identity have changed by then.
   */
  async show(icon: CachedIcon, goOn: () => void): Promise<void> {
    const appId = await orFail("write-failed", () => this.#identify(icon));
    goOn();
    await this.#apply({ image: icon.image.png, iconPath: this.#options.iconPath, appId });
  }

  /**
   * Goes back to the app's own identity. The old shortcut goes first, while the marker still names
   * it. Each step has its own failure code, so the caller can tell how far it came; goOn again
   * stands between the files and the taskbar.
   */
  async showStock(goOn: () => void): Promise<void> {
    const { shell, appIdentifier: appId } = this.#options;
    await orFail("shortcut-remove-failed", async () => {
      await this.#shortcut.remove();
      shell.setAppUserModelId(appId);
    });
    const { image, iconPath } = await orFail("stock-icon-unavailable", () => this.#stockIcon());
    await orFail("shortcut-write-failed", () => this.#shortcut.register(appId, iconPath));
    goOn();
    await this.#apply({ image, iconPath, appId });
  }

  /** Takes the app out of the Start Menu. */
  removeShortcut(): Promise<void> {
    return this.#shortcut.remove();
  }

  /** Rewrites the shortcut after a change of the app's name. */
  async registerDisplayShortcut(icon: CachedIcon | undefined): Promise<void> {
    const { shell, appIdentifier, iconPath, readImage, stockImage } = this.#options;
    // An icon without a source address has no identity of its own, so it takes the stock path
    // below, under the plain app identifier.
    if (icon?.sourceUrl) {
      await this.#ensureIconFile(icon);
      await this.#shortcut.register(windowsBrandAppUserModelId(appIdentifier, icon.sourceUrl), iconPath);
      return;
    }
    // Asked only if there is no stock image. The system's PNG goes through readImage because the
    // icon file needs the picture as squares.
    const programIcon = async () => {
      const png = await shell.fileIcon(this.#shortcut.executablePath());
      return png && readImage(png);
    };
    const image = (await stockImage()) ?? (await programIcon());
    if (!image) throw new Error("The app's icon was not found");
    await writeFileAtomic(this.#stockIconPath, encodeWindowsIcon(image.squares));
    await this.#shortcut.register(appIdentifier, this.#stockIconPath);
  }

  /** Gives process and shortcut the identity that belongs to the icon. */
  async #identify(icon: CachedIcon): Promise<string> {
    const { shell, appIdentifier, iconPath } = this.#options;
    // The icon file comes before the shortcut that points to it. The process takes the identity
    // last, so if the shortcut can't be written it keeps the one it had.
    await this.#ensureIconFile(icon);
    const appId = windowsBrandAppUserModelId(appIdentifier, icon.sourceUrl);
    await this.#shortcut.register(appId, iconPath);
    shell.setAppUserModelId(appId);
    return appId;
  }

  async #ensureIconFile({ image }: CachedIcon): Promise<void> {
    const { iconPath } = this.#options;
    // A file that is already there is kept without a look at its content, which spares the
    // encoding at each start.
    if (!(await exists(iconPath))) await writeFileAtomic(iconPath, encodeWindowsIcon(image.squares));
  }

  async #stockIcon(): Promise<{ image: Uint8Array; iconPath: string }> {
    const { shell, stockImage, program } = this.#options;
    const stock = await stockImage();
    if (stock) {
      await writeFileAtomic(this.#stockIconPath, encodeWindowsIcon(stock.squares));
      return { image: stock.png, iconPath: this.#stockIconPath };
    }
    // Without a stock image the program serves as its own icon file: the shortcut then points to
    // the executable, and the button gets the PNG that the system shows for it.
    const image = await shell.fileIcon(program.execPath);
    if (!image) throw new Error("The program has no icon");
    return { image, iconPath: program.execPath };
  }

  async #apply({ image, iconPath, appId }: TaskbarFacts): Promise<void> {
    const { shell, getWindow, displayName } = this.#options;
    // Checked before the window, so a missing file is reported even when there is no button to
    // change.
    if (!(await exists(iconPath))) throw new IconFailure("taskbar-icon-missing");
    const window = getWindow();
    // Without a window there is nothing to do: a later one is made with the icon.
    if (!window) return;
    const icon = {
      image,
      appId,
      appIconPath: iconPath,
      relaunchCommand: this.#shortcut.executablePath(),
      relaunchDisplayName: displayName(),
    };
    await orFail("os-apply-failed", () => applyWindowsTaskbarIcon(shell.taskbarButton(window), icon));
  }
}
