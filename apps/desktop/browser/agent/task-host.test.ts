/*
 * Runs browser operations through a task host with real tabs, control and approvals, over a page
 * and a site tool that don't answer by themselves. What ends an operation is then a refusal, a
 * pause, the person's answer or the time limit, and the tests check which of these it is. The
 * host's callbacks read the variables below at each call, so a test steers it by assigning them.
 * Tabs, control, approvals and host are made anew for each test, but writingIn and isLeaving are
 * not, so a test that sets them must put them back. Tests about time use fake timers, which they
 * have to move on themselves.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { Emitter } from "../../shell/emitter.ts";
import type { Page, PageEvents } from "../../shell/page.ts";
import { BrowserApprovals } from "../approvals.ts";
import { NO_PAGE_TOOLS } from "../page-tools.ts";
import { type BrowserTab, BrowserTabs } from "../tabs.ts";
import { AgentControl } from "./control.ts";
import { type BrowserTaskHost, createBrowserTaskHost, MAX_OPERATION_MS } from "./task-host.ts";

let tabs: BrowserTabs;
let control: AgentControl;
let approvals: BrowserApprovals;
let host: BrowserTaskHost;
let tab: BrowserTab;
let front: BrowserTab | undefined;
/**
 * Answers both isWriting and isInHand, so the tests don't tell these two apart.
 */
let writingIn: BrowserTab | undefined;
let isLeaving = false;
let isAllowed: (url: string) => Promise<boolean>;
const loaded = vi.fn(async () => {});
const stopWaiting = vi.fn(async () => {});
const opened = vi.fn();
/**
 * The requests that have reached the site tool. Its length tells a test that a call is under way,
 * or that none was let through.
 */
const calls: unknown[] = [];

beforeEach(() => {
  tabs = new BrowserTabs(() => {});
  control = new AgentControl(() => {});
  // Compares at the time of the call, so that a later change of front counts.
  approvals = new BrowserApprovals(tabs, (one) => one === front);
  host = createBrowserTaskHost({
    tabs,
    control,
    approvals,
    pages: {
      // The tests add their tabs to the list directly, so no operation here may open one.
      open: () => Promise.reject(new Error("not here")),
      load: loaded,
      restore: async () => {},
      asksToStay: async () => false,
      leaveField: async () => false,
      replaceHanging: async () => false,
      isLeaving: () => isLeaving,
      stopWaiting,
      close: async (one) => tabs.remove(one),
      on: () => () => {},
    },
    pageTools: {
      ...NO_PAGE_TOOLS,
      // Answers at once, which makes "site_tools" an operation that can finish while the page
      // hangs.
      listTools: async (request) => request,
      executeTool: (request, { signal }) => {
        calls.push(request);
        // There is no way to resolve this. The tool holds its tab until the signal is aborted, and
        // then fails with the reason of the abort.
        return new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
      },
    },
    // Wrapped, because isAllowed is assigned after the host has been made and again by a test.
    // Passed directly, the host would keep the value from before.
    isAllowed: (url) => isAllowed(url),
    isOnScreen: (one) => one === front,
    isWriting: (one) => one === writingIn,
    isInHand: (one) => one === writingIn,
    opened,
  });
  tab = tabs.add("one", { page: new HangingPage(), url: "https://shop.test/" });
  front = tab;
  isAllowed = async (url) => !url.includes("blocked");
  // The mock and the list outlive a test, while some tests check that nothing was called.
  loaded.mockClear();
  calls.length = 0;
});

/**
 * Promise<never> fits every return type, so one function can serve for all methods of the page.
 */
const never = () => new Promise<never>(() => {});

