/*
 * Plays both asker and person against real `BrowserTabs`, with one tab that has no page. A test
 * starts a question without awaiting it, settles it by an answer, an abort or a withdrawal, and
 * then awaits the promise. The helpers read variables that `beforeEach` replaces, so no question
 * carries over into the next test.
 */
import { beforeEach, expect, it } from "vitest";
import { BrowserApprovals } from "./approvals.ts";
import { type BrowserTab, BrowserTabs } from "./tabs.ts";

let tabs: BrowserTabs;
let tab: BrowserTab;
let isOnScreen: boolean;
let approvals: BrowserApprovals;

beforeEach(() => {
  tabs = new BrowserTabs(() => {});
  tab = tabs.add("one", { page: undefined, url: "https://shop.test/" });
  isOnScreen = true;
  approvals = new BrowserApprovals(tabs, () => isOnScreen);
});

const confirm = (signal?: AbortSignal) =>
  approvals.confirm({ tabId: tab.tabId, title: "Allow?", message: "", detail: "", signal });
const answer = (allowed: boolean) => approvals.answer(tab, tab.approval?.id, allowed);

it("is a yes only of the person who sees the tab, to the question that is there", async () => {
  const asked = confirm();
  // The card is there without an await, because `confirm` and `ask` run synchronously up to the
  // point where the tab is updated.
  expect(tab.approval).toMatchObject({ title: "Allow?", approveLabel: "Allow once" });
  expect(approvals.answer(tab, "another", true)).toBe(false);
  // Only one question waits at a time, so the second is refused at once.
  expect(await confirm()).toBe(false);
  expect(answer(true)).toBe(true);
  expect(await asked).toBe(true);
  expect(tab.approval).toBeNull();
  expect(answer(true)).toBe(false);
});

it("comes after the one before if it is patient, and goes with that when the page goes", async () => {
  const questions = ["Click?", "Stay signed in?", "Log out?"].map((title) =>
    approvals.ask({ tabId: tab.tabId, title, message: "", detail: "", isPatient: true }),
  );
  answer(false);
  // Polls because the next question appears only after the answered one has settled and its
  // waiting loop has resumed.
  await expect.poll(() => tab.approval?.title).toBe("Stay signed in?");
  answer(true);
  await expect.poll(() => tab.approval?.title).toBe("Log out?");
  // This one still waits behind "Log out?". `withdraw` raises the tab's count, so it wakes to a no
  // and is never shown.
  questions.push(approvals.ask({ tabId: tab.tabId, title: "", message: "", detail: "", isPatient: true }));
  approvals.withdraw(tab);
  expect((await Promise.all(questions)).map(({ allowed }) => allowed)).toEqual([false, true, false, false]);
  expect(tab.approval).toBeNull();
});

const hide = () => {
  isOnScreen = false;
};
const endings: [string, () => unknown][] = [
  ["a no", () => answer(false)],
  ["a yes while the tab has gone out of sight", () => [hide(), answer(true)]],
  ["a yes in a tab that has become another conversation's", () => [tabs.adopt("one", "two"), answer(true)]],
  ["the end of its tab", () => [tabs.remove(tab), approvals.withdraw(tab)]],
];
it.each(endings)("is refused by %s", async (_, end) => {
  const asked = confirm();
  end();
  expect(await asked).toBe(false);
  expect(tab.approval).toBeNull();
});

it("waits in a tab out of sight, and ends when nobody waits for the answer any more", async () => {
  // A signal that is already aborted gets a no before any card is shown.
  expect(await confirm(AbortSignal.abort())).toBe(false);
  const caller = new AbortController();
  const asked = confirm(caller.signal);
  caller.abort();
  expect(await asked).toBe(false);
  expect(tab.approval).toBeNull();
  isOnScreen = false;
  // Asking doesn't look at the screen. Only the moment after the answer counts, and by then the
  // tab is visible.
  const unseen = confirm();
  expect(tab.approval).not.toBeNull();
  isOnScreen = true;
  answer(true);
  expect(await unseen).toBe(true);
});
