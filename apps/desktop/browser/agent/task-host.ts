// The agent's only way to the browser. Every request is checked here first, in this order: its conversation, the
// person's consent, the tab, the address, and whether the tab is free.
import { sleep } from "@tidewell/base/deadline.ts";
import { ensurePlainObject, isRecord, nonBlank } from "@tidewell/base/values.ts";
import type { Page } from "../../shell/index.ts";
import type { BrowserApprovals } from "../approvals.ts";
import { type BrowserTab, currentUrl } from "../tabs.ts";
import type { AgentControl } from "./control.ts";
import { failureRecord, TaskFailure } from "./failure.ts";
import { type Observation, observe } from "./observation.ts";
import { TAB_TASKS, TASKS } from "./operations.ts";
import type { TabTask, Task, TaskQuestion, TaskSurroundings } from "./task.ts";

export const MAX_OPERATION_MS = 30_000;
const TICK_MS = 100;
/** Time for a tab to come before the person. */
const APPEAR_MS = 3_000;
/** How long a tab counts as at work after a task, until the window has told whether the conversation goes on. */
const LINGER_MS = 4_000;

export interface TaskHostNeeds extends Omit<TaskSurroundings, "observations" | "observe" | "forget"> {
  control: AgentControl;
  approvals: BrowserApprovals;
}

export interface BrowserTaskHost {
  /**
   * Runs a request. Returns a record for whatever was refused or went wrong, and fails only if the argument is no
   * request.
   */
  run(request: unknown, options?: { signal?: AbortSignal }): Promise<unknown>;
  isBusy(tab: BrowserTab): boolean;
  /** Whether an agent works in the tab, also while it thinks between two operations. */
  isAtWork(tab: BrowserTab): boolean;
  /** Takes the conversations that go on, as the window shows them. */
  setRunning(sessionIds: Iterable<string>): void;
  /** Drops the tab's observation, which no longer holds. */
  forget(tab: BrowserTab): void;
}

export function createBrowserTaskHost(needs: TaskHostNeeds): BrowserTaskHost {
  return new TaskHost(needs);
}

class TaskHost implements BrowserTaskHost {
  readonly #needs: TaskHostNeeds;
  readonly #surroundings: TaskSurroundings;
  readonly #observations = new Map<string, Observation>();
  readonly #busy = new Set<BrowserTab>();
  /** Tabs that wait until the person has a moment for them. */
  readonly #waiting = new Set<BrowserTab>();
  readonly #lingering = new Map<BrowserTab, NodeJS.Timeout>();
  #running: ReadonlySet<string> = new Set();
  /**
   * The tab that the agent has used last, by conversation. This tab counts as at work while the conversation goes on.
   */
  readonly #last = new Map<string, BrowserTab>();

