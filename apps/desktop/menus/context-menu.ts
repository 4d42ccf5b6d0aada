// Context menus of the main window, one at a time. The page names items and is told which one was chosen; what an item
// does is never for the page to say.

import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { ContextMenuRequest } from "@tidewell/types";
import { isAskedBy } from "../app/main-window.ts";
import { runDetachedTask } from "../app/process-resilience.ts";
import type { AppWindow, Clipboard, ContextMenuFacts, Desk, MenuItem, Sender } from "../shell/index.ts";
import {
  contentMenuTemplate,
  contextMenuTemplate,
  editingMenuTemplate,
  editingRoles,
  type MenuContents,
  type NativeItem,
} from "./context-menu-templates.ts";

export interface ContextMenuOptions {
  popupMenu: Desk["popupMenu"];
  clipboard: Pick<Clipboard, "writeText" | "writeImage">;
  /**
   * Asked anew at each use, so a window that was replaced or closed in the meantime is not held on
   * to.
   */
  getWindow(): AppWindow | undefined;
  spelling?: MenuContents["spelling"];
}

export interface NativeContextMenus {
  /** The id of the chosen item, or null. */
  show(request: ContextMenuRequest): Promise<string | null>;
  /**
   * The promise of the menu that is closed resolves to null.
   */
  close(): void;
  /** Shows a menu for the page of the main window. Every other sender is refused. */
  showFromRenderer(sender: Sender, request: unknown): Promise<string | null>;
  /** Closes the menu of a request. Returns whether it was open. */
  cancelFromRenderer(sender: Sender, requestId: unknown): boolean;
  /** The menu of every text, image and link. */
  showEditing(facts: ContextMenuFacts): Promise<void>;
  inspect(): { open: boolean; current: MenuDescription | null; last: ClosedMenu | null };
  /** As if the user had clicked on the item. */
  choose(id: unknown): boolean;
}

/** A menu without what its items do. */
export interface MenuDescription {
  requestId: string | null;
  /** In pixels of the window. */
  point: { x: number; y: number };
  items: unknown[];
}

export interface ClosedMenu extends MenuDescription {
  /**
   * Null does not prove that the menu was dismissed: choosing an item without an id, such as Copy,
   * gives null as well.
   */
  selectedId: string | null;
}

type Entry = Exclude<NativeItem, { type: "separator" }>;

interface OpenMenu {
  description: MenuDescription;
  /** The items that can be chosen, by their ids in the window's menu. */
  entries: Map<string, Entry>;
  /**
   * Takes the key from `entries`, such as `item.2`, not the id that the page gave.
   */
  choose(key: string): boolean;
  dismiss(): void;
}

