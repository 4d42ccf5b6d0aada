// Dialogs that a browser shows itself, for a site's scripts and before a form is sent again. Here each is a card in the
// app, like any other question.
import { sleep } from "@tidewell/base/deadline.ts";
import type { PageDialog } from "../shell/index.ts";
import { originOf } from "./addresses.ts";
import type { BrowserApprovals, Question } from "./approvals.ts";
import { type BrowserTab, currentUrl } from "./tabs.ts";

const MAX_TEXT = 2_000;
/** How many dialogs a document may open. Further ones are answered with no, one by one, so that its scripts go on. */
const MAX_PER_DOCUMENT = 10;
const SLOWER_MS = 10;
const MAX_TOLD = 5;
const LEAVING = {
  title: "Leave this page?",
  message: "What you have entered there may be lost.",
  detail: "",
  approveLabel: "Leave",
  denyLabel: "Stay",
};
const asked = new WeakMap<BrowserTab, { documentId: string; count: number }>();

/** Shows a dialog. Returns whether the person has said yes. */
export async function answerDialog(
  tab: BrowserTab,
  dialog: PageDialog,
  approvals: BrowserApprovals,
): Promise<boolean> {
  const documentId = tab.page?.mainFrame.documentId ?? "";
  const before = asked.get(tab);
  const count = before?.documentId === documentId ? before.count + 1 : 1;
  asked.set(tab, { documentId, count });
  if (count > MAX_PER_DOCUMENT) {
    await sleep(SLOWER_MS);
    dialog.answer(false);
    return false;
  }
  const card = cardOf(tab, dialog);
  const { allowed, text } = await approvals.ask({ tabId: tab.tabId, isPatient: true, ...card });
  const answer = String(allowed ? card.approveLabel : card.denyLabel);
  tab.dialogs = [...tab.dialogs, { says: card.detail || card.title, answer }].slice(-MAX_TOLD);
  dialog.answer(allowed, dialog.kind === "prompt" ? text : undefined);
  return allowed;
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
  const detail = message.length > MAX_TEXT ? `${message.slice(0, MAX_TEXT)}…` : message;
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
