// Shows the app's icon in the Dock of macOS.

import type { IconSystem } from "./brand-icon.ts";
import type { CachedIcon } from "./icon-cache.ts";
import { IconFailure, orFail } from "./icon-failure.ts";
import type { IconImage } from "./icon-image.ts";

export interface Dock {
  /** Sets the icon. Null restores that of the application bundle. */
  setIcon(png: Uint8Array | null): void;
}

export function dockIcons(options: {
  dock: Dock | undefined;
  /** Reads the stock icon. Returns undefined in installed apps, whose icon lies in the bundle alone. */
  stockImage(): Promise<IconImage | undefined>;
}): IconSystem {
  const { dock, stockImage } = options;
  const show = ({ image }: CachedIcon) => {
    if (!dock) throw new IconFailure("dock-unavailable");
    return orFail("os-apply-failed", () => dock.setIcon(image.png));
  };
  return {
    async prepareWindow(icon) {
      const image = icon?.image ?? (await stockImage());
      if (image) dock?.setIcon(image.png);
      return image?.small;
    },
    show: async (icon, goOn) => {
      goOn();
      await show(icon);
    },
    async showStock(goOn) {
      goOn();
      const image = await stockImage();
      await orFail("os-apply-failed", () => resetMacDockIcon(dock, image?.png));
    },
  };
}

export function resetMacDockIcon(dock: Dock | undefined, defaultImage: Uint8Array | undefined): void {
  if (!dock) throw new IconFailure("dock-unavailable");
  dock.setIcon(defaultImage ?? null);
}
