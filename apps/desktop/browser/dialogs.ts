// Dialogs that a browser shows itself, for a site's scripts and before a form is sent again. Here each is a card in the
// app, like any other question.
import { sleep } from "@tidewell/base/deadline.ts";
import type { PageDialog } from "../shell/index.ts";
import { originOf } from "./addresses.ts";
import { shortened } from "./agent/piece.ts";
import type { BrowserApprovals, Question } from "./approvals.ts";
import { type BrowserTab, currentUrl } from "./tabs.ts";

const MAX_TEXT = 2_000;
/**
 * How many dialogs a document may open after each press in it. Further ones are answered with no, one by one, so that
 * its scripts go on. The question before leaving is always shown: its answer decides whether the person gets away.
 */
const MAX_PER_PRESS = 10;
/** Slows down a page that asks without end. */
const REFUSAL_MS = 10;
const UNSEEN = " (without the person, as the page has asked too often)";
const MAX_TOLD = 20;
const MAX_TOLD_TEXT = 500;
const LEAVING = {
  title: "Leave this page?",
  message: "What you have entered there may be lost.",
  detail: "",
  approveLabel: "Leave",
  denyLabel: "Stay",
};
const asked = new WeakMap<BrowserTab, { since: string; count: number }>();

/** Shows a dialog. Returns whether the person has said yes. */
export async function answerDialog(
  tab: BrowserTab,
  dialog: PageDialog,
  approvals: BrowserApprovals,
): Promise<boolean> {
  const card = cardOf(tab, dialog);
  const tell = (allowed: boolean, how = "") => {
    const says = shortened(card.detail || card.title, MAX_TOLD_TEXT);
    const answer = `${allowed ? card.approveLabel : (card.denyLabel ?? card.approveLabel)}${how}`;
    tab.dialogs = [...tab.dialogs, { says, answer }].slice(-MAX_TOLD);
  };
  if (dialog.kind !== "beforeunload" && isTooMany(tab)) {
    await sleep(REFUSAL_MS);
    tell(false, UNSEEN);
    dialog.answer(false);
    return false;
  }
  const { allowed, text } = await approvals.ask({ tabId: tab.tabId, isPatient: true, ...card });
  tell(allowed);
  dialog.answer(allowed, dialog.kind === "prompt" ? text : undefined);
  return allowed;
}

/** Counts one more dialog of the page. */
function isTooMany(tab: BrowserTab): boolean {
  const { page } = tab;
  const since = `${page?.mainFrame.documentId} ${page?.presses}`;
  const before = asked.get(tab);
  const count = before?.since === since ? before.count + 1 : 1;
  asked.set(tab, { since, count });
  return count > MAX_PER_PRESS;
}

/** Asks before the tab closes. */
export async function mayLeave(tab: BrowserTab, approvals: BrowserApprovals): Promise<boolean> {
  const { allowed } = await approvals.ask({ tabId: tab.tabId, ...LEAVING });
  return allowed;
}

/** Asks before a reload that would send a form again. */
export async function maySendAgain(tab: BrowserTab, approvals: BrowserApprovals): Promise<boolean> {
  const { allowed } = await approvals.ask({
    tabId: tab.tabId,
    title: "Send the form again?",
    message:
      "This page is the answer to a form. Loading it again sends the form again: an order, for instance.",
    detail: "",
    approveLabel: "Send again",
    denyLabel: "Cancel",
  });
  return allowed;
}

function cardOf(tab: BrowserTab, { kind, message, defaultText }: PageDialog): Omit<Question, "tabId"> {
  const detail = shortened(message, MAX_TEXT);
  const card = { title: `${originOf(currentUrl(tab))} says`, message: "", detail, approveLabel: "OK" };
  switch (kind) {
    case "alert":
      return { ...card, denyLabel: null };
    case "confirm":
      return { ...card, denyLabel: "Cancel" };
    case "prompt":
      return { ...card, denyLabel: "Cancel", defaultText: defaultText.slice(0, MAX_TEXT) };
    case "beforeunload":
      return LEAVING;
  }
}
