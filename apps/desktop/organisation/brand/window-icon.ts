// Shows the app's icon as that of its window, as on Linux.
import type { AppWindow } from "../../shell/index.ts";
import type { IconSystem } from "./brand-icon.ts";
import { IconFailure, orFail } from "./icon-failure.ts";

export function windowIcons(options: {
  /** Path of the stock icon. Undefined if the app came without one. */
  stockIcon: string | undefined;
  getWindow(): Pick<AppWindow, "setIcon"> | undefined;
}): IconSystem {
  const { stockIcon, getWindow } = options;
  const show = async (icon: Uint8Array | string) => {
    const window = getWindow();
    if (!window) throw new IconFailure("window-unavailable");
    await orFail("os-apply-failed", () => window.setIcon(icon));
  };
  return {
    prepareWindow: async (icon) => icon?.image.small ?? stockIcon,
    show: ({ image }, goOn) => {
      goOn();
      return show(image.small);
    },
    async showStock(goOn) {
      goOn();
      if (stockIcon) await show(stockIcon);
    },
  };
}
