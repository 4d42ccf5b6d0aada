// Keeps the page's state of one workspace up to date with its engine, as long as the event stream lasts. New messages are
// put together from events. For all else, most events only say that something has changed, and the engine is asked.
import { type EngineClient, type History, isGone } from "../server/client.ts";
import { type EngineEvent, readEvents, type TextNews } from "../server/events.ts";
import { createRefresher } from "../server/refresher.ts";
import type { Activity, Conversation, Message } from "../server/shapes.ts";
import { LAST_EVENT, pause, type SentMessage } from "./arrival.ts";
import { noteFailure } from "./engine-failures.ts";
import { INTERRUPTED, LOST } from "./failure-words.ts";
import { GrowingTexts } from "./growing-texts.ts";
import type { State, Store } from "./state.ts";
import { ToldMessages } from "./told-messages.ts";
import { countChanging, findOpenEnd, mergeMessages, withMessage } from "./transcript.ts";

const CONVERSATIONS = 200;
const FIRST_MESSAGES = 40;
/** Number of messages to read beyond the known ones. Between two looks, fewer arrive. */
const NEW_MESSAGES = 8;
const TRANSCRIPT_PAUSE_MS = 100;
/** Longest wait for the open conversation before the rest is shown. Over a slow line, a long one takes its time. */
const CONVERSATION_MS = 5_000;
/** Words that come within this time are drawn together, as nobody reads faster. */
const WORDS_PAUSE_MS = 100;
const LIST_PAUSE_MS = 200;
/** How long to wait after a message for the event that says that its turn has begun. Then the engine is asked. */
const TURN_MS = 100;
/** Pause between looks while the agent works, or an answer has no end yet. An event may have got lost. */
const CHECK_MS = 4000;
const SILENCE_MS = 60_000;
/** While the agent is at rest, only one of this many looks takes place. */
const CHECKS_AT_REST = 10;

export class WorkspaceFeed {
  readonly engine: EngineClient;
  readonly #store: Store;
  readonly #onGone: (conversationId: string) => void;
  readonly #ended = new AbortController();
  readonly #listeners = new Set<(event: EngineEvent) => void>();
  readonly #growing = new GrowingTexts();
  readonly #told = new ToldMessages();
  readonly #words = this.#refresher(async () => this.#showWords(), WORDS_PAUSE_MS);
  readonly #transcript = this.#refresher(() => this.#readTranscript(), TRANSCRIPT_PAUSE_MS);
  readonly #activity = this.#refresher(() => this.#readActivity(), LIST_PAUSE_MS);
  readonly #requests = this.#refresher(() => this.#readRequests(), 0);
  readonly #conversations = this.#refresher(() => this.#readConversations(), LIST_PAUSE_MS);
  /**
   * Messages of the open conversation that events have named since the last read. Undefined if the whole end of the
   * conversation has to be read.
   */
  #changed: Set<string> | undefined;
  /** The latest event that has told whether the agent works, by conversation. */
  readonly #toldActivities = new Map<string, EngineEvent>();
  /** The prompt that the engine is just storing, by conversation. That takes a while, as its files come one by one. */
  readonly #storing = new Map<string, string>();
  #wantedMessages = 0;
  /** The conversation whose newest messages have been read. From then on, events name everything that is new in it. */
  #followed = "";
  #wantedConversations = CONVERSATIONS;
  /** Cursor to what came before this message. */
  #earlier = { messageId: "", cursor: "" };
  #checks = 0;
  /** When the open conversation was last at rest, or an event told of it. */
  #heardAt = performance.now();

  /** `onGone` is called when the open conversation no longer exists. */
  constructor(engine: EngineClient, store: Store, onGone: (conversationId: string) => void) {
    this.engine = engine;
    this.#store = store;
    this.#onGone = onGone;
  }

  /** Ignores reads after the end: they belong to a workspace that is no longer shown. */
  #refresher(read: () => Promise<void>, pauseMs: number) {
    return createRefresher(async () => {
      if (!this.#ended.signal.aborted) await read();
    }, pauseMs);
  }

