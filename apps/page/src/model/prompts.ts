// What the person sends, from the composer until the engine has it. What doesn't arrive goes back into its draft.
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import { createMessageId, type Prompt } from "../server/client.ts";
import { isOutage } from "../server/request.ts";
import type { Attachments } from "./attachments.ts";
import { type LeftMessage, noteLeft, settleLeft } from "./left-prompt.ts";
import { ListOrder } from "./list-order.ts";
import { addToDraft, draftOf, type Memory, removeFromDraft } from "./memory.ts";
import type { Models } from "./models.ts";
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
  /** Those that the engine doesn't have yet. */
  readonly #coming = new Set<Delivery>();
  /** The addresses of files that have come back, though a message in the engine may name them. */
  readonly #namedFiles = new Set<string>();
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
    const id = createMessageId();
    const isSent = await this.#needs.attempt(async () => {
      if (!feed || store.get().phase.name !== "ready") throw new Error("The engine isn't ready yet.");
      const { conversationId, messages, signIn, workspaceId } = store.get();
      if (signIn === "unchecked") throw new Error("Your sign-in is being checked. Try again in a moment.");
      if (signIn !== "fine") throw new Error("Sign in to your organisation first.");
      if (conversationId) this.order.noteWritten(conversationId);
      const { text, files = [] } = prompt;
      store.set({ sending: [...store.get().sending, { id, conversationId, text, files }] });
      const draft = draftOf(workspaceId, conversationId);
      const after = messages.at(-1)?.created ?? 0;
      const delivery = this.#beginDelivery({ id, conversationId, prompt, draft, after }, onLeave);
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
          this.#noteNamedFiles(delivery);
          // That nobody could be reached would read as if it were still so.
          const isBack = feed !== this.#needs.feed() && store.get().phase.name === "ready";
          throw isBack && isOutage(error) ? new Error(NOT_SENT) : error;
        })
        .finally(() => {
          delivery.onArrived();
          this.#coming.delete(delivery);
        });
      // Also when the person has turned away meanwhile.
      if (!conversationId && delivery.sent) this.order.noteWritten(delivery.sent.conversationId);
      if (created) await this.#enter(created);
      const { notice } = await look;
      if (notice) store.set({ notice: { tone: "info", text: notice } });
      if (delivery.sent) await feed.showSent(delivery.sent).catch(() => {});
    });
    store.set({ sending: store.get().sending.filter((one) => one.id !== id) });
    return isSent;
  }

  #beginDelivery(
    about: Pick<Delivery, "id" | "conversationId" | "prompt" | "draft" | "after">,
    onLeave: () => void,
  ): Delivery {
    const leave = () => {
      this.#noteNamedFiles(delivery);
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

  #noteNamedFiles({ sent, prompt: { files = [] } }: Delivery): void {
    if (sent) for (const { url } of files) this.#namedFiles.add(url);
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

  /** What is on its way there is stopped once it is accepted. Answers the conversation to which something is going. */
  stop(conversationId: string): string | undefined {
    const coming = [...this.#coming].filter((one) => one.conversationId === conversationId);
    for (const delivery of coming) delivery.isStopped = true;
    return coming.find(({ sent }) => sent)?.sent?.conversationId;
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
    attachments.putBack(
      files.map((one) => ({
        ...one,
        draft,
        isNamed: one.isNamed || this.#namedFiles.has(one.file?.url ?? ""),
      })),
    );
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

  /** For those that were on their way when the page was left. */
  settleLeft(): void {
    const feed = this.#needs.feed();
    if (feed) settleLeft(this.#needs.memory, feed, (left) => this.#takeOut(left));
  }

  /** The message is in its conversation after all. */
  #takeOut({ draft, message: { text }, files }: LeftMessage): void {
    const { store, memory, attachments } = this.#needs;
    removeFromDraft(memory, draft, text);
    const urls = new Set(files.map(({ url }) => url));
    attachments.remove(
      store.get().attachments.filter((one) => one.draft === draft && urls.has(one.file?.url ?? "")),
    );
    this.#tellDraftsChanged();
  }

  #tellDraftsChanged(): void {
    const { store } = this.#needs;
    store.set({ changedDrafts: store.get().changedDrafts + 1 });
  }
}
