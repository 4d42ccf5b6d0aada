// The menus of the app: its own, and those of a right click.
import type { CommandHandlers } from "../bridge/command-table.ts";
import type { AppWindow, Bridge } from "../shell/index.ts";
import { type ApplicationMenuOptions, createApplicationMenu } from "./app-menu.ts";
import { type ContextMenuOptions, createNativeContextMenus } from "./context-menu.ts";

type MenuCommand = "__showContextMenu" | "__cancelContextMenu" | "__setApplicationMenuVisible";

export interface MenuOptions {
  application: ApplicationMenuOptions;
  context: ContextMenuOptions;
  /** Lets the page see and drive its menus, for runs that try the app out. */
  isInspectable: boolean;
}

export function createMenus({ application, context, isInspectable }: MenuOptions) {
  const applicationMenu = createApplicationMenu(application);
  const contextMenus = createNativeContextMenus(context);
  const commands: CommandHandlers<MenuCommand> = {
    __showContextMenu: contextMenus.showFromRenderer,
    __cancelContextMenu: contextMenus.cancelFromRenderer,
    __setApplicationMenuVisible: (_, visible) => applicationMenu.setVisible(visible),
  };
  return {
    applicationMenu,
    contextMenus,
    commands,
    /** For a new main window, before its page is loaded. */
    attach(window: AppWindow): void {
      applicationMenu.applyVisibility(window);
      window.page.on("context-menu", (facts) => {
        contextMenus
          .showEditing(facts)
          .catch((error) => console.warn("[context-menu] Could not open editing menu", error));
      });
    },
    connect(bridge: Bridge): void {
      if (!isInspectable) return;
      bridge.handle("tidewell:contextMenu:inspect", () => contextMenus.inspect());
      bridge.handle("tidewell:contextMenu:choose", (_, id) => contextMenus.choose(id));
      bridge.handle("tidewell:contextMenu:dismiss", () => {
        const { open } = contextMenus.inspect();
        contextMenus.close();
        return open;
      });
    },
  };
}
