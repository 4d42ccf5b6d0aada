// Asks before the app ends while sites in the built-in browser hold something unsaved, and want the person to be asked.
import { sharedRun } from "@tidewell/base/concurrency.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import type { Desk } from "../shell/index.ts";

const MAX_NAMED = 5;

/**
 * Returns a function that tells whether the pages may go. If it is called again meanwhile, the person isn't asked twice.
 */
export function createUnsavedQuestion(
  desk: Pick<Desk, "messageBox">,
  unsavedPages: () => Promise<string[]>,
): () => Promise<boolean> {
  return sharedRun(async () => {
    const pages = await unsavedPages();
    if (pages.length === 0) return true;
    const named = pages.slice(0, MAX_NAMED).map((page) => `“${plainLine(page)}”`);
    const others = pages.length - named.length;
    const answer = desk.messageBox({
      type: "warning",
      title: pages.length > 1 ? "Leave these pages?" : "Leave this page?",
      message: "What you have entered there may be lost",
      detail: [...named, ...(others > 0 ? [`and ${others} more`] : [])].join("\n"),
      buttons: ["Leave", "Stay"],
      defaultId: 1,
    });
    // If the question can't be shown, the person must still get out.
    return (await answer.catch(() => 0)) === 0;
  });
}
