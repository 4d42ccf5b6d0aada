// Questions with which a tab waits, one at a time for each tab, for as long as the person takes. The app's own page shows
// and answers them, with the tab's picture out of sight meanwhile. Its conversation "needs you" until then.
import { randomUUID } from "node:crypto";
import type { BrowserApproval } from "@tidewell/types";
import type { BrowserTab, BrowserTabs } from "./tabs.ts";

export interface Question extends Omit<BrowserApproval, "id" | "approveLabel"> {
  tabId: string;
  approveLabel?: string;
  signal?: AbortSignal;
}

export interface Answer {
  allowed: boolean;
  text: string;
}

const NO: Answer = { allowed: false, text: "" };

export class BrowserApprovals {
  readonly #tabs: BrowserTabs;
  readonly #isOnScreen: (tab: BrowserTab) => boolean;
  readonly #pending = new Map<string, (answer: Answer) => void>();

  constructor(tabs: BrowserTabs, isOnScreen: (tab: BrowserTab) => boolean) {
    this.#tabs = tabs;
    this.#isOnScreen = isOnScreen;
  }

  /** Asks whether something may be done in the tab. True only if the person has the tab before them when they answer. */
  async confirm(question: Question): Promise<boolean> {
    const tab = this.#tabs.get(question.tabId);
    if (!tab) return false;
    const owner = tab.ownerSessionId;
    const { allowed } = await this.ask(question);
    const isSame = this.#tabs.get(question.tabId) === tab && tab.ownerSessionId === owner;
    return allowed && !question.signal?.aborted && isSame && this.#isOnScreen(tab);
  }

  /** A tab out of sight shows the question when it comes before the person. */
  async ask({ tabId, signal, approveLabel = "Allow once", ...card }: Question): Promise<Answer> {
    const tab = this.#tabs.get(tabId);
    if (!tab || tab.approval || signal?.aborted) return NO;
    const id = randomUUID();
    const answer = new Promise<Answer>((resolve) => this.#pending.set(id, resolve));
    const giveUp = () => this.#pending.get(id)?.(NO);
    signal?.addEventListener("abort", giveUp, { once: true });
    this.#tabs.update(tab, { approval: { id, approveLabel, ...card } });
    try {
      return await answer;
    } finally {
      signal?.removeEventListener("abort", giveUp);
      this.#pending.delete(id);
      if (this.#tabs.get(tabId)?.approval?.id === id) this.#tabs.update(tab, { approval: null });
    }
  }

  /** Answers a question. Returns false if no question with this id waits in the tab. */
  answer(tab: BrowserTab, approvalId: unknown, allowed: boolean, text = ""): boolean {
    if (!tab.approval || tab.approval.id !== approvalId) return false;
    const settle = this.#pending.get(tab.approval.id);
    settle?.({ allowed, text });
    return settle !== undefined;
  }

  /** Answers with no, because the tab is gone or somebody has taken the question back. */
  withdraw(tab: BrowserTab): void {
    if (tab.approval) this.#pending.get(tab.approval.id)?.(NO);
  }
}
