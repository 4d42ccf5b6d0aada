// What the person sends, from the composer until the engine has it. What doesn't arrive goes back into its draft.
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import type { Prompt } from "../server/client.ts";
import { isOutage } from "../server/request.ts";
import type { Attachments } from "./attachments.ts";
import { noteLeft, settleLeft } from "./left-prompt.ts";
import { ListOrder } from "./list-order.ts";
import { addToDraft, draftOf, type Memory } from "./memory.ts";
import type { Models } from "./models.ts";
import { withoutSending } from "./sending.ts";
import { type Delivery, SentPrompts } from "./sent-prompts.ts";
import type { Attachment, Store } from "./state.ts";
import type { WorkspaceFeed } from "./workspace-feed.ts";

const NOT_SENT = "Your message could not be sent. It is back in the field where you wrote it.";

interface Needs {
  store: Store;
  memory: Memory;
  attachments: Attachments;
  /** Tells the person what fails, and answers whether it went well. */
  attempt(act: () => Promise<void>): Promise<boolean>;
  /** Of the workspace on the screen. */
  feed(): WorkspaceFeed | undefined;
  models: Models;
  /** Opens the conversation that a first prompt has created. */
  enter(conversationId: string): Promise<void>;
}

export class Prompts {
  /** Of the conversations in which they are sent. */
  readonly order: ListOrder;
  readonly #needs: Needs;
  readonly #sent: SentPrompts;
  #lastSending = 0;
  /** Those that the engine doesn't have yet. */
  readonly #coming = new Set<Delivery>();
  /** By the draft of a conversation that somebody else has deleted, the one in which the person goes on. */
  readonly #successors = new Map<string, string>();
  /** Messages get their models one after the other, so that none overtakes another. */
  #lastLook: Promise<unknown> = Promise.resolve();

