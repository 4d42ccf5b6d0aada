// One request of the agent while it runs, and what it may use.
import type { Page } from "../../shell/index.ts";
import type { Question } from "../approvals.ts";
import type { PageTools } from "../page-tools.ts";
import type { TabPages } from "../tab-pages.ts";
import type { BrowserTab, BrowserTabs } from "../tabs.ts";
import type { Observation } from "./observation.ts";

/** The parts of the browser that operations use. */
export interface TaskSurroundings {
  tabs: BrowserTabs;
  pages: Pick<
    TabPages,
    | "open"
    | "load"
    | "close"
    | "asksToStay"
    | "leaveField"
    | "restore"
    | "replaceHanging"
    | "isLeaving"
    | "stopWaiting"
    | "on"
  >;
  pageTools: PageTools;
  /** The last observation of each tab, by the tab's id. It ends with the document that it was made of. */
  observations: ReadonlyMap<string, Observation>;
  observe(tab: BrowserTab, page: Page): Promise<Observation>;
  forget(tab: BrowserTab): void;
  isAllowed(url: string): Promise<boolean>;
  isOnScreen(tab: BrowserTab): boolean;
  /** Whether the person is writing in the tab at this moment. They would go on writing into whatever comes there. */
  isWriting(tab: BrowserTab): boolean;
  /** Whether the person has begun to write in the tab, or for it, and the keyboard is still there. */
  isInHand(tab: BrowserTab): boolean;
  /** Shows a tab that the agent has opened, if the person is in its conversation. */
  opened(tab: BrowserTab): void;
}

export interface Task {
  readonly host: TaskSurroundings;
  readonly sessionId: string;
  readonly args: Readonly<Record<string, unknown>>;
  /** Fires when the person takes over, the caller leaves or the time is up. */
  readonly signal: AbortSignal;
  /**
   * Notes that the action may have reached a page from here on, or with false that it has not. Fails once the task is
   * over.
   */
  dispatched(isDispatched?: boolean): void;
  /** Takes the tab that the request names, for this task alone. */
  claimTab(): BrowserTab;
  /** Returns the same task, now at work in a tab that it has opened. */
  inTab(tab: BrowserTab): Promise<TabTask>;
  /** Asks the person about a tab. Fails unless they say yes and everything still stands as it did. */
  confirmIn(tab: BrowserTab, question: TaskQuestion): Promise<void>;
}

export type TaskQuestion = Omit<Question, "tabId" | "signal">;

export interface TabTask extends Task {
  readonly tab: BrowserTab;
  readonly page: Page;
  /** Asks the person about this tab. */
  confirm(question: TaskQuestion): Promise<void>;
}