  constructor(needs: TaskHostNeeds) {
    this.#needs = needs;
    this.#surroundings = {
      ...needs,
      observations: this.#observations,
      observe: (tab, page) => this.#observe(tab, page),
      forget: (tab) => this.forget(tab),
    };
  }

  isBusy(tab: BrowserTab): boolean {
    return this.#busy.has(tab);
  }

  isAtWork(tab: BrowserTab): boolean {
    const { ownerSessionId: owner } = tab;
    return this.#busy.has(tab) || (this.#running.has(owner) && this.#last.get(owner) === tab);
  }

  setRunning(sessionIds: Iterable<string>): void {
    const before = this.#running;
    this.#running = new Set(sessionIds);
    for (const id of before) {
      const last = this.#last.get(id);
      if (this.#running.has(id) || !last) continue;
      this.#last.delete(id);
      this.#endWorking(last);
      this.#leaveField(last);
    }
  }

  forget(tab: BrowserTab): void {
    this.#observations.delete(tab.tabId);
  }

  async run(request: unknown, { signal: caller }: { signal?: AbortSignal } = {}): Promise<unknown> {
    if (!isRecord(request)) throw new Error("A browser task is a record");
    const { control } = this.#needs;
    const sessionId = nonBlank(request.sessionId);
    if (!sessionId) return failureRecord(new TaskFailure("missing_session"), false);
    const { stop, end } = control.begin(sessionId);
    // Pause the agent if the caller has gone: nobody would get the result.
    const leave = () => control.pause(sessionId);
    caller?.addEventListener("abort", leave, { once: true });
    if (caller?.aborted) leave();
    const claimed = new Set<BrowserTab>();
    let dispatched = false;
    const task: Task = {
      host: this.#surroundings,
      sessionId,
      args: ensurePlainObject(request.args),
      signal: stop.signal,
      dispatched: (isDispatched = true) => {
        if (isDispatched) stop.signal.throwIfAborted();
        dispatched = isDispatched;
      },
      claimTab: () => this.#claim(task, this.#tabOf(task), claimed),
      inTab: (tab) => {
        this.#claim(task, tab, claimed);
        return this.#inTab(task, tab, "Opening a page");
      },
      confirmIn: (tab, question) => this.#confirm(task, tab, question),
    };
    const budget = this.#startBudget(claimed, stop);
    try {
      const work = this.#perform(String(request.operation), task, claimed);
      work.catch(() => {});
      return await Promise.race([work, rejectionOf(stop.signal)]);
    } catch (error) {
      return failureRecord(stop.signal.aborted ? stop.signal.reason : error, dispatched);
    } finally {
      clearInterval(budget);
      caller?.removeEventListener("abort", leave);
      // Work that still goes on must not reach the page any more.
      stop.abort(new TaskFailure("timeout"));
      end();
      for (const tab of claimed) this.#release(tab);
      // Without a tab there is no button with which the person could let the agent go on.
      if (this.#needs.tabs.ownedBy(sessionId).length === 0) control.resume(sessionId);
    }
  }

  async #perform(name: string, task: Task, claimed: Set<BrowserTab>): Promise<unknown> {
    this.#assertControl(task.sessionId);
    const withoutTab = TASKS.get(name);
    if (withoutTab) return { ok: true, ...(await withoutTab(task)) };
    const operation = TAB_TASKS.get(name);
    if (!operation) throw new TaskFailure("invalid_request", `There is no operation "${name}".`);
    const tab = this.#tabOf(task, operation.needsLive);
    if (!operation.leaves && !(await this.#needs.isAllowed(currentUrl(tab))))
      throw new TaskFailure("website_blocked");
    if (tab.page && tab.isCrashed && !operation.leaves) throw new TaskFailure("crashed");
    this.#claim(task, tab, claimed);
    const inTab = await this.#inTab(task, tab, operation.label);
    if (operation.needsPerson && !(await this.#appears(tab, task.signal)))
      throw new TaskFailure("needs_attention");
    return operation.run(inTab);
  }

  #assertControl(sessionId: string): void {
    const { control, tabs, opened } = this.#needs;
    if (!control.isEnabled) throw new TaskFailure("browser_disabled");
    if (!control.isPaused(sessionId)) return;
    // Show the tab: the button that lets the agent go on stands beside it.
    const tab = tabs.active(sessionId);
    if (tab) opened(tab);
    throw new TaskFailure("paused");
  }

  #tabOf({ args, sessionId }: Task, isLive = false): BrowserTab {
    const { tabs } = this.#needs;
    const tab = args.tabId === undefined ? this.#present(sessionId) : tabs.get(String(args.tabId));
    if (!tab || (isLive && !tab.page)) throw new TaskFailure("tab_closed");
    if (tab.ownerSessionId !== sessionId) throw new TaskFailure("wrong_conversation");
    return tab;
  }

  /** Returns the tab in front, or the one that the agent works in behind it, as the person is writing in front. */
  #present(sessionId: string): BrowserTab | undefined {
    const { tabs } = this.#needs;
    const front = tabs.active(sessionId);
    const last = tabs.get(this.#last.get(sessionId)?.tabId);
    return last?.behind === front ? last : front;
  }

  /** Takes a tab for a task. Fails if the task is over, as nobody would give the tab back. */
  #claim({ signal }: Task, tab: BrowserTab, claimed: Set<BrowserTab>): BrowserTab {
    signal.throwIfAborted();
    if (this.#busy.has(tab)) throw new TaskFailure("busy");
    this.#busy.add(tab);
    claimed.add(tab);
    return tab;
  }

  #release(tab: BrowserTab): void {
    this.#busy.delete(tab);
    clearTimeout(this.#lingering.get(tab));
    const rest = () => {
      this.#lingering.delete(tab);
      this.#endWorking(tab);
    };
    this.#lingering.set(tab, setTimeout(rest, LINGER_MS).unref());
  }

  #endWorking(tab: BrowserTab): void {
    if (tab.working && !this.isAtWork(tab)) this.#needs.tabs.update(tab, { working: null });
  }

  /** Leaves the field in which the agent has written last, unless somebody is at work in the tab. */
  #leaveField(tab: BrowserTab): void {
    const { control, isWriting, pages } = this.#needs;
    const isInUse = this.#busy.has(tab) || control.isPaused(tab.ownerSessionId) || isWriting(tab);
    if (!isInUse) void pages.leaveField(tab);
  }

  async #inTab(task: Task, tab: BrowserTab, label: string): Promise<TabTask> {
    const { tabs, pages } = this.#needs;
    const before = this.#last.get(task.sessionId);
    this.#last.set(task.sessionId, tab);
    if (before) this.#endWorking(before);
    if (before && before !== tab) this.#leaveField(before);
    tabs.touch(tab);
    tabs.update(tab, { working: label });
    await pages.restore(tab);
    const { page } = tab;
    if (!page) throw new TaskFailure("tab_closed");
    return { ...task, tab, page, confirm: (question) => task.confirmIn(tab, question) };
  }

  async #confirm(task: Task, tab: BrowserTab, question: TaskQuestion): Promise<void> {
    const { approvals, isAllowed, pages, tabs } = this.#needs;
    const { signal, sessionId } = task;
    await this.#bringForward(tab, signal);
    const isAgreed = await approvals.confirm({ ...question, tabId: tab.tabId, isPatient: true, signal });
    signal.throwIfAborted();
    // A question ends with the page that it was about.
    if (tabs.get(tab.tabId) !== tab) throw new TaskFailure("tab_closed");
    if (tab.isCrashed) throw new TaskFailure("crashed");
    if (!isAgreed) throw new TaskFailure(pages.isLeaving(tab) ? "stale_observation" : "denied");
    this.#assertControl(sessionId);
    if (!(await isAllowed(currentUrl(tab)))) throw new TaskFailure("website_blocked");
    signal.throwIfAborted();
  }

  async #appears(tab: BrowserTab, signal: AbortSignal): Promise<boolean> {
    const { isOnScreen } = this.#needs;
    await this.#bringForward(tab, signal);
    const end = performance.now() + APPEAR_MS;
    while (!isOnScreen(tab) && performance.now() < end) await sleep(TICK_MS);
    return isOnScreen(tab);
  }

  /**
   * Puts the tab in front of the others of its conversation, once the person has answered the question of the one that
   * is there, and has stopped writing in it. A question would take their next keys, also in the same tab.
   */
  async #bringForward(tab: BrowserTab, signal: AbortSignal): Promise<void> {
    const { tabs, isOnScreen, isWriting, opened } = this.#needs;
    const isWanted = () => !signal.aborted && tabs.get(tab.tabId) === tab;
    const isBusy = () => {
      const front = tabs.active(tab.ownerSessionId);
      return !!front && (isWriting(front) || (front !== tab && !!front.approval));
    };
    this.#waiting.add(tab);
    while (isWanted() && isBusy()) await sleep(TICK_MS);
    this.#waiting.delete(tab);
    if (!isWanted() || isOnScreen(tab)) return;
    tabs.select(tab);
    opened(tab);
  }

  /** Starts the task's time limit, which is paused while it waits for the person. */
  #startBudget(claimed: ReadonlySet<BrowserTab>, stop: AbortController): NodeJS.Timeout {
    let left = MAX_OPERATION_MS;
    let last = performance.now();
    const tick = () => {
      const now = performance.now();
      if (![...claimed].some((tab) => tab.approval || this.#waiting.has(tab))) left -= now - last;
      last = now;
      if (left <= 0) stop.abort(new TaskFailure("timeout"));
    };
    return setInterval(tick, TICK_MS).unref();
  }

  async #observe(tab: BrowserTab, page: Page): Promise<Observation> {
    const observation = await observe(page);
    this.#observations.set(tab.tabId, observation);
    return observation;
  }
}

function rejectionOf(signal: AbortSignal): Promise<never> {
  return new Promise((_, reject) => {
    if (signal.aborted) reject(signal.reason);
    signal.addEventListener("abort", () => reject(signal.reason), { once: true });
  });
}
