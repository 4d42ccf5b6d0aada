// Follows what the person sends, from the composer until the engine has it. Whatever doesn't arrive goes back into its
// draft.
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import { createMessageId, type Prompt } from "../server/client.ts";
import { isOutage } from "../server/request.ts";
import type { Attachments } from "./attachments.ts";
import { type LeftMessage, noteOnTheWay, noteSettled, settleLeft, takeLeft } from "./left-prompt.ts";
import { ListOrder } from "./list-order.ts";
import { addToDraft, draftOf, type Memory, messageIn, removeFromDraft } from "./memory.ts";
import type { Models } from "./models.ts";
import { type Delivery, SentPrompts } from "./sent-prompts.ts";
import type { Attachment, Store } from "./state.ts";
import type { WorkspaceFeed } from "./workspace-feed.ts";

const NOT_SENT = "Your message could not be sent. It is back in the field where you wrote it.";
const STILL_UNSENT = "Your message isn't sent. It is still in the field where you wrote it.";

interface Needs {
  store: Store;
  memory: Memory;
  attachments: Attachments;
  /** Runs `act` and shows a failure to the person. Returns whether all went well. */
  attempt(act: () => Promise<void>): Promise<boolean>;
  /** Returns the feed of the workspace on screen. */
  feed(): WorkspaceFeed | undefined;
  models: Models;
  /** Opens the conversation that a first prompt has created. */
  enter(conversationId: string): Promise<void>;
}

export class Prompts {
  /** Order of the conversations, which changes with each prompt. */
  readonly order: ListOrder;
  readonly #needs: Needs;
  readonly #sent: SentPrompts;
  /** Prompts whose turns the page doesn't know of yet, by their ids. */
  readonly #coming = new Map<string, Delivery>();
  /**
   * Addresses of files whose prompt seemed to fail, and was put back into its draft. A message in the engine may name
   * them all the same.
   */
  readonly #namedFiles = new Set<string>();
  /**
   * Drafts in which the person goes on after somebody else has deleted their conversation, by the draft of the deleted
   * one.
   */
  readonly #successors = new Map<string, string>();
  /** The latest search for a model. Messages get their models one after the other, so that none overtakes another. */
  #lastLook: Promise<unknown> = Promise.resolve();

  constructor(needs: Needs) {
    this.#needs = needs;
    this.order = new ListOrder(needs.memory);
    this.#sent = new SentPrompts(needs.memory);
    takeLeft(needs.memory, (all) => {
      for (const left of all) {
        this.#noteNamedFiles(left);
        // The page may have ended before it had emptied the field.
        const isInDraft = messageIn(needs.memory.recall(left.draft)) === left.prompt.text;
        if (isInDraft) needs.memory.keep(left.draft, "");
        this.#takeBackPrompt(left.draft, left.prompt);
      }
      // Do this even if nothing was left: another tab may just have put a message back.
      this.#tellDraftsChanged();
      this.settleLeft();
    });
  }