/** A page that never answers anything. */
class HangingPage extends Emitter<PageEvents> implements Page {
  id = "";
  url = "";
  title = "";
  isLoading = false;
  waitsForDataMs = Infinity;
  awaitsAnswer = false;
  isFormAnswer = false;
  hasBadCertificate = false;
  presses = 0;
  destroyed = false;
  zoom = 1;
  frames = [];
  mainFrame = {
    id: "",
    url: "",
    origin: "null",
    parent: undefined,
    children: [],
    detached: false,
    documentId: "",
  };
  input = {
    pointer: { x: 0, y: 0 },
    mouse: never,
    click: never,
    key: never,
    text: never,
    compose: never,
    edit: never,
  };
  clipboard = { last: undefined, take: never, paste: never };
  setScript = () => {};
  load = never;
  reload = never;
  stop = never;
  history = never;
  go = never;
  run = never;
  runInFrame = never;
  tell = never;
  findElements = never;
  setZoom = never;
  setSize = never;
  setInUse = () => {};
  startScreencast = never;
  stopScreencast = never;
  resource = never;
  send = never;
  sendInFrame = never;
  bringToFront = never;
  close = never;
}

/**
 * A page that answers just enough for a key press to get as far as its question: it lists its main
 * frame, and tell gives an element without a name. Everything else still hangs.
 */
function pageWithKeyboard(): Page {
  const page = new HangingPage();
  return Object.assign(page, { frames: [page.mainFrame], tell: async () => ({ name: "" }) });
}

/**
 * Object() turns an empty result into an object, so that reading a field gives undefined and
 * doesn't throw. An undefined sessionId becomes "one" by the default, so a missing conversation
 * has to be tested with another value, such as a blank string.
 */
const run = async (operation: string, args: object = {}, sessionId: unknown = "one", signal?: AbortSignal) =>
  Object(await host.run({ sessionId, operation, args }, { signal }));