export function createNativeContextMenus(options: ContextMenuOptions): NativeContextMenus {
  const { popupMenu, clipboard, getWindow, spelling } = options;
  let current: OpenMenu | undefined;
  let last: ClosedMenu | null = null;

  const open = (
    items: NativeItem[],
    point: { x: number; y: number },
    requestId: string | null = null,
  ): Promise<string | null> => {
    // Comes before the window is checked: the earlier request gets its null even if no new menu
    // can be opened.
    current?.dismiss();
    const window = getWindow();
    if (!window || window.destroyed) return Promise.resolve(null);
    const { page } = window;
    // The request counts in the page's units, the popup in pixels of the window. At a zoom of 1.5,
    // the point 100, 40 becomes 150, 60.
    const place = { x: point.x * page.zoom, y: point.y * page.zoom };
    const entries: OpenMenu["entries"] = new Map();
    const description = { requestId, point: place, items: items.map(describe) };
    // `toMenuItems` also fills `entries`, which `end` needs to find what was chosen.
    const popup = popupMenu(window, toMenuItems(items, entries), place);
    return new Promise((resolve) => {
      const end = (key: string | null) => {
        // A menu can end by choice, by dismissal and through `popup.chosen`, in close succession.
        // The first to arrive clears `current`; later calls stop here, so an item acts once and a
        // newer menu is not ended by an older one.
        if (current !== menu) return;
        current = undefined;
        for (const off of offs) off();
        const entry = key === null ? undefined : entries.get(key);
        const selectedId = entry?.id ?? null;
        last = { ...description, selectedId };
        if (entry) act(entry, window);
        resolve(selectedId);
      };
      const menu: OpenMenu = {
        description,
        entries,
        choose(key) {
          // If the popup does not accept the key, the menu stays open and nothing is resolved.
          const isChosen = popup.choose(key);
          if (isChosen) end(key);
          return isChosen;
        },
        dismiss() {
          popup.close();
          end(null);
        },
      };
      const offs = [
        window.on("blur", menu.dismiss),
        page.on("document-requested", menu.dismiss),
        page.on("destroyed", menu.dismiss),
      ];
      current = menu;
      // `then` runs its callback later even if the promise has already settled, so `current` and
      // `offs` are in place when `end` needs them.
      void popup.chosen.then(end);
    });
  };

  const showRequest = async (request: unknown) => {
    const { requestId, items, point, includeEditing } = ensurePlainObject(request);
    // The items and the point are checked before `open` runs, so a malformed request is rejected
    // without closing the menu that is showing.
    const own = contextMenuTemplate(items);
    const all: NativeItem[] = includeEditing ? [...editingRoles(), { type: "separator" }, ...own] : own;
    return open(all, pointOf(point), typeof requestId === "string" ? requestId : null);
  };

  return {
    show: showRequest,
    close: () => current?.dismiss(),
    async showFromRenderer(sender, request) {
      if (!isAskedBy(getWindow(), sender)) throw new Error("Menus belong to the main window's page.");
      return showRequest(request);
    },
    cancelFromRenderer(sender, requestId) {
      // The type check matters: a menu from `showEditing` has the request id null, and a null from
      // the page would otherwise match it.
      if (!isAskedBy(getWindow(), sender) || typeof requestId !== "string") return false;
      // A cancellation that arrives late, after another menu has taken the place of its own,
      // closes nothing.
      if (current?.description.requestId !== requestId) return false;
      current.dismiss();
      return true;
    },
    async showEditing(facts) {
      const contents: MenuContents = {
        spelling,
        copyImage: ({ sourceUrl }) =>
          runDetachedTask("copy image", async () => {
            // Fetched when the item is clicked, not when the menu opens. Without a window or an
            // image, the clipboard keeps what it had.
            const image = await getWindow()?.page.resource(sourceUrl);
            if (image) await clipboard.writeImage(image);
          }),
      };
      const copyText = (text: string) => runDetachedTask("copy address", () => clipboard.writeText(text));
      const editing = editingMenuTemplate(contents, facts);
      const content = contentMenuTemplate(contents, facts, copyText);
      const between: NativeItem[] = editing.length > 0 && content.length > 0 ? [{ type: "separator" }] : [];
      const items = [...editing, ...between, ...content];
      // `facts` serves as the point as well, since it carries `x` and `y`. Where there is nothing
      // to offer, no empty menu is opened.
      if (items.length > 0) await open(items, facts);
    },
    inspect: () => ({ open: current !== undefined, current: current?.description ?? null, last }),
    // Finds the item by the page's id and passes on its key. Disabled items and those with a
    // submenu are not in `entries`, so they give false, as does any id when no menu is open.
    choose(id) {
      const [key] =
        [...(current?.entries ?? [])].find(([, entry]) => entry.id !== null && entry.id === id) ?? [];
      return key !== undefined && current?.choose(key) === true;
    },
  };
}

function pointOf(value: unknown): { x: number; y: number } {
  const { x, y } = ensurePlainObject(value);
  // One check of the sum covers both numbers: NaN or an infinity in either leaves it not finite,
  // even when two opposite infinities meet.
  if (typeof x !== "number" || typeof y !== "number" || !Number.isFinite(x + y)) {
    throw new Error("A menu needs a point.");
  }
  return { x, y };
}

/**
 * Leaves out `click`, so the description holds data only and can be kept in `last` after the menu
 * is gone.
 */
function describe(item: NativeItem): unknown {
  if (item.type === "separator") return { type: "separator" };
  const { id, label, role, enabled, submenu } = item;
  return { type: "item", id, label, role, enabled, submenu: submenu?.map(describe) };
}

/** Makes the items for the window's menu. Puts those that can be chosen into `entries`, by their ids there. */
function toMenuItems(items: NativeItem[], entries: OpenMenu["entries"], path = "item"): MenuItem[] {
  return items.map((item, index) => {
    if (item.type === "separator") return item;
    const { label, enabled, submenu } = item;
    // The path makes ids unique across levels: the second entry in the submenu of the third item
    // is `item.2.1`. Items without an id of their own can thus be told apart too.
    const id = `${path}.${index}`;
    // An empty submenu still counts as one, so its item cannot be chosen.
    if (enabled && !submenu) entries.set(id, item);
    return { type: "item", id, label, enabled, submenu: submenu && toMenuItems(submenu, entries, id) };
  });
}

/**
 * Items that the page asked for have neither a role nor a click. Nothing happens here for them,
 * and their id is all that is reported.
 */
function act({ role, click }: Entry, { page }: AppWindow): void {
  if (role) runDetachedTask(`${role} from menu`, () => page.input.edit(role));
  click?.();
}
