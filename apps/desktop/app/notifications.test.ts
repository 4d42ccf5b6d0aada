/*
 * Checks what `showDesktopNotification` hands to the desk and what it answers when nothing can be
 * shown. `setUp` puts a given `notify` behind a fake desk, so each case decides whether showing
 * works, fails or isn't supported.
 */
import { describe, expect, it, vi } from "vitest";
import type { DesktopNotification } from "../shell/index.ts";
import { showDesktopNotification } from "./notifications.ts";

function setUp(notify: (notification: DesktopNotification) => Promise<void>, isSupported = true) {
  // Rejects each time: a click then proves only that a window was asked for, and the detached task
  // reports the failure through `console.error`.
  const createMainWindow = vi.fn(() => Promise.reject(new Error("no window")));
  const desk = { notificationsSupported: async () => isSupported, notify };
  return {
    createMainWindow,
    show: (input: unknown) =>
      showDesktopNotification(input, { desk, createMainWindow, icon: () => "/icon.png" }),
  };
}

describe("a notification", () => {
  it("shows its texts, and opens the window when it is clicked", async () => {
    const shown: DesktopNotification[] = [];
    const { show, createMainWindow } = setUp(async (notification) => void shown.push(notification));
    expect(await show({ title: " Done ", body: " ", silent: "yes" })).toEqual({ ok: true });
    // The title is trimmed, the blank body is left out, and "yes" isn't `true`, so `silent`
    // becomes false.
    expect(shown).toEqual([
      { title: "Done", silent: false, icon: "/icon.png", onClick: expect.any(Function) },
    ]);
    vi.spyOn(console, "error").mockImplementation(() => {});
    shown[0]?.onClick?.();
    await expect.poll(() => createMainWindow).toHaveBeenCalledOnce();
  });

  it("answers with the reason if it can't be shown", async () => {
    // An empty message gives the caller no reason, so the general text takes its place.
    const broken = (message: string) => setUp(() => Promise.reject(new Error(message)));
    expect([
      await setUp(async () => {}, false).show({ title: "a" }),
      await setUp(async () => {}).show(["a"]),
      await broken("no bus").show({ title: "a" }),
      await broken("").show({ title: "a" }),
    ]).toEqual(
      ["notifications unsupported", "missing title", "no bus", "failed to show notification"].map(
        (reason) => ({
          ok: false,
          reason,
        }),
      ),
    );
  });
});
