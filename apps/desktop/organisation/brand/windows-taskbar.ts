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

/** Shows the icon. Explorer keeps the program's own icon unless the button leaves the taskbar for a moment. */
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
    // The identity comes last and alone: it makes Windows read the other details.
    button.setAppDetails({ appId });
    button.setIcon(image);
    if (isRefreshed) await waitForRefresh();
  } finally {
    if (isRefreshed) button.setSkipTaskbar?.(false);
  }
}
