// The application menu: what it offers acts here, or is passed on to the page where the page owns it.
import { shortcutLabel } from "@tidewell/types/shortcuts.ts";
import { bringForward } from "../app/main-window.ts";
import { runDetachedTask } from "../app/process-resilience.ts";
import type { AppWindow, MenuItem } from "../shell/index.ts";
import { applicationMenuTemplate, type Menu, type MenuActions, type MenuEntry } from "./app-menu-template.ts";
import { type MenuRole, type RoleAction, roleAction } from "./roles.ts";

export interface ApplicationMenuOptions {
  appName: string;
  docsUrl: string;
  windows: Iterable<AppWindow>;
  /** The main window, made when there is none. */
  getWindow(): Promise<AppWindow>;
  /** Closes the browser's tab if it has the keyboard. Returns false if the window itself is meant. */
  closeBrowserTab(host: AppWindow): boolean;
  /** Sends the main window's page an event. */
  tellPage(event: string, value?: unknown): void;
  openExternal(url: string): unknown;
  /** The bar at the top of the screen, on macOS. */
  setSystemMenu?(menus: Menu[]): void;
  platform?: NodeJS.Platform;
}

export interface ApplicationMenu {
  install(): void;
  /** Gives a new window the menus, and their bar when it is to be seen. */
  applyVisibility(window: AppWindow): void;
  /** Shows the bar for `true`, and hides it for all else. Returns whether it is shown. */
  setVisible(visible: unknown): boolean;
  /** Without a name, the app is called as at its launch. */
  setAppName(name: unknown): string;
}

export function createApplicationMenu(options: ApplicationMenuOptions): ApplicationMenu {
  const { appName, windows, platform = process.platform } = options;
  const isMac = platform === "darwin";
  const actions = menuActions(options);
  const known = new WeakSet<AppWindow>();
  let applicationMenuVisible = isMac;
  let currentAppName = appName;
  let built = buildMenus([]);

  const menu: ApplicationMenu = {
    install() {
      const menus = applicationMenuTemplate(platform, currentAppName, actions);
      options.setSystemMenu?.(menus);
      built = buildMenus(menus);
      for (const window of windows) menu.applyVisibility(window);
    },
    applyVisibility(window) {
      if (!known.has(window)) {
        known.add(window);
        // The window also tells of shortcuts that no menu has. They find no action here.
        const run = (id: string) => built.actions.get(id)?.(window);
        window.on("menu", run);
        window.on("shortcut", run);
      }
      window.setMenuBar(built.items, applicationMenuVisible && !isMac);
      window.setShortcuts(built.shortcuts);
    },
    setVisible(visible) {
      applicationMenuVisible = visible === true;
      for (const window of windows) menu.applyVisibility(window);
      return applicationMenuVisible;
    },
    setAppName(name) {
      currentAppName = (typeof name === "string" && name.trim()) || appName;
      menu.install();
      return currentAppName;
    },
  };
  return menu;
}

function menuActions(options: ApplicationMenuOptions): MenuActions {
  const { getWindow, tellPage, docsUrl } = options;
  const inFront = (task: string, event: string) => () =>
    runDetachedTask(`${task} from menu`, async () => {
      await bringForward(await getWindow());
      tellPage(event);
    });
  const inPage = (task: string, event: string, value?: string) => () =>
    runDetachedTask(`${task} from menu`, async () => {
      await getWindow();
      tellPage(event, value);
    });
  return {
    openSettings: inFront("open settings", "tidewell:app:open-settings"),
    checkForUpdates: inFront("check for updates", "tidewell:app:check-for-updates"),
    toggleSidebar: inPage("toggle sidebar", "tidewell:app:toggle-sidebar"),
    resetZoom: inPage("reset zoom", "tidewell:app:zoom", "reset"),
    zoomIn: inPage("zoom in", "tidewell:app:zoom", "in"),
    zoomOut: inPage("zoom out", "tidewell:app:zoom", "out"),
    openDocs: () => runDetachedTask("open documentation from menu", () => options.openExternal(docsUrl)),
    close: (window) =>
      runDetachedTask("close from menu", async () => {
        // A menu at the top of the screen may belong to no window.
        const host = window ?? [...options.windows].find(({ focused }) => focused);
        if (host && !options.closeBrowserTab(host)) await host.closeByUser();
      }),
  };
}

interface BuiltMenus {
  items: MenuItem[];
  /** Key combinations by the id of their entry. */
  shortcuts: Record<string, string>;
  actions: Map<string, (host: AppWindow) => void>;
}

/** The menus as windows show them: plain items, whose ids stand for what they do. */
function buildMenus(menus: Menu[]): BuiltMenus {
  const shortcuts: BuiltMenus["shortcuts"] = {};
  const actions: BuiltMenus["actions"] = new Map();
  const toItem = (entry: MenuEntry): MenuItem[] => {
    if (entry.type === "separator") return [entry];
    if (entry.type === "submenu") return [toMenu(entry)];
    const item: RoleAction | undefined = entry.type === "item" ? entry : ofRole(entry.role);
    if (!item) return [];
    const id = `menu:${actions.size}`;
    actions.set(id, item.run);
    if (item.accelerator) shortcuts[id] = item.accelerator;
    const keys = item.accelerator ?? item.ownKeys;
    return [{ type: "item", id, label: item.label, accelerator: keys && shortcutLabel(keys) }];
  };
  const toMenu = ({ label, entries }: Menu): MenuItem => {
    return { type: "item", id: `menu:${label}`, label, submenu: entries.flatMap(toItem) };
  };
  return { items: menus.map(toMenu), shortcuts, actions };
}

function ofRole(role: MenuRole): RoleAction | undefined {
  const action = roleAction(role);
  const run = (host: AppWindow) => runDetachedTask(`${role} from menu`, () => action?.run(host));
  return action && { ...action, run };
}
