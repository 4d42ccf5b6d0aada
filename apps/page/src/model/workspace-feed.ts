// Keeps the page's state of one workspace in step with its engine, from the opening of the event stream to its end.
// Events only say that something has happened; what it was is read from the engine, which knows best.
import { type EngineClient, isGone } from "../server/client.ts";
import { type EngineEvent, readEvents } from "../server/events.ts";
import { createRefresher } from "../server/refresher.ts";
import type { State, Store } from "./state.ts";
import { mergeMessages } from "./transcript.ts";

const CONVERSATIONS = 200;
const FIRST_MESSAGES = 40;
/** More than come between two looks. */
const NEWEST_MESSAGES = 8;
const TRANSCRIPT_PAUSE_MS = 60;
const LIST_PAUSE_MS = 200;
/** While the agent works, for an event that got lost. */
const CHECK_MS = 4000;

export class WorkspaceFeed {
  readonly engine: EngineClient;
  readonly #store: Store;
  readonly #onGone: (conversationId: string) => void;
  readonly #ended = new AbortController();
  readonly #transcript = createRefresher(() => this.#readTranscript(), TRANSCRIPT_PAUSE_MS);
  readonly #activity = createRefresher(() => this.#readActivity(), LIST_PAUSE_MS);
  readonly #requests = createRefresher(() => this.#readRequests(), 0);
  readonly #conversations = createRefresher(() => this.#readConversations(), LIST_PAUSE_MS);
  #wantedMessages = 0;
  #wantedConversations = CONVERSATIONS;

  /** `onGone` hears that the open conversation is there no longer. */
  constructor(engine: EngineClient, store: Store, onGone: (conversationId: string) => void) {
    this.engine = engine;
    this.#store = store;
    this.#onGone = onGone;
  }

  /** Returns when the stream ends; fails when there is none. `onOpen` hears that all is read. */
  async follow(onOpen: () => void): Promise<void> {
    const { signal } = this.#ended;
    const checks = setInterval(() => this.#check(), CHECK_MS);
    try {
      const response = await this.engine.events(signal);
      await Promise.all([
        this.#conversations.now(),
        this.#activity.now(),
        this.#requests.now(),
        this.#transcript.now(),
      ]);
      if (signal.aborted) return;
      onOpen();
      for await (const event of readEvents(response, () => this.end())) this.#take(event);
    } catch (error) {
      // A stream that breaks off is opened anew, like one that ends.
      if (!signal.aborted && !(error instanceof TypeError)) throw error;
    } finally {
      clearInterval(checks);
      this.end();
    }
  }

  end(): void {
    this.#ended.abort();
  }

  async showEarlier(): Promise<void> {
    this.#wantedMessages = this.#store.get().messages.length + FIRST_MESSAGES;
    await this.#transcript.now();
  }

  async showOlderConversations(): Promise<void> {
    this.#wantedConversations += CONVERSATIONS;
    await this.#conversations.now();
  }

  /** For the conversation that the person has turned to. */
  async readMessages(): Promise<void> {
    this.#wantedMessages = 0;
    await this.#transcript.now();
  }

  /** After something that the page itself has done. */
  async catchUp(): Promise<void> {
    await Promise.all([this.#transcript.now(), this.#activity.now(), this.#conversations.now()]);
  }

  async readConversations(): Promise<void> {
    await this.#conversations.now();
  }

  async readRequests(): Promise<void> {
    await this.#requests.now();
  }

  #take({ type, conversationId }: EngineEvent): void {
    if (/^(permission|question)\./.test(type)) this.#requests.soon();
    if (!conversationId) return;
    if (conversationId === this.#store.get().conversationId) this.#transcript.soon();
    this.#activity.soon();
    // The list of conversations has changed, which `#activity` misses when a turn is over between two looks.
    if (/^session\.(?!status|idle)/.test(type)) this.#conversations.soon();
  }

  #check(): void {
    if (this.#store.get().busy.size === 0) return;
    this.#activity.soon();
    this.#transcript.soon();
    this.#requests.soon();
  }

  async #readTranscript(): Promise<void> {
    const { conversationId, messages, hasEarlier } = this.#store.get();
    // After the end it is another workspace's conversation.
    if (!conversationId || this.#ended.signal.aborted) return;
    const wanted = this.#wantedMessages;
    const limit = wanted || (messages.length === 0 ? FIRST_MESSAGES : NEWEST_MESSAGES);
    const fresh = await this.engine.messages(conversationId, limit).catch((error: unknown) => {
      if (isGone(error)) return undefined;
      throw error;
    });
    if (this.#store.get().conversationId !== conversationId) return;
    if (this.#ended.signal.aborted) return;
    if (!fresh) return this.#onGone(conversationId);
    if (this.#wantedMessages === wanted) this.#wantedMessages = 0;
    this.#set(mergeMessages({ messages, hasEarlier }, fresh, limit));
  }

  /** Who works; and the list of conversations whenever that changes, as their order may have. */
  async #readActivity(): Promise<void> {
    const busy = await this.engine.busy();
    const { busy: before, conversationId, conversations } = this.#store.get();
    // A new conversation may be missing from the list although `busy` is unchanged, when its turn was short.
    const isListed = !conversationId || conversations.some(({ id }) => id === conversationId);
    if (isListed && busy.size === before.size && [...busy].every((id) => before.has(id))) return;
    this.#set({ busy });
    this.#conversations.soon();
  }

  async #readConversations(): Promise<void> {
    const { items, hasOlder } = await this.engine.conversations(this.#wantedConversations);
    this.#set({ conversations: items, hasOlderConversations: hasOlder });
  }

  async #readRequests(): Promise<void> {
    const [permissions, questions] = await Promise.all([this.engine.permissions(), this.engine.questions()]);
    this.#set({ permissions, questions });
  }

  /** What comes after the end belongs to a workspace that is no longer shown. */
  #set(change: Partial<State>): void {
    if (!this.#ended.signal.aborted) this.#store.set(change);
  }
}