  /**
   * Follows the events until the stream ends. Fails if there is none. `onOpen` is called when all is read, and for each
   * engine that takes over.
   */
  async follow(onOpen: () => void): Promise<void> {
    const { signal } = this.#ended;
    const checks = setInterval(() => this.#check(), CHECK_MS);
    document.addEventListener("visibilitychange", () => this.#words.soon(), { signal });
    try {
      const response = await this.engine.events(signal);
      const patience = new Promise((resolve) => setTimeout(resolve, CONVERSATION_MS));
      await Promise.all([
        this.#conversations.now(),
        this.#activity.now(),
        this.#requests.now(),
        Promise.race([this.#readEnd(), patience]),
      ]);
      if (signal.aborted) return;
      onOpen();
      let engines = 0;
      const take = (event: EngineEvent) => {
        // Each engine sends a greeting first. A later one means that another engine has taken over, or that this one
        // has begun anew with other settings.
        if (event.type === "server.connected" && ++engines === 1) return;
        this.#take(event);
        if (event.type !== "server.connected") return;
        onOpen();
        void this.catchUp().catch(() => {});
        this.#requests.soon();
      };
      for await (const events of readEvents(response, () => this.end())) events.forEach(take);
    } catch (error) {
      // Treat a stream that breaks off like one that ends: it is opened anew.
      if (!signal.aborted && !(error instanceof TypeError)) throw error;
    } finally {
      clearInterval(checks);
      this.end();
    }
  }

  end(): void {
    this.#ended.abort();
    this.#storing.clear();
    for (const listener of this.#listeners) listener({ type: LAST_EVENT, conversationId: "" });
  }

  async showEarlier(count = FIRST_MESSAGES): Promise<void> {
    const { conversationId, messages } = this.#store.get();
    const { messageId, cursor } = this.#earlier;
    if (!cursor || messages[0]?.id !== messageId) {
      this.#wantedMessages = messages.length + count;
      return this.#readEnd();
    }
    const earlier = await this.engine.history(conversationId, count, cursor);
    const now = this.#store.get();
    // Drop the answer to a second request, and one for a conversation that has changed meanwhile.
    if (now.conversationId !== conversationId || now.messages[0]?.id !== messageId) return;
    const all = [...earlier.messages, ...now.messages];
    this.#earlier = { messageId: all[0]?.id ?? "", cursor: earlier.cursor };
    this.#set({ messages: all, hasEarlier: earlier.cursor !== "" });
  }

  async showOlderConversations(): Promise<void> {
    this.#wantedConversations += CONVERSATIONS;
    await this.#conversations.now();
  }

  /** Reads the conversation to which the person has turned. */
  async readMessages(): Promise<void> {
    this.#wantedMessages = 0;
    // Events of a conversation are taken only while it is shown, so some may have been missed.
    this.#followed = "";
    this.#noteSilence(performance.now());
    await this.#readEnd();
  }

  /** Reads what the page itself has changed. */
  async catchUp(): Promise<void> {
    await Promise.all([this.#readEnd(), this.#activity.now(), this.#conversations.now()]);
  }

  /** Shows a message of the page that the engine has stored. Nothing else is new. */
  async showSent({ id, conversationId }: SentMessage): Promise<void> {
    const told = this.#toldActivities.get(conversationId);
    // Wait until the engine reports the turn, which it does after storing the last file. Otherwise, "Working" and
    // "Stop" would be gone for that time.
    if (!this.#store.get().busy.has(conversationId)) await pause(TURN_MS);
    while (this.#storing.get(conversationId) === id) await pause(TURN_MS);
    const { messages, conversationId: shown, busy, conversations } = this.#store.get();
    const isRead = messages.some((one) => one.id === id && one.parts.length > 0);
    if (conversationId === shown && !isRead) this.#changed?.add(id);
    // If the turn before was cut off, read its messages again, too: with this message, the server has given it an end.
    if (messages.some(({ failure }) => failure?.name === LOST || failure?.name === INTERRUPTED))
      this.#changed = undefined;
    const isTold = busy.has(conversationId) || this.#toldActivities.get(conversationId) !== told;
    const isListed = conversations.some((one) => one.id === conversationId);
    // Wait for all, even if one of them fails and is repeated later: when this returns, the page no longer shows the
    // message as being sent, so the conversation must have it.
    await Promise.allSettled([
      this.#transcript.now(),
      isTold || this.#activity.now(),
      isListed || this.#conversations.now(),
    ]);
  }

  #readEnd(): Promise<void> {
    this.#changed = undefined;
    return this.#transcript.now();
  }

  async readConversations(): Promise<void> {
    await this.#conversations.now();
  }

  async readRequests(): Promise<void> {
    await this.#requests.now();
  }

  /**
   * Calls the listener with every event, except the pieces of growing texts, and with a last one when no more will come.
   * Returns the function that stops this.
   */
  listen(listener: (event: EngineEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  #take(event: EngineEvent): void {
    const { type, conversationId, message, changedId, written, stored } = event;
    const { conversationId: shown, messages, busy } = this.#store.get();
    if (conversationId === shown) this.#noteSilence(performance.now());
    if (message && conversationId === shown) {
      const isNew = this.#followed === shown && !messages.some(({ id }) => id === message.messageId);
      this.#told.take(message, isNew);
    }
    if (changedId && conversationId === shown) {
      this.#changed?.add(changedId);
      this.#transcript.soon();
    }
    if (stored) this.#storing.set(conversationId, stored.id);
    // The prompt is stored when the engine reports its turn. If a turn is going on already, the engine only reports the
    // conversation's new time.
    const isAtWork = busy.has(conversationId);
    if (/^session\.(status|error|deleted)$/.test(type) || (type === "session.updated" && isAtWork))
      this.#storing.delete(conversationId);
    // The engine that was storing has ended.
    if (type === "server.connected") this.#storing.clear();
    if (written) this.#takeWords(conversationId, written);
    // A piece of a text changes nothing that could be read from the engine.
    if (type === "message.part.delta") return;
    for (const listener of this.#listeners) listener(event);
    noteFailure(this.#store, event);
    if (/^(permission|question)\./.test(type)) this.#requests.soon();
    if (!conversationId) return;
    if (type === "session.deleted" && conversationId === shown) this.#readEnd().catch(() => {});
    if (type === "session.status") void this.#takeActivity(event);
    else if (/^session\.(?!idle|diff)/.test(type) && !this.#takeConversation(event))
      this.#conversations.soon();
  }

  async #takeActivity(event: EngineEvent): Promise<void> {
    const { conversationId, activity } = event;
    this.#toldActivities.set(conversationId, event);
    // Show the last words of the answer first.
    if (!activity?.size && conversationId === this.#store.get().conversationId)
      await this.#transcript.now().catch(() => {});
    // The next turn may have begun meanwhile.
    if (this.#toldActivities.get(conversationId) === event)
      this.#setBusy(withActivity(this.#store.get().busy, event), conversationId);
  }

  /** Takes over what has changed in a conversation's entry in the list. Returns false if it isn't in the list. */
  #takeConversation({ conversation }: EngineEvent): boolean {
    const { conversations } = this.#store.get();
    const known = conversations.find(({ id }) => id === conversation?.id);
    if (!known || !conversation) return false;
    // Ignore the new time of a conversation that is the newest already. The time changes with each step, and the list
    // would be drawn again without any difference.
    const isNewest = conversations.every(({ updated }) => updated <= known.updated);
    const updated = isNewest ? known.updated : conversation.updated;
    const now = reuse(known, { ...known, ...conversation, updated });
    if (now !== known) this.#set({ conversations: conversations.map((one) => (one === known ? now : one)) });
    return true;
  }

  #takeWords(conversationId: string, written: TextNews): void {
    const { conversationId: shown, messages } = this.#store.get();
    this.#growing.take(written, conversationId === shown);
    if (conversationId !== shown) return;
    this.#words.soon();
    const isUnread = written.step === "start" && !messages.some(({ id }) => id === written.messageId);
    if (isUnread) this.#transcript.now().catch(() => {});
  }

  /** Draws the new words. While the page is out of sight, they are only collected. */
  #showWords(): void {
    if (document.hidden) return;
    const { messages } = this.#store.get();
    const filled = this.#growing.fill(messages);
    if (filled !== messages) this.#set({ messages: filled });
  }

  #noteSilence(heardAt = this.#heardAt): void {
    const { busy, conversationId, isSilent } = this.#store.get();
    const now = performance.now();
    this.#heardAt = busy.has(conversationId) ? heardAt : now;
    const isSilentNow = now - this.#heardAt > SILENCE_MS;
    if (isSilentNow !== isSilent) this.#set({ isSilent: isSilentNow });
  }

  #check(): void {
    this.#noteSilence();
    const { busy, messages, conversationId, standstill } = this.#store.get();
    const openEnd = findOpenEnd(messages);
    const isOpen = busy.size > 0 || (openEnd !== undefined && openEnd.id !== standstill);
    this.#checks = isOpen ? 0 : this.#checks + 1;
    if (this.#checks % CHECKS_AT_REST !== 0) return;
    this.#requests.soon();
    // Other programs begin conversations in the folder as well, and no event tells of them.
    if (!isOpen) this.#conversations.soon();
    if (openEnd && !busy.has(conversationId)) return void this.#findStandstill(openEnd.id).catch(() => {});
    this.#activity.soon();
    // Read an unfinished answer again, but not a prompt that waits for one: it doesn't change, and may hold whole
    // pictures.
    if (openEnd?.role === "assistant") {
      this.#told.forget(openEnd.id);
      this.#changed?.add(openEnd.id);
    }
    if (!openEnd) this.#changed = undefined;
    this.#transcript.soon();
  }

  /**
   * Finds an answer that nothing works on any more: the engine is idle both before and after a look at it, and it still
   * has no end.
   */
  async #findStandstill(openEnd: string): Promise<void> {
    const { conversationId } = this.#store.get();
    await this.#activity.now();
    await this.#readEnd();
    await this.#activity.now();
    const now = this.#store.get();
    if (now.conversationId !== conversationId || now.busy.has(conversationId) || now.sending.length > 0)
      return;
    if (findOpenEnd(now.messages)?.id === openEnd) this.#set({ standstill: openEnd });
  }

  async #readTranscript(): Promise<void> {
    const changed = this.#followed === this.#store.get().conversationId ? this.#changed : undefined;
    this.#changed = new Set();
    try {
      await (changed ? this.#readChanged(changed) : this.#readNewestMessages());
    } catch (error) {
      this.#changed = undefined;
      throw error;
    }
  }

  /** Reads each changed message alone, as its neighbours may hold whole pictures. */
  async #readChanged(ids: ReadonlySet<string>): Promise<void> {
    const { conversationId } = this.#store.get();
    const read = async (id: string) =>
      [id, this.#told.read(id) ?? (await this.engine.message(conversationId, id))] as const;
    const found = await Promise.all([...ids].map(read));
    const { messages: before, hasEarlier, conversationId: shown } = this.#store.get();
    if (shown !== conversationId) return;
    // Leave out messages from above the first one that is shown: those between them are missing.
    const first = hasEarlier ? (before[0]?.created ?? 0) : 0;
    const changed = found
      .filter(([, message]) => (message?.created ?? first) >= first)
      .reduce((messages, [id, message]) => withMessage(messages, id, message), before);
    const messages = this.#growing.fill(changed);
    if (messages !== before) this.#set({ messages });
  }

  async #readNewestMessages(): Promise<void> {
    const { conversationId, messages: before } = this.#store.get();
    if (!conversationId) return;
    const wanted = this.#wantedMessages;
    const fresh = await this.#readNewest(conversationId, wanted, before).catch((error: unknown) => {
      if (isGone(error)) return undefined;
      throw error;
    });
    const { messages, hasEarlier, ...now } = this.#store.get();
    if (now.conversationId !== conversationId || this.#ended.signal.aborted) return;
    if (!fresh) return this.#onGone(conversationId);
    this.#followed = conversationId;
    // Forget messages that were being put together from events: some of these may have been missed.
    this.#told.forgetAll();
    if (this.#wantedMessages === wanted) this.#wantedMessages = 0;
    const merged = mergeMessages({ messages, hasEarlier }, fresh.messages, !fresh.cursor);
    merged.messages = this.#growing.fill(merged.messages);
    const [first] = merged.messages;
    if (first && first.id === fresh.messages[0]?.id)
      this.#earlier = { messageId: first.id, cursor: fresh.cursor };
    if (hasEarlier !== merged.hasEarlier || !isSameList(messages, merged.messages)) this.#set(merged);
  }

  async #readNewest(id: string, wanted: number, before: readonly Message[]): Promise<History> {
    if (wanted > 0 || before.length === 0) return this.engine.history(id, wanted || FIRST_MESSAGES);
    const count = countChanging(before);
    if (this.#followed === id) {
      // Most often an answer only goes on. Don't read what stands above it, which can hold whole pictures.
      const end = await this.engine.history(id, count);
      if (end.messages[0]?.id === before.at(-count)?.id) return end;
    }
    const behind = before.slice(-count).slice(1);
    for (let limit = count + NEW_MESSAGES; ; limit *= 2) {
      const found = await this.engine.history(id, limit);
      // Read further back if the first message read is one that waits behind an answer: otherwise that answer would
      // never get its end.
      if (!found.cursor || !behind.some((one) => one.id === found.messages[0]?.id)) return found;
    }
  }

  async #readActivity(): Promise<void> {
    const told = new Map(this.#toldActivities);
    const busy = await this.engine.busy();
    // Let events that have come since the question win: the answer may be older.
    const news = [...this.#toldActivities].filter(([id, event]) => told.get(id) !== event);
    const now = news.reduce((all, [, event]) => withActivity(all, event), busy);
    this.#setBusy(now, this.#store.get().conversationId);
  }

  /** Also reads the list if the conversation is missing there: a new one may be, if its turn was short. */
  #setBusy(busy: Activity, conversationId: string): void {
    const { busy: before, conversations } = this.#store.get();
    if (JSON.stringify([...busy]) !== JSON.stringify([...before])) this.#set({ busy });
    if (conversationId && !conversations.some(({ id }) => id === conversationId)) this.#conversations.soon();
  }

  async #readConversations(): Promise<void> {
    const { items, hasOlder } = await this.engine.conversations(this.#wantedConversations);
    const known = new Map(this.#store.get().conversations.map((one) => [one.id, one]));
    const conversations = items.map((item) => reuse(known.get(item.id), item));
    this.#set({ conversations, hasOlderConversations: hasOlder });
  }

  async #readRequests(): Promise<void> {
    const [permissions, questions] = await Promise.all([this.engine.permissions(), this.engine.questions()]);
    const before = this.#store.get();
    const isNews =
      JSON.stringify([permissions, questions]) !== JSON.stringify([before.permissions, before.questions]);
    if (isNews) this.#set({ permissions, questions });
  }

  #set(change: Partial<State>): void {
    if (!this.#ended.signal.aborted) this.#store.set(change);
  }
}

/** Keeps the order, so that nothing is drawn again when the engine repeats itself. */
function withActivity(busy: Activity, { conversationId, activity }: EngineEvent): Activity {
  const now = new Map([...busy, ...(activity ?? [])]);
  if (!activity?.size) now.delete(conversationId);
  return now;
}

function isSameList(one: readonly Message[], other: readonly Message[]): boolean {
  return one.length === other.length && one.every((message, index) => message === other[index]);
}

/** Keeps the old object if nothing has changed, so that it need not be drawn again. */
function reuse(old: Conversation | undefined, now: Conversation): Conversation {
  return old && JSON.stringify(old) === JSON.stringify(now) ? old : now;
}
