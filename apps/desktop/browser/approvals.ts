// Questions with which a tab waits, one at a time for each tab, for as long as the person takes. The app's own page shows
// and answers them, with the tab's picture out of sight meanwhile. Its conversation "needs you" until then.
import { randomUUID } from "node:crypto";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { BrowserApproval } from "@tidewell/types";
import type { BrowserTab, BrowserTabs } from "./tabs.ts";

export interface Question extends Omit<BrowserApproval, "id" | "approveLabel"> {
  tabId: string;
  approveLabel?: string;
  /** Waits while the tab shows another question. Otherwise the answer would be no at once. */
  isPatient?: boolean;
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
  /** The questions that tabs show. */
  readonly #shown = new KeyedChain<BrowserTab>();
  /** How often the questions of a tab were taken back. */
  readonly #withdrawals = new WeakMap<BrowserTab, number>();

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

  /** Asks in the tab. If that isn't on screen, it shows the question when the person turns to it. */
  async ask({ tabId, signal, isPatient, approveLabel = "Allow once", ...card }: Question): Promise<Answer> {
    const tab = this.#tabs.get(tabId);
    if (!tab) return NO;
    const before = this.#withdrawals.get(tab);
    const isWanted = () => !signal?.aborted && this.#withdrawals.get(tab) === before;
    while (isPatient && tab.approval && isWanted()) await this.#untilAnswered(tab, signal);
    if (tab.approval || !isWanted()) return NO;
    const id = randomUUID();
    const answer = new Promise<Answer>((resolve) => this.#pending.set(id, resolve));
    const giveUp = () => this.#pending.get(id)?.(NO);
    signal?.addEventListener("abort", giveUp, { once: true });
    this.#tabs.update(tab, { approval: { id, approveLabel, ...card } });
    return this.#shown.run(tab, async () => {
      try {
        return await answer;
      } finally {
        signal?.removeEventListener("abort", giveUp);
        this.#pending.delete(id);
        if (this.#tabs.get(tabId)?.approval?.id === id) this.#tabs.update(tab, { approval: null });
      }
    });
  }

  /** Waits for the answer to the tab's question, as long as somebody waits for the next one. */
  #untilAnswered(tab: BrowserTab, signal: AbortSignal | undefined): Promise<void> {
    return new Promise((resolve) => {
      signal?.addEventListener("abort", () => resolve(), { once: true });
      void this.#shown.settled(tab).then(resolve);
    });
  }

  /** Answers a question. Returns false if no question with this id waits in the tab. */
  answer(tab: BrowserTab, approvalId: unknown, allowed: boolean, text = ""): boolean {
    if (!tab.approval || tab.approval.id !== approvalId) return false;
    const settle = this.#pending.get(tab.approval.id);
    settle?.({ allowed, text });
    return settle !== undefined;
  }

  /** Answers all questions about the tab's page with no, as the page goes. */
  withdraw(tab: BrowserTab): void {
    this.#withdrawals.set(tab, (this.#withdrawals.get(tab) ?? 0) + 1);
    if (!tab.approval) return;
    this.#pending.get(tab.approval.id)?.(NO);
    // At once, so that the next question can follow.
    this.#tabs.update(tab, { approval: null });
  }
}