describe("the agent's door", () => {
  it("checks conversation, person, tab, address and whether the tab is free, in this order", async () => {
    const refused = async (sessionId?: unknown) =>
      (await run("site_tool", { tabId: tab.tabId }, sessionId)).code;
    // All obstacles are set up first and then lifted one by one. Each refusal therefore shows
    // which check comes before those that would refuse as well.
    tabs.update(tab, { url: "https://blocked.test/" });
    control.setEnabled(false, []);
    expect(await refused(" ")).toBe("missing_session");
    control.pause("one");
    control.pause("two");
    expect(await refused()).toBe("browser_disabled");
    control.setEnabled(true, []);
    expect(await refused()).toBe("paused");
    expect(opened).toHaveBeenCalledWith(tab);
    control.resume("one");
    control.resume("two");
    const { page } = tab;
    // Conversation "two" asks for a tab of "one" that also has no page. The missing page is told
    // first, and the wrong owner once the page is back.
    tabs.update(tab, { page: undefined });
    expect(await refused("two")).toBe("tab_closed");
    tabs.update(tab, { page });
    expect(await refused("two")).toBe("wrong_conversation");
    expect(await refused()).toBe("website_blocked");
    tabs.update(tab, { url: "https://shop.test/" });
    // Not awaited: the tool hangs and keeps the tab taken, which the next call runs into.
    const first = run("site_tool");
    await expect.poll(() => calls.length).toBe(1);
    expect(await refused()).toBe("busy");
    // Pausing aborts the signal of the tool. Its request had already gone out, so the answer must
    // say that the site may have changed and that a plain retry isn't safe.
    control.pause("one");
    expect(await first).toEqual({
      ok: false,
      code: "paused",
      error: expect.any(String),
      dispatched: true,
      mayHaveChangedState: true,
      retrySafe: false,
      next: "observe_before_retry",
      trust: "untrusted-site-content",
    });
  });

  it("shows no conversation the tabs of another", async () => {
    tabs.add("two", { page: new HangingPage(), url: "https://secret.test/" });
    // Searches the whole answer as text, so that the address would be found in whatever field it
    // stood.
    expect(JSON.stringify(await run("tabs"))).not.toContain("secret");
    const [other] = tabs.ownedBy("two");
    for (const operation of ["observe", "navigate", "click", "close", "site_tools"]) {
      expect(await run(operation, { tabId: other?.tabId })).toMatchObject({ code: "wrong_conversation" });
    }
    // One of the operations was "close", and the tab must have outlived it.
    expect(tabs.ownedBy("two")).toHaveLength(1);
  });

  it("does nothing that wants a yes where the person can't see it", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    front = undefined;
    const asked = run("site_tool");
    // The host gives the person some time to come to the tab, which has to pass before it refuses.
    await vi.advanceTimersByTimeAsync(5_000);
    expect(await asked).toMatchObject({ code: "needs_attention" });
    expect(calls).toEqual([]);
  });

  it("comes with its question once the person has stopped writing, and has answered the one before", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    tabs.update(tab, { page: pageWithKeyboard() });
    const other = tabs.add("one", { page: pageWithKeyboard(), url: "https://shop.test/" });
    // Asks for a key press in the tab and tells which tab is active a second later. The press
    // isn't awaited, since it waits for the person.
    const frontAfterAsking = async ({ tabId }: BrowserTab) => {
      void run("press", { key: "Enter", tabId });
      await vi.advanceTimersByTimeAsync(1_000);
      return tabs.active("one");
    };
    front = undefined;
    writingIn = other;
    // The tab added last is the active one, and the person writes in it. The question for the
    // first tab must not take its place, not even after a further minute.
    expect(await frontAfterAsking(tab)).toBe(other);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(tabs.active("one")).toBe(other);
    writingIn = undefined;
    await vi.advanceTimersByTimeAsync(1_000);
    expect(tabs.active("one")).toBe(tab);
    // Now the first tab has an open question, so the second has to wait although nobody is
    // writing.
    expect(await frontAfterAsking(other)).toBe(tab);
    approvals.withdraw(tab);
    await vi.advanceTimersByTimeAsync(1_000);
    expect(tabs.active("one")).toBe(other);
    // Ends the last question, so that no press is left waiting when the test is over.
    approvals.withdraw(other);
  });

  it("takes no key from a person who writes in its own tab", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    tabs.update(tab, { page: pageWithKeyboard() });
    writingIn = tab;
    const pressing = run("press", { key: "Enter" });
    // Twice the time limit passes without a question and without a timeout: waiting for the person
    // to stop writing doesn't use up the operation's time.
    await vi.advanceTimersByTimeAsync(2 * MAX_OPERATION_MS);
    expect(tab.approval).toBeNull();
    writingIn = undefined;
    await vi.advanceTimersByTimeAsync(1_000);
    // The id can be read no earlier, since the question comes up after the writing has ended.
    approvals.answer(tab, tab.approval?.id, false);
    expect(await pressing).toMatchObject({ code: "denied" });
  });

  it("tells that a site still works on what it was sent, and lets it", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    isLeaving = true;
    onTestFinished(() => {
      isLeaving = false;
    });
    const reading = run("observe");
    // The page hangs as in the test of the time limit, but because it is leaving for an answer of
    // the site, the limit brings a result with a note and no "timeout". The wait of the page
    // itself isn't cut off.
    await vi.advanceTimersByTimeAsync(MAX_OPERATION_MS);
    expect(await reading).toMatchObject({ ok: true, note: expect.stringContaining("not answered yet") });
    expect(stopWaiting).not.toHaveBeenCalled();
  });

  it("never puts a tab in front that has closed while its turn was awaited", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    writingIn = tabs.add("one", { page: new HangingPage(), url: "https://shop.test/" });
    front = writingIn;
    void run("site_tool", { tabId: tab.tabId });
    await vi.advanceTimersByTimeAsync(1_000);
    // The operation is still waiting for the person to stop writing in the other tab. Once they
    // do, it would be its turn to come to the front, but its tab is no longer there.
    tabs.remove(tab);
    writingIn = undefined;
    await vi.advanceTimersByTimeAsync(5_000);
    expect(tabs.active("one")).toBe(front);
  });

  it("gives an operation its time, which stands still while a question waits", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const slow = run("observe");
    await vi.advanceTimersByTimeAsync(MAX_OPERATION_MS + 1000);
    expect(await slow).toMatchObject({ code: "timeout", dispatched: false });
    // This question comes from no operation of the test. It is enough that one is open on the tab
    // for the clock to stand still.
    const asking = approvals.ask({ tabId: tab.tabId, title: "", message: "", detail: "" });
    let isOver = false;
    // Tells whether the operation has ended without awaiting it, which would block the test here.
    const waiting = run("observe").finally(() => {
      isOver = true;
    });
    // The same span ended the first observation. With the question open, it must not.
    await vi.advanceTimersByTimeAsync(MAX_OPERATION_MS + 1000);
    expect(isOver).toBe(false);
    approvals.answer(tab, tab.approval?.id, true);
    await asking;
    // A whole limit and a second more, so this is enough however much of its time the operation
    // had used before the question.
    await vi.advanceTimersByTimeAsync(MAX_OPERATION_MS + 1000);
    expect(await waiting).toMatchObject({ code: "timeout" });
  });

  it("waits for an answer as long as the person takes, and hears a no", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    tabs.update(tab, { page: pageWithKeyboard() });
    const asked = run("press", { key: "Enter" });
    // Three hours, far beyond the limit for an operation.
    await vi.advanceTimersByTimeAsync(3 * 60 * 60_000);
    approvals.answer(tab, tab.approval?.id, false);
    expect(await asked).toMatchObject({ code: "denied", error: "The person did not allow this." });
  });

  it("counts as at work while it thinks, and no longer than the conversation goes on", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    host.setRunning(["one"]);
    // This operation is over at once, so the minute that follows lies between two operations. The
    // tab still counts as at work, because the conversation is running.
    await run("site_tools");
    await vi.advanceTimersByTimeAsync(60_000);
    expect([tab.working !== null, host.isAtWork(tab)]).toEqual([true, true]);
    const next = tabs.add("one", { page: new HangingPage(), url: "https://shop.test/" });
    // Without a tabId this goes to the tab added last. A conversation works in one tab at a time,
    // so the first one is released.
    await run("site_tools");
    expect([tab.working, host.isAtWork(tab), host.isAtWork(next)]).toEqual([null, false, true]);
    host.setRunning([]);
    expect([next.working, host.isAtWork(next)]).toEqual([null, false]);
  });

  it("does nothing more once the person has taken over, whatever it still waited for", async () => {
    let allow = (_isAllowed: boolean) => {};
    isAllowed = () =>
      new Promise((resolve) => {
        // Keeps the address check open until the test decides, so the pause falls right into it.
        allow = resolve;
      });
    for (const operation of ["navigate", "observe"]) {
      const task = run(operation, { url: "https://next.test/" });
      control.pause("one");
      expect(await task).toMatchObject({ code: "paused", dispatched: false });
      control.resume("one");
      // The yes comes after the operation has already ended as paused. An operation that simply
      // went on would now load the page.
      allow(true);
      // Lets everything that follows from the late yes run first. Without this the checks below
      // would pass too early to prove anything.
      await new Promise(setImmediate);
      expect(host.isBusy(tab)).toBe(false);
      expect(loaded).not.toHaveBeenCalled();
    }
  });

  it("takes the browser from a conversation whose caller leaves", async () => {
    const caller = new AbortController();
    const task = run("site_tool", {}, "one", caller.signal);
    // The caller may leave only after the tool has its request, since the answer is expected to
    // say that it was dispatched.
    await expect.poll(() => calls.length).toBe(1);
    caller.abort();
    expect(await task).toMatchObject({ code: "paused", dispatched: true });
    expect(control.isPaused("one")).toBe(true);
    // Without a tab there is no button to give the browser back, so the conversation isn't paused.
    const early = new AbortController();
    // Aborted before the call, so the host gets no abort event later and has to look at the state
    // of the signal.
    early.abort();
    await run("tabs", {}, "two", early.signal);
    expect(control.isPaused("two")).toBe(false);
  });
});