  constructor(needs: Needs) {
    this.#needs = needs;
    this.order = new ListOrder(needs.memory);
    this.#sent = new SentPrompts(needs.memory);
    for (const { draft, prompt } of this.#sent.stranded) this.#takeBackPrompt(draft, prompt);
  }

  /** False when the prompt didn't reach the engine. `onLeave` is called if the page is left before it has. */
  async send(prompt: Prompt, onLeave = () => {}): Promise<boolean> {
    const { store, models } = this.#needs;
    const feed = this.#needs.feed();
    const id = ++this.#lastSending;
    const isSent = await this.#needs.attempt(async () => {
      if (!feed || store.get().phase.name !== "ready") throw new Error("The engine isn't ready yet.");
      const { conversationId, messages, signIn, workspaceId } = store.get();
      if (signIn === "unchecked") throw new Error("Your sign-in is being checked. Try again in a moment.");
      if (signIn !== "fine") throw new Error("Sign in to your organisation first.");
      if (conversationId) this.order.noteWritten(conversationId);
      const { text, files = [] } = prompt;
      const after = messages.findLast(({ role }) => role === "user")?.id ?? "";
      store.set({
        sending: [...store.get().sending, { id, conversationId, text, files, after }],
      });
      const draft = draftOf(workspaceId, conversationId);
      const delivery = this.#beginDelivery({ conversationId, prompt, draft, after }, onLeave);
      // The person may turn away while it waits for its model.
      const { blank } = this.#sent;
      const wanted = models.wanted(draft);
      const look = this.#lastLook.then(() => models.forMessage(draft, wanted));
      this.#lastLook = look.catch(() => {});
      const created = await look
        .then(({ model }) => {
          if (model && prompt.text.startsWith("/")) models.holdBeyondCommand(draft, model);
          delivery.prompt = { ...prompt, model };
          return this.#sent.send(feed, delivery, blank);
        })
        .catch((error: unknown) => {
          // That nobody could be reached would read as if it were still so.
          const isBack = feed !== this.#needs.feed() && store.get().phase.name === "ready";
          throw isBack && isOutage(error) ? new Error(NOT_SENT) : error;
        })
        .finally(() => {
          delivery.onArrived();
          this.#coming.delete(delivery);
        });
      // Also when the person has turned away meanwhile.
      if (!conversationId && delivery.expected) this.order.noteWritten(delivery.expected.conversationId);
      if (created) await this.#enter(created);
      const { notice } = await look;
      if (notice) store.set({ notice: { tone: "info", text: notice } });
      await feed.catchUp().catch(() => {});
    });
    store.set({ sending: withoutSending(store.get(), id, isSent) });
    return isSent;
  }

  #beginDelivery(
    about: Pick<Delivery, "conversationId" | "prompt" | "draft" | "after">,
    onLeave: () => void,
  ): Delivery {
    const leave = () => {
      onLeave();
      noteLeft(this.#needs.memory, delivery);
    };
    const onArrived = () => window.removeEventListener("pagehide", leave);
    const delivery: Delivery = { ...about, isStopped: false, onArrived };
    window.addEventListener("pagehide", leave);
    this.#coming.add(delivery);
    // Nobody has written that one.
    if (about.prompt.text !== RECOVERY_PROMPT) this.#sent.remember(delivery);
    return delivery;
  }

  async #enter(created: string): Promise<void> {
    // What has followed at once goes there, too.
    for (const one of this.#coming) one.conversationId ||= created;
    const { store } = this.#needs;
    const sending = store
      .get()
      .sending.map((one) => ({ ...one, conversationId: one.conversationId || created }));
    store.set({ sending });
    await this.#needs.enter(created);
  }

  /** For a prompt that never arrived: with its files, to the model that the button names now. */
  async sendAgain(prompt: Prompt): Promise<void> {
    const { workspaceId, conversationId } = this.#needs.store.get();
    if (await this.send(prompt)) return;
    // By now nothing else shows it any more.
    this.#takeBackPrompt(draftOf(workspaceId, conversationId), prompt);
  }

  /** Has the agent go on with what was cut off. */
  async resume(): Promise<void> {
    await this.send({ text: RECOVERY_PROMPT });
  }

  /** What was sent last in the open conversation, as far as that is still known. */
  get lastSent(): Prompt | undefined {
    return this.lastSentIn(this.#needs.store.get().conversationId);
  }

  lastSentIn(conversationId: string): Prompt | undefined {
    return this.#sent.lastOf(conversationId);
  }

  /** What is on its way there ends as soon as the engine has begun with it. */
  stop(conversationId: string): void {
    for (const delivery of this.#coming)
      if (delivery.conversationId === conversationId) delivery.isStopped = true;
  }

  /** What is on its way to a conversation that has not begun is out of sight from now on. */
  turnAway(): void {
    this.#sent.turnAway();
    for (const delivery of this.#coming) if (!delivery.conversationId) this.#coming.delete(delivery);
  }

  /** The conversation is deleted. */
  forgetConversation(id: string): void {
    this.#sent.forgetConversation(id);
  }

  /** Somebody else has deleted the conversation: what comes back from there would never be seen again. */
  moveOn(from: string, to: string): void {
    this.#successors.set(from, to);
  }

  /** The draft gets back what has not reached the engine. */
  takeBack(from: string, text: string, files: readonly Attachment[]): void {
    const { store, memory, attachments } = this.#needs;
    const draft = this.#successors.get(from) ?? from;
    addToDraft(memory, draft, text);
    attachments.putBack(files.map((file) => ({ ...file, draft })));
    this.#sent.forget(text);
    this.#tellDraftsChanged();
    const { notice } = store.get();
    if (notice) store.set({ notice: { ...notice, afterwards: NOT_SENT } });
  }

  #takeBackPrompt(draft: string, { text, files = [] }: Prompt): void {
    this.takeBack(
      draft,
      text,
      files.map((file) => ({ id: file.url, draft, name: file.name, file })),
    );
  }

  /** For the one that was on its way when the page was left. */
  async settleLeft(): Promise<void> {
    const engine = this.#needs.feed()?.engine;
    if (engine && (await settleLeft(this.#needs.memory, engine).catch(() => false)))
      this.#tellDraftsChanged();
  }

  #tellDraftsChanged(): void {
    const { store } = this.#needs;
    store.set({ changedDrafts: store.get().changedDrafts + 1 });
  }
}
