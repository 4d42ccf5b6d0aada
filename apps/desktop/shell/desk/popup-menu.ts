// Pop-up menus, drawn over the window's page. The page can neither see nor answer them.
import { randomUUID } from "node:crypto";
import { SHELL_WORLD } from "../chromium/chromium-page.ts";
import type { Page } from "../page.ts";

export type MenuItem =
  | { type: "separator" }
  | {
      type: "item";
      id: string;
      label: string;
      enabled?: boolean;
      accelerator?: string;
      submenu?: MenuItem[];
    };

export interface Popup {
  /** Settles with the id of the chosen item, or with null. */
  readonly chosen: Promise<string | null>;
  /** Chooses an item as a click would. The item must be enabled and have no submenu. */
  choose(id: string): boolean;
  close(): void;
}

export function popupMenu(page: Page, items: MenuItem[], point: { x: number; y: number }): Popup {
  const token = randomUUID();
  let settle = (_id: string | null) => {};
  const chosen = new Promise<string | null>((resolve) => {
    settle = resolve;
  });
  const offs = [
    page.on("message", ({ frame, world, name, value }) => {
      if (world !== SHELL_WORLD || frame !== page.mainFrame || name !== "menu-closed") return;
      const closed = Object(value);
      if (closed.token === token) end(typeof closed.id === "string" ? closed.id : null);
    }),
    page.on("navigated", ({ inPlace }) => {
      if (!inPlace) end(null);
    }),
    page.on("destroyed", () => end(null)),
  ];
  const end = (id: string | null) => {
    for (const off of offs) off();
    settle(id);
  };
  const close = () => {
    end(null);
    void page.tell(SHELL_WORLD, "menu-close").catch(() => {});
  };
  // Convert the point: the page's own pixels grow with the zoom.
  const place = { x: point.x / page.zoom, y: point.y / page.zoom };
  page.tell(SHELL_WORLD, "menu", { items, ...place, token }).catch(() => end(null));
  return {
    chosen,
    close,
    choose: (id) => {
      if (!isChoosable(items, id)) return false;
      end(id);
      close();
      return true;
    },
  };
}

/** Whether an item can be chosen. One below a disabled item cannot be reached. */
function isChoosable(items: MenuItem[], id: string): boolean {
  return items.some((item) => {
    if (item.type === "separator" || item.enabled === false) return false;
    return item.submenu ? isChoosable(item.submenu, id) : item.id === id;
  });
}
