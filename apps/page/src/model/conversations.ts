// Opens, stops, renames and deletes conversations of the workspace on screen.
import type { Host } from "../host/host.ts";
import type { Attachments } from "./attachments.ts";
import type { Attempt } from "./attempt.ts";
import type { Connection } from "./connection.ts";
import { answersOf, draftOf, forgetDraft, type Memory, moveDraft } from "./memory.ts";
import type { Prompts } from "./prompts.ts";
import type { Notice, Store } from "./state.ts";

interface Needs {
  host: Host;
  store: Store;
  memory: Memory;
  attempt: Attempt;
  connection: Connection;
  attachments: Attachments;
  prompts: Prompts;
}

/**
 * Messages to read at a time: many enough for few requests, and few enough for an engine that has other things to do.
 */
const MANY_MESSAGES = 200;

export class Conversations {
  readonly #needs: Needs;
  /** The notice about a conversation that could not be read. */
  #readFailure: Notice | undefined;

  constructor(needs: Needs) {
    this.#needs = needs;
    needs.store.subscribe(() => this.#withdrawFailure());
  }

  get #feed() {
    return this.#needs.connection.feed;
  }

  /** Opens a conversation. An empty id begins a new one. */
  async open(id: string, hasBegunHere = false): Promise<void> {
    const { attempt, memory, prompts, store } = this.#needs;
    const { workspaceId, conversationId, messages, sending } = store.get();
    // Leave what is on screen as it is, with all that was written in its Apps.
    if (id && id === conversationId && messages.length > 0) return;
    prompts.turnAway();
    memory.keep(`conversation:${workspaceId}`, id);
    store.set({
      conversationId: id,
      hasBegunHere,
      messages: [],
      hasEarlier: false,
      // Leave out a message that begins another conversation.
      sending: sending.filter(({ conversationId }) => conversationId),
    });
    const isRead = await attempt(async () => this.#feed?.readMessages());
    if (!isRead) this.#readFailure = store.get().notice;
  }

  /** Withdraws the notice once the feed, which tries again by itself, has read the messages. */
  #withdrawFailure(): void {
    const { store } = this.#needs;
    const { notice, messages } = store.get();
    if (!notice || notice !== this.#readFailure || messages.length === 0) return;
    this.#readFailure = undefined;
    store.set({ notice: undefined });
  }

  /** Opens the conversation that the first prompt has created, and moves along what was typed since. */
  async enterCreated(id: string): Promise<void> {
    this.#moveDraft("", id);
    await this.open(id, true);
  }

  /** Leaves the open conversation: somebody else has deleted it, or the damaged file with it was put aside. */
  leaveGone(id: string): void {
    const { host, prompts, store } = this.#needs;
    this.#moveDraft(id, "");
    const { workspaceId, notice } = store.get();
    prompts.moveOn(draftOf(workspaceId, id), draftOf(workspaceId, ""));
    prompts.forgetConversation(id);
    void this.open("");
    void host.leaveConversation?.(id).catch(() => {});
    // Keep what was just said, such as where the damaged file lies now.
    const said = notice?.tone === "info" ? `${notice.text} ` : "";
    store.set({ notice: { tone: "info", text: `${said}This conversation is gone.` } });
  }

  #moveDraft(fromConversation: string, toConversation: string): void {
    const { attachments, memory, store } = this.#needs;
    const { workspaceId } = store.get();
    const [from, to] = [draftOf(workspaceId, fromConversation), draftOf(workspaceId, toConversation)];
    moveDraft(memory, from, to);
    attachments.move(from, to);
  }

  async showOlder(): Promise<void> {
    await this.#needs.attempt(async () => this.#feed?.showOlderConversations());
  }

  async showEarlierMessages(): Promise<void> {
    await this.#needs.attempt(async () => this.#feed?.showEarlier());
  }

  /** Reads all messages, for a search. */
  async showAllMessages(): Promise<void> {
    const { attempt, store } = this.#needs;
    const { conversationId } = store.get();
    await attempt(async () => {
      for (let count = -1; store.get().hasEarlier && store.get().messages.length > count; ) {
        count = store.get().messages.length;
        await this.#feed?.showEarlier(MANY_MESSAGES);
        if (store.get().conversationId !== conversationId) return;
      }
    });
  }

  /** Stops the agent in the open conversation. */
  async stop(): Promise<void> {
    const { attempt, prompts, store } = this.#needs;
    const { conversationId, busy } = store.get();
    // Ask the prompts first: a turn may have begun before the page knows of it.
    const atWork = prompts.stop(conversationId) ?? (busy.has(conversationId) && conversationId);
    if (!atWork) return;
    await attempt(async () => {
      await this.#feed?.engine.stop(atWork);
      await this.#feed?.catchUp();
    });
  }

  /**
   * Stops the agent in the open conversation, then has it go on there. If the person has turned away in between, it
   * stays stopped: the conversation offers them the same again when they come back.
   */
  async startOver(): Promise<void> {
    const { prompts } = this.#needs;
    const { visit } = prompts;
    await this.stop();
    if (prompts.visit === visit) await prompts.resume();
  }

  async stopAutomation(): Promise<void> {
    const { attempt, connection, store } = this.#needs;
    const { running } = store.get().automations;
    if (running)
      await attempt(async () => connection.client?.engine(running.workspaceId).stop(running.sessionId));
  }

  async rename(id: string, title: string): Promise<void> {
    await this.#needs.attempt(async () => {
      await this.#feed?.engine.rename(id, title);
      await this.#feed?.readConversations();
    });
  }

  /** Returns the folders with copies of attached files that outlast the conversation, as the agent has changed them. */
  async changedCopies(id: string): Promise<string[]> {
    const { connection, store } = this.#needs;
    const found = connection.client?.changedCopies(store.get().workspaceId, id);
    return (await found?.catch(() => [])) ?? [];
  }

  async remove(id: string): Promise<void> {
    const { attempt, host, store } = this.#needs;
    await attempt(async () => {
      // Leave the conversation first, or the page would report that somebody else has deleted it.
      if (store.get().conversationId === id) await this.open("");
      await this.#feed?.engine.remove(id);
      this.#forget(id);
      await host.leaveConversation?.(id);
      await this.#feed?.readConversations();
    });
  }

  /** Tells whether the app still keeps something that has to go when the conversation is deleted. */
  hasTraces(id: string): boolean {
    const { memory, prompts, store } = this.#needs;
    const { workspaceId, attachments, browser } = store.get();
    const draft = draftOf(workspaceId, id);
    const isWritten = [draft, answersOf(id)].some((name) => memory.recall(name) !== "");
    const hasFiles = attachments.some((one) => one.draft === draft);
    const hasTabs = browser?.tabs.some(({ ownerSessionId }) => ownerSessionId === id) ?? false;
    return isWritten || hasFiles || hasTabs || prompts.lastSentIn(id) !== undefined;
  }

  /** Removes what is left of a conversation that somebody else has deleted while another one was open. */
  removeTraces(id: string): void {
    this.#forget(id);
    void this.#needs.host.leaveConversation?.(id).catch(() => {});
  }

  /** Deletes all that the person has written in the conversation and not sent. */
  #forget(id: string): void {
    const { attachments, memory, prompts, store } = this.#needs;
    const draft = draftOf(store.get().workspaceId, id);
    prompts.forgetConversation(id);
    forgetDraft(memory, draft);
    attachments.discard(store.get().attachments.filter((one) => one.draft === draft));
    memory.keep(answersOf(id), "");
  }
}
