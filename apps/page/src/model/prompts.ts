// What the person sends, from the composer until the engine has it. What doesn't arrive goes back into its draft.
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import type { Prompt } from "../server/client.ts";
import type { ModelChoice } from "../server/shapes.ts";
import type { Attachments } from "./attachments.ts";
import { noteLeft, settleLeft } from "./left-prompt.ts";
import { LostModels, type NamedModel, tellSubstitute } from "./lost-model.ts";
import { addToDraft, draftOf, type Memory } from "./memory.ts";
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
  /** Another text whenever the organisation's models may have changed. */
  signs(): Promise<string>;
  /** Opens the conversation that a first prompt has created. */
  enter(conversationId: string): Promise<void>;
}

export class Prompts {
  readonly #needs: Needs;
  readonly #sent: SentPrompts;
  #lastSending = 0;
  /** Those that the engine has not accepted yet. */
  readonly #coming = new Set<Delivery>();
  readonly #lostModels = new LostModels();
  /** For a lost model of the message before; settled by now, or what the next one waits for. */
  #substitute: Promise<NamedModel | undefined> = Promise.resolve(undefined);

  constructor(needs: Needs) {
    this.#needs = needs;
    this.#sent = new SentPrompts(needs.memory);
    for (const { draft, prompt } of this.#sent.stranded) this.#takeBackPrompt(draft, prompt);
  }

  /** False when the prompt didn't reach the engine. `onLeave` is called if the page is left before it has. */
  async send(prompt: Prompt, onLeave = () => {}): Promise<boolean> {
    const { store } = this.#needs;
    const feed = this.#needs.feed();
    const id = ++this.#lastSending;
    const isSent = await this.#needs.attempt(async () => {
      if (!feed || store.get().phase.name !== "ready") throw new Error("The engine isn't ready yet.");
      const { conversationId, messages, signIn, workspaceId } = store.get();
      if (signIn === "unchecked") throw new Error("Your sign-in is being checked. Try again in a moment.");
      if (signIn !== "fine") throw new Error("Sign in to your organisation first.");
      const files = (prompt.files ?? []).map(({ name }) => name);
      const after = messages.at(-1)?.id ?? "";
      store.set({ sending: { id, conversationId, text: prompt.text, files, after } });
      const draft = draftOf(workspaceId, conversationId);
      const delivery = this.#beginDelivery({ conversationId, prompt, draft, after }, onLeave);
      // Without a choice the engine takes the conversation's last one.
      const wanted = prompt.model ?? messages.findLast((message) => message.model)?.model;
      if (messages.at(-1)?.failure) this.doubtModels();
      // One after the other, so that no message overtakes another; a failure must not stop those after it.
      this.#substitute = this.#substitute
        .then(() => (wanted ? this.#replaceLost(draft, wanted) : undefined))
        .catch(() => undefined);
      const model = await this.#substitute;
      if (model) delivery.prompt = { ...prompt, model };
      const created = await this.#sent.send(feed.engine, delivery).finally(() => {
        delivery.onAccepted();
        this.#coming.delete(delivery);
      });
      if (created) await this.#enter(created);
      if (model) tellSubstitute(store, model);
      await feed.catchUp().catch(() => {});
    });
    // Another one may be on its way by now.
    if (store.get().sending?.id === id) store.set({ sending: undefined });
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
    const onAccepted = () => window.removeEventListener("pagehide", leave);
    const delivery: Delivery = { ...about, goesTo: "", isStopped: false, onAccepted };
    window.addEventListener("pagehide", leave);
    this.#coming.add(delivery);
    // Nobody has written that one.
    if (about.prompt.text !== RECOVERY_PROMPT) this.#sent.remember(delivery);
    return delivery;
  }

  async #enter(created: string): Promise<void> {
    // What has followed at once goes there, too.
    for (const one of this.#coming) one.conversationId ||= created;
    const { sending } = this.#needs.store.get();
    if (sending) this.#needs.store.set({ sending: { ...sending, conversationId: created } });
    await this.#needs.enter(created);
  }

  /** For a prompt that never arrived: with its model and its files. */
  async sendAgain(prompt: Prompt): Promise<void> {
    const { workspaceId, conversationId } = this.#needs.store.get();
    if (await this.send(prompt)) return;
    // By now nothing else shows it any more.
    this.#takeBackPrompt(draftOf(workspaceId, conversationId), prompt);
  }

  /** Has the agent go on with what was cut off. */
  async resume(): Promise<void> {
    await this.send({ text: RECOVERY_PROMPT, model: this.lastSent?.model });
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

  /** The draft gets back what has not reached the engine. */
  takeBack(draft: string, text: string, files: readonly Attachment[]): void {
    const { store, memory, attachments } = this.#needs;
    addToDraft(memory, draft, text);
    attachments.putBack(files);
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

  /** Tells it, too, when the model that is chosen for a draft is gone. */
  async checkModel(draft: string, wanted: ModelChoice): Promise<void> {
    const model = await this.#replaceLost(draft, wanted);
    if (model) tellSubstitute(this.#needs.store, model);
  }

  /** Keys or the engine's settings have changed, or an answer has failed. */
  doubtModels(): void {
    this.#lostModels.doubt();
  }

  #replaceLost(draft: string, wanted: ModelChoice): Promise<NamedModel | undefined> {
    const { signs, memory, store, feed } = this.#needs;
    return this.#lostModels.replace({ engine: feed()?.engine, signs, memory, store }, draft, wanted);
  }
}
