// The operations that the agent can ask of the browser, and the arguments of each.
import { sleep, withDeadline } from "@tidewell/base/deadline.ts";
import { asText, nonBlank } from "@tidewell/base/values.ts";
import type { BrowserApproval, BrowserTabTask, BrowserTask } from "@tidewell/types";
import { type Frame, type Page, SHELL_WORLD } from "../../shell/index.ts";
import { AddressRefused, originOf, webAddress } from "../addresses.ts";
import { type BrowserTab, currentUrl, holdsEntries } from "../tabs.ts";
import type { ElementRef, ElementRefs } from "./element-ref.ts";
import { TaskFailure, UNTRUSTED } from "./failure.ts";
import {
  assertHolds,
  assertSameKeyboard,
  click,
  findAgain,
  findKeyboard,
  locate,
  pressFor,
  type,
  untilCalm,
} from "./hands.ts";
import { keyPress, pastes } from "./keys.ts";
import { type Answer, describe, observeNow } from "./looking.ts";
import { findNow } from "./neighbours.ts";
import { observe as look } from "./observation.ts";
import { CROSSING_ROW } from "./outline.ts";
import { folded } from "./outline-lines.ts";
import { shortened } from "./piece.ts";
import type { TabTask, Task } from "./task.ts";

export const TASKS: ReadonlyMap<string, (task: Task) => Promise<Answer>> = new Map(
  Object.entries({ tabs: listTabs, open, close } satisfies Record<BrowserTask, unknown>),
);

export interface TabOperation {
  /** What the person reads while the operation runs. */
  label: string;
  /** Works only in a tab that the person has before them when it begins. */
  needsPerson?: boolean;
  /** Fails for a suspended tab instead of bringing it back. */
  needsLive?: boolean;
  /** Leaves the present page without looking at it. */
  leaves?: boolean;
  run(task: TabTask): Promise<unknown>;
}

export const TAB_TASKS: ReadonlyMap<string, TabOperation> = new Map(
  Object.entries({
    navigate: { label: "Going to another page", leaves: true, run: succeeding(navigate) },
    observe: { label: "Reading the page", run: succeeding(observe) },
    click: { label: "Clicking", run: succeeding(clickElement) },
    type: { label: "Typing", run: succeeding(typeText) },
    press: { label: "Pressing a key", run: succeeding(pressKey) },
    site_tools: { label: "Reading the site's tools", needsLive: true, run: listSiteTools },
    site_tool: { label: "Using a tool of the site", needsLive: true, needsPerson: true, run: runSiteTool },
  } satisfies Record<BrowserTabTask, TabOperation>),
);

const MAX_NAME = 200;
/** Longest wait for a page. One that is still loading can be read all the same. */
const LOAD_MS = 10_000;
const CLOSING_MS = 500;
/** Longest wait for what a site saves only once it can't be undone any more, and how often to look. */
const [SAVING_MS, SAVED_AGAIN_MS] = [6_000, 1_000];
const WRITTEN_AGAIN_MS = 100;
const NO_ROW = "Rows lie across this column: say in `row` at which one to click. Nothing was done.";
const STAYED = "The person chose to stay on the page, which may hold unsaved work.";
const LET_GO = "Something there may not have been saved. The person was asked, and has let the tab close.";
const PARTINGS = {
  leave: { title: "Leave this page?", approveLabel: "Leave", denyLabel: "Stay" },
  close: { title: "Close this tab?", approveLabel: "Close", denyLabel: "Keep" },
};
const WRITING = "The person is writing in this tab. Open another one.";

function succeeding(run: (task: TabTask) => Promise<Answer>): TabOperation["run"] {
  return async (task) => ({ ok: true, ...(await run(task)) });
}

async function listTabs({ host, sessionId }: Task): Promise<Answer> {
  const front = host.tabs.active(sessionId);
  const tabs = host.tabs.ownedBy(sessionId).map((tab) => ({
    tabId: tab.tabId,
    title: tab.title,
    url: tab.url,
    isActive: tab === front,
    isSuspended: tab.page === undefined,
  }));
  return { tabs, trust: UNTRUSTED };
}

