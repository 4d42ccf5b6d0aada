// Changes the icon of a running app's button in the taskbar.
import { sleep } from "@tidewell/base/deadline.ts";
import type { TaskbarButton } from "./windows-shell.ts";

const WINDOWS_TASKBAR_REFRESH_DELAY_MS = 250;

export interface TaskbarIcon {
  image: Uint8Array;
  appId: string;
  appIconPath: string;
  relaunchCommand: string;
  relaunchDisplayName: string;
}

/** Explorer keeps the program's own icon unless the button goes away for a moment and comes back. */
export async function applyWindowsTaskbarIcon(
  button: TaskbarButton,
  { image, appId, appIconPath, relaunchCommand, relaunchDisplayName }: TaskbarIcon,
  waitForRefresh = () => sleep(WINDOWS_TASKBAR_REFRESH_DELAY_MS),
): Promise<void> {
  const isRefreshed = button.isVisible() && button.setSkipTaskbar !== undefined;
  if (isRefreshed) button.setSkipTaskbar?.(true);
  try {
    if (isRefreshed) await waitForRefresh();
    button.setAppDetails({ appIconPath, appIconIndex: 0, relaunchCommand, relaunchDisplayName });
    // Last and alone: this is what makes Windows look at the rest.
    button.setAppDetails({ appId });
    button.setIcon(image);
    if (isRefreshed) await waitForRefresh();
  } finally {
    if (isRefreshed) button.setSkipTaskbar?.(false);
  }
}
