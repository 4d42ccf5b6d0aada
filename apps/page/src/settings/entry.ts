// Describes a page of the settings, and what such a page may use.
import { isShortcut, SHORTCUTS } from "@tidewell/types/shortcuts.ts";
import type { ComponentType } from "preact";
import { returnToComposer } from "../cards/focus.ts";
import type { DesktopBridge } from "../host/bridge.ts";
import type { Automations } from "../model/automations.ts";
import type { ConnectLinks } from "../model/connect-links.ts";
import type { Memory } from "../model/memory.ts";
import type { State, Store } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import { createSettingsClient, type SettingsClient } from "../server/settings-client.ts";
import type { Workspace } from "../server/shapes.ts";

interface PageParts {
  appName: string;
  store: Store;
  workbench: Workbench;
  memory: Memory;
  /** The next three exist only in the desktop app. */
  links: ConnectLinks | undefined;
  automations: Automations | undefined;
  desktop: DesktopBridge | undefined;
}

export interface SettingsNeeds extends PageParts {
  server: SettingsClient;
  /** Whether an entry's feature is there, by the entry's id. Entries that have not been asked yet are missing. */
  present: Map<string, boolean>;
}

export interface EntryProps {
  needs: SettingsNeeds;
  state: State;
  workspace: Workspace;
  /** Beginning of the workspace's routes. */
  base: string;
}

export interface Entry {
  id: string;
  title: string;
  /** Set if the page works without a workspace. */
  isOfApp?: boolean;
  /** Set if the page's settings hold in every workspace in the desktop app, and elsewhere in the open one. */
  isForAllInApp?: boolean;
  /**
   * Asks whether the feature is there. The entry stays away until this is true. Without this function, the entry is
   * always there.
   */
  isThere?(needs: SettingsNeeds): Promise<boolean>;
  View: ComponentType<EntryProps>;
}

export function createSettings(parts: PageParts): SettingsNeeds {
  const { store, workbench } = parts;
  const server = createSettingsClient(
    () => workbench.connection.address,
    () => store.get().isOwner,
  );
  return { ...parts, server, present: new Map() };
}

/** Opens the settings at their shortcut and from the app's menu, and closes them at Escape. */
export function followSettings(store: Store): void {
  const open = (settings: string) => store.set({ settings });
  window.addEventListener("tidewell:app:open-settings", () => open(""));
  window.addEventListener("tidewell:app:check-for-updates", () =>
    store.set({ settings: "updates", wantsUpdate: true }),
  );
  const onEscape = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || event.isComposing || store.get().settings === undefined) return;
    // Handle the key before it stops the agent. In a field with text, Escape only leaves the field, so that nothing
    // half written is lost.
    event.stopPropagation();
    const { target } = event;
    const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
    const isChoice = isField && /^(radio|checkbox)$/.test(target.type);
    if (isField && !isChoice && target.value !== "") target.blur();
    else closeSettings(store);
  };
  window.addEventListener("keydown", onEscape, true);
  window.addEventListener("keydown", (event) => {
    if (!isShortcut(event, SHORTCUTS.settings)) return;
    event.preventDefault();
    // Look a moment later, as settings that are just being closed still count as open here.
    setTimeout(() => store.get().settings === undefined && open(""));
  });
}

/** Moves the focus first. Screen readers miss a focus that moves in the moment in which the focused element goes away. */
export function closeSettings(store: Store): void {
  document.querySelector(".behind-settings")?.removeAttribute("inert");
  returnToComposer();
  setTimeout(() => store.set({ settings: undefined }));
}
