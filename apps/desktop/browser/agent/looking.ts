// What the agent hears of a page after each operation: what is there, and what is still to come.
import { sleep } from "@tidewell/base/deadline.ts";
import type { Page } from "../../shell/index.ts";
import { currentUrl } from "../tabs.ts";
import { UNTRUSTED } from "./failure.ts";
import { untilCalm } from "./hands.ts";
import type { Observation } from "./observation.ts";
import { pieceOf } from "./piece.ts";
import { releasePointer } from "./pointer.ts";
import type { TabTask } from "./task.ts";

export type Answer = Record<string, unknown>;

/** Longest wait for a site's answer to what was done in its page. The site may take longer. */
const ANSWER_MS = 15_000;
const LOOK_AGAIN_MS = 100;
const UNTIL_THEN = "To do the same once more, or to leave the page, could do it twice or break it off.";
const STILL_SENDING = `The site has not answered yet. The page goes on waiting for it, and can't be read until then: observe it again later. ${UNTIL_THEN}`;
const STILL_WORKING = `The site has not answered yet to what was done last, and may show what was there before. Observe the page again before you say that it's done. ${UNTIL_THEN}`;
const STILL_CHANGING =
  "The page is still loading or changing: there may be more to see if you observe it again.";
const FILE_DIALOG =
  "The page has opened a file dialog, in which the person chooses. Ask them to, and observe it then.";

export async function observeNow(task: TabTask): Promise<Answer> {
  const { tab, page, signal, host } = task;
  const isCalm = await untilCalm(page, signal);
  const isReadable = await untilAnswered(task);
  signal.throwIfAborted();
  if (isReadable) await releasePointer(page);
  const answer = isReadable
    ? describe(task, await host.observe(tab, page))
    : { url: currentUrl(tab), title: tab.title, trust: UNTRUSTED };
  const notes = [isReadable ? stateOf(page, isCalm) : STILL_SENDING, tab.isPicking && FILE_DIALOG];
  const dialogs = tab.dialogs.splice(0);
  const note = notes.filter(Boolean).join(" ");
  return {
    ...(note && { note }),
    ...(dialogs.length > 0 && { dialogs }),
    ...answer,
  };
}

function stateOf(page: Page, isCalm: boolean): string | false {
  return page.awaitsAnswer ? STILL_WORKING : !isCalm && STILL_CHANGING;
}

/** Waits for the next document, if one is on its way. Returns false if the site takes longer to answer. */
async function untilAnswered({ host, tab, signal }: TabTask): Promise<boolean> {
  let left = ANSWER_MS;
  while (host.pages.isLeaving(tab) && left > 0 && !signal.aborted) {
    await sleep(LOOK_AGAIN_MS);
    if (!tab.approval) left -= LOOK_AGAIN_MS;
  }
  return !host.pages.isLeaving(tab);
}

export function describe({ tab, args }: TabTask, { id, text }: Observation): Answer {
  return pieceOf(text, { url: currentUrl(tab), title: tab.title, observation: id }, args);
}