async function open(task: Task): Promise<Answer> {
  const { host, sessionId, args, signal } = task;
  const url = await allowedAddress(task, args.url);
  const front = host.tabs.active(sessionId);
  const behind = front && host.isInHand(front) ? front : undefined;
  const tab = await host.pages.open(sessionId, url, { isUnasked: true, behind });
  // Close the tab if the task has ended meanwhile: it would stay behind empty.
  if (signal.aborted) await host.pages.close(tab);
  task.dispatched();
  host.opened(tab);
  const inTab = await task.inTab(tab);
  await load(inTab, () => host.pages.load(tab, url, signal));
  // Take the tab's present page: the one before is replaced if it hangs.
  return { tabId: tab.tabId, ...(await observeNow({ ...inTab, page: tab.page ?? inTab.page })) };
}

async function navigate(task: TabTask): Promise<Answer> {
  const { host, tab, page, args, signal } = task;
  await leaveField(task, tab);
  if (args.to === undefined) {
    const url = await allowedAddress(task, args.url);
    const isStep = url.includes("#") && withoutHash(url) === withoutHash(currentUrl(tab));
    await askBeforeLeaving(task, !isStep && !(await untilSaved(task, tab)));
    task.dispatched();
    await host.pages.replaceHanging(tab, signal);
    const now = { ...task, page: tab.page ?? page };
    await load(now, () => host.pages.load(tab, url, signal));
    return observeNow(now);
  }
  const steps = { back: -1, forward: 1, reload: 0 }[String(args.to)];
  if (steps === undefined) throw new TaskFailure("invalid_request", '`to` is "back", "forward" or "reload".');
  if (steps === 0 && page.isFormAnswer)
    throw new TaskFailure(
      "invalid_request",
      "To reload this page is to send its form again. Nothing was done.",
    );
  const { canGoBack, canGoForward } = await page.history();
  if ((steps < 0 && !canGoBack) || (steps > 0 && !canGoForward))
    throw new TaskFailure("invalid_request", `There is no page to go ${String(args.to)} to.`);
  const isStep = steps !== 0 && (await staysInDocument(page, steps));
  await askBeforeLeaving(task, !isStep && (await host.pages.asksToStay(tab, false)));
  task.dispatched();
  await load(task, async () => {
    const [arrived, loaded] = [page.next("navigated"), page.next("loaded")];
    if (steps === 0) await page.reload();
    else await page.go(steps);
    // A step within the document loads nothing.
    if (!(await arrived).inPlace) await loaded;
  });
  return observeNow(task);
}

/** Asks the person before what they have entered in the tab may be lost, unless the site asks them itself. */
async function askBeforeLeaving(task: TabTask, siteAsks: boolean): Promise<void> {
  await untilWritten(task, task.tab);
  if (!siteAsks && holdsEntries(task.tab)) await letGo(task, task.tab, "leave");
}

/** Whether a step back or forward leads to another state of the same document, of which no site is warned. */
function staysInDocument(page: Page, offset: number): Promise<boolean> {
  const entry = `navigation.entries()[navigation.currentEntry.index + ${offset}]`;
  const ask = () =>
    page.runInFrame(page.mainFrame, `${entry}?.sameDocument === true`, { world: SHELL_WORLD });
  return withDeadline(CLOSING_MS, ask).then(Boolean, () => false);
}