  /**
   * Sends a prompt, which is noted as on its way when this call returns. Resolves to false if it didn't reach the engine.
   */
  async send(prompt: Prompt): Promise<boolean> {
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
      const delivery = this.#beginDelivery({ id, conversationId, prompt, draft, after });
      // Remember the present conversation and model now: the person may turn away while the message waits for its
      // model.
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
          if (delivery.sent) {
            noteOnTheWay(this.#needs.memory, delivery, true);
            this.settleLeft(feed, workspaceId);
          }
          // Don't repeat an old failure to reach the server: by now it would read as if it were still so.
          const isBack = feed !== this.#needs.feed() && store.get().phase.name === "ready";
          throw isBack && isOutage(error) ? new Error(NOT_SENT) : error;
        })
        .finally(delivery.onArrived);
      // Note the time even if the person has turned away meanwhile.
      if (!conversationId && delivery.sent) this.order.noteWritten(delivery.sent.conversationId);
      if (created) await this.#enter(created);
      const { notice } = await look;
      if (notice) store.set({ notice: { tone: "info", text: notice } });
      if (delivery.sent) await feed.showSent(delivery.sent);
    });
    this.#coming.delete(id);
    store.set({ sending: store.get().sending.filter((one) => one.id !== id) });
    return isSent;
  }

  #beginDelivery(about: Pick<Delivery, "id" | "conversationId" | "prompt" | "draft" | "after">): Delivery {
    const { memory } = this.#needs;
    const delivery: Delivery = { ...about, isStopped: false, onArrived: () => noteSettled(memory, about.id) };
    this.#coming.set(about.id, delivery);
    // Note the message now, as the field is emptied next.
    noteOnTheWay(memory, delivery);
    return delivery;
  }

  #noteNamedFiles({ sent, prompt: { files = [] } }: Pick<Delivery, "sent" | "prompt">): void {
    if (sent) for (const { url } of files) this.#namedFiles.add(url);
  }

  async #enter(created: string): Promise<void> {
    // Prompts that followed at once belong to the created conversation, too.
    for (const one of this.#coming.values()) one.conversationId ||= created;
    const { store } = this.#needs;
    const sending = store
      .get()
      .sending.map((one) => ({ ...one, conversationId: one.conversationId || created }));
    store.set({ sending });
    await this.#needs.enter(created);
  }

  /** Sends a prompt again that never arrived, with its files, to the model that the button names now. */
  async sendAgain(prompt: Prompt): Promise<void> {
    const { workspaceId, conversationId } = this.#needs.store.get();
    if (await this.send(prompt)) return;
    // Put the prompt into the draft, as by now nothing else shows it any more.
    this.#takeBackPrompt(draftOf(workspaceId, conversationId), prompt);
  }

  /** Makes the agent go on with work that was cut off. */
  async resume(): Promise<void> {
    await this.send({ text: RECOVERY_PROMPT });
  }

  /** The latest prompt of the open conversation, if it is still known. */
  get lastSent(): Prompt | undefined {
    return this.lastSentIn(this.#needs.store.get().conversationId);
  }

  lastSentIn(conversationId: string): Prompt | undefined {
    return this.#sent.lastOf(conversationId);
  }

  /**
   * Stops prompts on their way to a conversation, as soon as each is accepted. Returns the id of the conversation if
   * one may have arrived.
   */
  stop(conversationId: string): string | undefined {
    const coming = [...this.#coming.values()].filter((one) => one.conversationId === conversationId);
    for (const delivery of coming) delivery.isStopped = true;
    return coming.find(({ sent }) => sent)?.sent?.conversationId;
  }

  /** Forgets prompts on their way to a conversation that has not begun, which is out of sight from now on. */
  turnAway(): void {
    this.#sent.turnAway();
    for (const [id, { conversationId }] of this.#coming) if (!conversationId) this.#coming.delete(id);
  }

  /**
   * Replaced by another object each time the person turns to a conversation, even to the same one. So a comparison
   * tells whether they have turned away meanwhile.
   */
  get visit(): object {
    return this.#sent.blank;
  }

  /** Forgets a deleted conversation. */
  forgetConversation(id: string): void {
    this.#sent.forgetConversation(id);
  }

  /**
   * Has messages that come back to the draft `from` put into the draft `to`. The conversation of `from` was deleted by
   * somebody else, so nobody would see them there.
   */
  moveOn(from: string, to: string): void {
    this.#successors.set(from, to);
  }

  /** Tells the person that a message was not sent: it still waited, such as for a file, when they left its field. */
  tellUnsent(draft: string): void {
    const { store, memory } = this.#needs;
    // Say nothing if the draft has gone: it was deleted with its conversation, or moved to another one.
    const isThere = memory.recall(draft) !== "" || store.get().attachments.some((one) => one.draft === draft);
    if (isThere) store.set({ notice: { tone: "info", text: STILL_UNSENT } });
  }

  /** Puts back into the draft what has not reached the engine. */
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

  /** Looks for messages that are back in their drafts, though the engine may have them. */
  settleLeft(feed = this.#needs.feed(), workspaceId = this.#needs.store.get().workspaceId): void {
    const drafts = draftOf(workspaceId, "");
    if (feed) settleLeft(this.#needs.memory, feed, drafts, (left) => this.#takeOut(left));
  }

  /** Takes a message out of its draft, as the engine has got it after all. */
  #takeOut({ draft, prompt: { text, files = [] } }: LeftMessage): void {
    const { store, memory, attachments } = this.#needs;
    removeFromDraft(memory, draft, text);
    const urls = new Set(files.map(({ url }) => url));
    attachments.remove(
      store.get().attachments.filter((one) => one.draft === draft && urls.has(one.file?.url ?? "")),
    );
    const { notice } = store.get();
    if (notice?.text === NOT_SENT || notice?.afterwards === NOT_SENT) store.set({ notice: undefined });
    this.#tellDraftsChanged();
  }

  #tellDraftsChanged(): void {
    const { store } = this.#needs;
    store.set({ changedDrafts: store.get().changedDrafts + 1 });
  }
}
