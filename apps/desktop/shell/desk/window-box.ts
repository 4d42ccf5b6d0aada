// Message boxes drawn over a window's page, where the system has no program for them.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { SHELL_WORLD } from "../chromium/chromium-page.ts";
import type { AppWindow } from "../window.ts";
import { buttonsOf, type MessageBox } from "./dialogs.ts";

const ANSWER_MS = 1_000;

/** Whether the window's page can show the box. The box may be there to tell that the page has crashed. */
export async function canAskIn({ page }: AppWindow): Promise<boolean> {
  const answer = () => page.runInFrame(page.mainFrame, "true", { world: SHELL_WORLD });
  return (await withDeadline(ANSWER_MS, answer).catch(() => false)) === true;
}

/** Asks in the window, and asks again if the page is reloaded. Closing the window cancels. */
export async function askIn(window: AppWindow, box: MessageBox): Promise<number> {
  const { buttons, acceptId, cancelId } = buttonsOf(box);
  const { title, message, detail, defaultId = acceptId } = box;
  const heading = title ? { title, message } : { title: message };
  const question = { ...heading, detail, buttons, defaultId, cancelId };
  // Restore a minimised window: nobody would see the question, and the caller would wait for good.
  if ((await window.state().catch(() => undefined)) === "minimized") await window.restore().catch(() => {});
  while (!window.destroyed) {
    const gone = Promise.race([window.page.next("loaded"), window.page.next("destroyed")]);
    try {
      return Number(await window.page.tell(SHELL_WORLD, "question", question));
    } catch {
      await gone;
    }
  }
  return cancelId;
}
