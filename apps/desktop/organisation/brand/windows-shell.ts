// Functions of the system that only Windows has.
import type { AppWindow } from "../../shell/index.ts";

export interface WindowsShell {
  setAppUserModelId(id: string): void;
  /** Writes a shortcut. Returns false if Windows refuses it. */
  writeShortcutLink(path: string, operation: "create" | "replace", details: ShortcutDetails): boolean;
  readShortcutLink(path: string): { target: string };
  /** Returns the large icon that the system shows for a file, as PNG. */
  fileIcon(path: string): Promise<Uint8Array | undefined>;
  taskbarButton(window: AppWindow): TaskbarButton;
}

export interface ShortcutDetails {
  target: string;
  cwd: string;
  description: string;
  icon: string;
  iconIndex: number;
  appUserModelId: string;
}

export interface TaskbarButton {
  isVisible(): boolean;
  /** Absent if the window can't leave the taskbar. */
  setSkipTaskbar?(skip: boolean): void;
  setAppDetails(details: {
    appId?: string;
    appIconPath?: string;
    appIconIndex?: number;
    relaunchCommand?: string;
    relaunchDisplayName?: string;
  }): void;
  setIcon(png: Uint8Array): void;
}