function withoutHash(url: string): string {
  return url.replace(/#.*/s, "");
}

async function observe(task: TabTask): Promise<Answer> {
  const from = Math.trunc(Number(task.args.from) || 0);
  const known = task.host.observations.get(task.tab.tabId);
  // Further pieces come from the same observation, as long as that holds.
  if (from > 0 && known?.page === task.page) return describe(task, known);
  return observeNow(task);
}

async function clickElement(task: TabTask): Promise<Answer> {
  const { page, tab, args } = task;
  const ref = await elementNow(task);
  const place = await locate(page, ref, true).catch((error) => {
    const roles = [...elementOf(task, args.ref).seen.values()].map(({ role }) => role);
    const isColumn = /cell$/.test(ref.role) && roles.includes(CROSSING_ROW) && args.row === undefined;
    throw isColumn ? new TaskFailure("not_usable", NO_ROW) : error;
  });
  await task.confirm({
    title: "Allow this click?",
    message: `Click ${ref.name ? "this" : `a ${ref.role} without a name`} on ${siteOf(tab, ref.frame)}?`,
    ...calledBySite("this", ref),
    detail: "",
  });
  const now = await elementNow(task);
  const answer = await act(task, () => click(page, now, place, task.signal));
  return { clicked: shortened(folded(ref.name), MAX_NAME), ...answer };
}

async function typeText(task: TabTask): Promise<Answer> {
  const { page, tab, args } = task;
  if (typeof args.text !== "string") throw new TaskFailure("invalid_request", "`text` is missing.");
  const ref = await elementNow(task);
  const text = typeable(args.text);
  const part = typeable(asText(args.replaces));
  const place = await locate(page, ref, true);
  if (part) await assertHolds(page, ref, part);
  const site = siteOf(tab, ref.frame);
  // On one line, as the site could write a "Then" of its own.
  const before = part || shortened(folded(ref.holds), MAX_NAME);
  await task.confirm({
    title: args.submit === true ? "Allow this text, and Enter after it?" : "Allow this text?",
    message: part
      ? `Change this part of the text in a field on ${site}?`
      : `${before ? "Replace the text in" : "Type this text into"} a field on ${site}?`,
    ...calledBySite("the field", ref),
    detail: before ? `Now: ${before}\nThen: ${text}` : text,
  });
  const now = await elementNow(task);
  if (!part && now.holds !== ref.holds) throw new TaskFailure("stale_observation");
  await findAgain(page, now, place);
  const after = args.submit === true ? (keyPress("Enter") ?? []) : [];
  const answer = await act(task, () => type(page, now, { text, part }, after));
  return { ...(now.isSecret && { isSecret: true }), ...answer };
}

async function pressKey(task: TabTask): Promise<Answer> {
  const { page, tab, args } = task;
  const keys = typeof args.key === "string" ? keyPress(args.key) : undefined;
  if (!keys) throw new TaskFailure("invalid_request", '`key` is a key such as "Enter" or "Control+A".');
  const keyboard = await findKeyboard(page);
  // What was copied last, in whatever tab and by whomever. The page gets it only after the yes.
  const pasted = pastes(keys) ? await page.clipboard.take() : undefined;
  const text = pasted?.texts["text/plain"];
  const what = text ? "the text below" : "what was copied last";
  await task.confirm({
    title: "Allow this key?",
    message: `Press “${args.key}” on ${siteOf(tab, keyboard.frame)}${pasted ? `, which pastes ${what}` : ""}?`,
    ...calledBySite(keyboard.isField ? "the field" : "this", keyboard),
    detail: text ?? "",
  });
  await assertSameKeyboard(page, keyboard);
  return act(task, () => pressFor(page, keyboard, keys, pasted));
}

async function close(task: Task): Promise<Answer> {
  const { host, claimTab, args, dispatched } = task;
  if (args.tabId === undefined) throw new TaskFailure("invalid_request", "`tabId` is missing.");
  const tab = claimTab();
  await leaveField(task, tab);
  const isSaved = await untilSaved(task, tab);
  await untilWritten(task, tab);
  const isUnsaved = !isSaved || holdsEntries(tab);
  if (isUnsaved) await letGo(task, tab, "close");
  dispatched();
  await host.pages.close(tab);
  return isUnsaved ? { note: LET_GO } : {};
}

/** Asks the person whether the document may go. After a yes, what they have entered there counts no more. */
async function letGo({ confirmIn }: Task, tab: BrowserTab, wish: "leave" | "close"): Promise<void> {
  const message = `The agent wants to ${wish} it. What isn't saved on ${originOf(currentUrl(tab))} may be lost.`;
  await confirmIn(tab, { ...PARTINGS[wish], message, detail: "" }).catch((error) => {
    throw error.code === "denied" ? new TaskFailure("denied", STAYED) : error;
  });
  tab.entries.clear();
}

/** Leaves the field in which the agent has written last, as many a site saves a text only then. */
async function leaveField(task: Task, tab: BrowserTab): Promise<void> {
  await untilWritten(task, tab);
  if ((await task.host.pages.leaveField(tab)) && tab.page) await untilCalm(tab.page, task.signal);
}

/**
 * Waits while the site would ask before its page goes: many send a change only when the time to undo it is over. Returns
 * false if the site goes on asking.
 */
async function untilSaved({ host, signal }: Task, tab: BrowserTab): Promise<boolean> {
  const end = performance.now() + SAVING_MS;
  while (await host.pages.asksToStay(tab, false)) {
    if (signal.aborted || performance.now() > end) return false;
    await sleep(SAVED_AGAIN_MS);
  }
  return true;
}

/** Waits while the person is writing in the tab, as their next keys would reach whatever comes there. */
async function untilWritten({ host, signal }: Task, tab: BrowserTab): Promise<void> {
  const end = performance.now() + SAVING_MS;
  while (host.isWriting(tab) && !signal.aborted) {
    if (performance.now() > end) throw new TaskFailure("busy", WRITING);
    await sleep(WRITTEN_AGAIN_MS);
  }
}

async function listSiteTools({ host, tab, sessionId, args }: TabTask): Promise<unknown> {
  return host.pageTools.listTools({ ...args, tabId: tab.tabId, sessionId });
}

async function runSiteTool({ host, tab, sessionId, args, signal, dispatched }: TabTask): Promise<unknown> {
  host.forget(tab);
  dispatched();
  return host.pageTools.executeTool({ ...args, tabId: tab.tabId, sessionId }, { signal });
}

async function act(task: TabTask, action: () => Promise<void>): Promise<Answer> {
  const { host, tab } = task;
  const before = { download: tab.download, tabs: new Set(host.tabs.all) };
  task.dispatched();
  try {
    await action();
  } catch (error) {
    // Every other failure is thrown before any input reaches the page.
    if (error instanceof TaskFailure && error.code !== "partly_done") task.dispatched(false);
    if (error instanceof TaskFailure || !(await hasClosed(task))) throw error;
  }
  const answer = await observeNow(task).catch(async (error) => {
    if (!(await hasClosed(task))) throw error;
    return closedTab(task);
  });
  // Name a download and a new tab: the page shows neither, and would look as if nothing had happened.
  const download = tab.download !== before.download && tab.download;
  const opened = host.tabs.all.find((one) => one.opener === tab && !before.tabs.has(one));
  return { ...(download && { download }), ...(opened && { openedTabId: opened.tabId }), ...answer };
}

/** Tells whether the page has closed. A closing page refuses commands a moment before its end is known. */
async function hasClosed({ page, signal }: TabTask): Promise<boolean> {
  signal.throwIfAborted();
  if (!page.destroyed) await Promise.race([page.next("destroyed"), sleep(CLOSING_MS)]);
  return page.destroyed;
}

/** Answers for an action that has closed its own tab, as in a window that a site opens for one choice. */
function closedTab({ host, tab, sessionId }: TabTask): Answer {
  const front = host.tabs.active(sessionId);
  return {
    closedTabId: tab.tabId,
    nowInFront: front ? { tabId: front.tabId, title: front.title, url: front.url } : null,
    trust: UNTRUSTED,
  };
}

/**
 * Waits for a page to load, and fails when the browser could not get it. Stopping the agent also ends the wait for a
 * site that doesn't answer.
 */
async function load(task: TabTask, start: () => Promise<unknown>): Promise<void> {
  const { host, tab, page, signal } = task;
  const committed = page.next("navigated");
  const stop = () => void host.pages.stopWaiting(tab).catch(() => {});
  signal.addEventListener("abort", stop, { once: true });
  const limit = committed.then(() => new Promise((resolve) => setTimeout(resolve, LOAD_MS).unref()));
  const loaded = start().catch((error) => {
    if (error instanceof TaskFailure) throw error;
    // A load that became a download, or went on to another page, is no failure.
    const [, reason] = /^(net::\w+)/.exec(String(error?.message)) ?? [];
    if (reason && reason !== "net::ERR_ABORTED") {
      throw new TaskFailure("load_failed", `The page could not be loaded (${reason}).`);
    }
  });
  let off = () => {};
  const stayed = new Promise<never>((_, reject) => {
    off = host.pages.on("stayed", (one) => {
      if (one !== tab) return;
      task.dispatched(false);
      tab.dialogs.pop();
      reject(new TaskFailure("denied", STAYED));
    });
  });
  await Promise.race([loaded, limit, stayed]).finally(() => {
    off();
    signal.removeEventListener("abort", stop);
  });
  signal.throwIfAborted();
}

async function allowedAddress({ host }: Task, value: unknown): Promise<string> {
  const text = nonBlank(value);
  if (!text) throw new TaskFailure("invalid_request", "`url` is missing.");
  try {
    const url = webAddress(text);
    if (!(await host.isAllowed(url))) throw new TaskFailure("website_blocked");
    return url;
  } catch (error) {
    throw error instanceof AddressRefused ? new TaskFailure("invalid_request", error.message) : error;
  }
}

/** Returns an element as the agent saw it. Fails if that observation no longer holds. */
function elementOf(
  { host, tab, page, args }: TabTask,
  name: unknown,
): { ref: ElementRef; seen: ElementRefs } {
  const observation = host.observations.get(tab.tabId);
  if (!observation || observation.id !== args.observation || observation.page !== page) {
    throw new TaskFailure("stale_observation");
  }
  const ref = observation.refs.get(String(name));
  if (!ref) throw new TaskFailure("unknown_element");
  return { ref, seen: observation.refs };
}

/**
 * Finds an element in the present page. The agent may have thought for long, and sites reuse elements for something
 * else.
 */
async function elementNow(task: TabTask): Promise<ElementRef> {
  const { ref, row } = task.args;
  const wanted = (row === undefined ? [ref] : [ref, row]).map((name) => elementOf(task, name));
  const { refs } = await look(task.page);
  const [now, rowNow] = wanted.map((one) => findNow(one.ref, one.seen, refs));
  if (!now || (wanted.length > 1 && !rowNow)) throw new TaskFailure("stale_observation");
  return rowNow ? { ...now, name: `${now.name}, ${rowNow.name}`, row: rowNow.element } : now;
}

function calledBySite(
  what: "this" | "the field",
  { name, reads, beside }: { name: string; reads?: string; beside?: string },
): Pick<BrowserApproval, "calledBySite" | "besideIt"> {
  const whole = [shortened(name, MAX_NAME), reads && `(${reads})`].filter(Boolean).join(" ");
  return {
    ...(whole && { calledBySite: { what, name: whole } }),
    ...(beside && { besideIt: beside }),
  };
}

/** Names the site of a frame, and the site around it if that is another one. */
function siteOf(tab: BrowserTab, frame: Frame): string {
  const site = originOf(currentUrl(tab));
  // A document without an address belongs to the one that holds it.
  let owner = frame;
  while (owner.parent && owner.origin === "null") owner = owner.parent;
  const isOwn = !owner.parent || owner.origin === site;
  return isOwn ? site : `${owner.origin}, which is part of ${site}`;
}

/** Keeps what can be typed as text and read on a card. Of the control characters, only line breaks and tabs stay. */
function typeable(text: string): string {
  return text.replace(/\r\n?/g, "\n").replace(/[\u0000-\u0008\u000b-\u001f\u007f-\u009f]/g, "");
}
