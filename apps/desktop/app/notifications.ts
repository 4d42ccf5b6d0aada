// Notices of the operating system; a click on one brings the window back.

import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { DesktopNotificationResult } from "@tidewell/types";
import { textOf } from "../bridge/command-table.ts";
import type { AppWindow, Desk } from "../shell/index.ts";
import { bringForward } from "./main-window.ts";
import { runDetachedTask } from "./process-resilience.ts";

export interface NotificationNeeds {
  desk: Pick<Desk, "notificationsSupported" | "notify">;
  createMainWindow(): Promise<AppWindow>;
  /** Path of the app's present icon. */
  icon?(): string | undefined;
}

/**
 * Takes whatever the page sent and answers with a reason instead of rejecting: the support check,
 * the reading of the input and the showing all stand inside the `try`. An array such as `["a"]`
 * has no title and ends as "missing title".
 */
export async function showDesktopNotification(
  input: unknown,
  { desk, createMainWindow, icon }: NotificationNeeds,
): Promise<DesktopNotificationResult> {
  try {
    if (!(await desk.notificationsSupported())) return { ok: false, reason: "notifications unsupported" };
    const { title, body, silent } = ensurePlainObject(input);
    const titleText = textOf(title);
    const bodyText = textOf(body);
    if (!titleText) return { ok: false, reason: "missing title" };
    await desk.notify({
      title: titleText,
      ...(bodyText && { body: bodyText }),
      silent: silent === true,
      icon: icon?.(),
      // The click comes when no caller is waiting any more, so a failure to make or focus the
      // window is only reported by the detached task.
      onClick: () =>
        runDetachedTask("focus window from notification", async () => bringForward(await createMainWindow())),
    });
    return { ok: true };
  } catch (error) {
    // Thrown values that aren't errors, and errors without a message, end in the general text
    // below.
    const reason = error instanceof Error ? error.message : "";
    return { ok: false, reason: reason || "failed to show notification" };
  }
}
