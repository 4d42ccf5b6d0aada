// What a person does with the conversations of the workspace on the screen: open, stop, rename, delete.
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

/** Large enough for few questions, small enough for an engine that has other things to do. */
const MANY_MESSAGES = 200;

export class Conversations {
  readonly #needs: Needs;
  /** Why the open conversation could not be read. */
  #readFailure: Notice | undefined;

  constructor(needs: Needs) {
    this.#needs = needs;
    needs.store.subscribe(() => this.#withdrawFailure());
  }

  get #feed() {
    return this.#needs.connection.feed;
  }

  /** An empty id begins a new conversation. */
  async open(id: string, hasBegunHere = false): Promise<void> {
    const { attempt, memory, prompts, store } = this.#needs;
    prompts.turnAway();
    const { workspaceId, sending } = store.get();
    memory.keep(`conversation:${workspaceId}`, id);
    store.set({
      conversationId: id,
      hasBegunHere,
      messages: [],
      hasEarlier: false,
      // What begins another conversation is no part of this one.
      sending: sending.filter(({ conversationId }) => conversationId),
    });
    const isRead = await attempt(async () => this.#feed?.readMessages());
    if (!isRead) this.#readFailure = store.get().notice;
  }

  /** The feed tries again by itself; what has been read then needs no excuse. */
  #withdrawFailure(): void {
    const { store } = this.#needs;
    const { notice, messages } = store.get();
    if (!notice || notice !== this.#readFailure || messages.length === 0) return;
    this.#readFailure = undefined;
    store.set({ notice: undefined });
  }

  /** Opens the conversation that the first prompt has created. What was typed since moves along. */
  async enterCreated(id: string): Promise<void> {
    this.#moveDraft("", id);
    await this.open(id, true);
  }

  /** The open conversation was deleted by somebody else. */
  leaveGone(id: string): void {
    const { host, prompts, store } = this.#needs;
    this.#moveDraft(id, "");
    const { workspaceId } = store.get();
    prompts.moveOn(draftOf(workspaceId, id), draftOf(workspaceId, ""));
    prompts.forgetConversation(id);
    void this.open("");
    void host.leaveConversation?.(id).catch(() => {});
    store.set({ notice: { tone: "info", text: "This conversation was deleted." } });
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

  /** For a search, which has to know them all. */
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

  /** Stops the agent in the open one. */
  async stop(): Promise<void> {
    const { attempt, prompts, store } = this.#needs;
    const { conversationId, busy } = store.get();
    // Its turn may have begun before the page knows.
    const atWork = prompts.stop(conversationId) ?? (busy.has(conversationId) && conversationId);
    if (!atWork) return;
    await attempt(async () => {
      await this.#feed?.engine.stop(atWork);
      await this.#feed?.catchUp();
    });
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

  async remove(id: string): Promise<void> {
    const { attempt, host, store } = this.#needs;
    await attempt(async () => {
      // Left first: otherwise the page reports that the open conversation was deleted by somebody else.
      if (store.get().conversationId === id) await this.open("");
      await this.#feed?.engine.remove(id);
      this.#forget(id);
      await host.leaveConversation?.(id);
      await this.#feed?.readConversations();
    });
  }

  /** Whether the app still has something of it that goes with its deletion. */
  hasTraces(id: string): boolean {
    const { memory, prompts, store } = this.#needs;
    const { workspaceId, attachments, browser } = store.get();
    const draft = draftOf(workspaceId, id);
    const isWritten = [draft, answersOf(id)].some((name) => memory.recall(name) !== "");
    const hasFiles = attachments.some((one) => one.draft === draft);
    const hasTabs = browser?.tabs.some(({ ownerSessionId }) => ownerSessionId === id) ?? false;
    return isWritten || hasFiles || hasTabs || prompts.lastSentIn(id) !== undefined;
  }

  /** Somebody else has deleted it while another one was open. */
  removeTraces(id: string): void {
    this.#forget(id);
    void this.#needs.host.leaveConversation?.(id).catch(() => {});
  }

  /** Nothing that the person has written there is kept. */
  #forget(id: string): void {
    const { attachments, memory, prompts, store } = this.#needs;
    const draft = draftOf(store.get().workspaceId, id);
    prompts.forgetConversation(id);
    forgetDraft(memory, draft);
    attachments.discard(store.get().attachments.filter((one) => one.draft === draft));
    memory.keep(answersOf(id), "");
  }
}
