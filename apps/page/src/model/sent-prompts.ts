// Hands prompts to the engine and remembers them: one that never arrived can be sent again.
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { Prompt } from "../server/client.ts";
import { isOutage, Refusal } from "../server/request.ts";
import { Dropped, type Feed, handOver, hasArrived, type SentMessage } from "./arrival.ts";
import { overlookedText } from "./failure-words.ts";
import { type Memory, recallJson } from "./memory.ts";

const TITLE_LENGTH = 60;
const KEPT_AS = "last-sent";
/** In so many conversations the last prompt is remembered. */
const CONVERSATIONS_KEPT = 5;

interface SentPrompt {
  /** Of the conversation; empty until the prompt goes there. */
  id: string;
  prompt: Prompt;
  draft: string;
}

export interface Delivery {
  /** Of the message. */
  id: string;
  /** Empty for one that begins a conversation. */
  conversationId: string;
  prompt: Prompt;
  /** Where it was written. */
  draft: string;
  /** When the conversation's last message came, by the engine's clock. */
  after: number;
  /** What may have reached the engine by now. */
  sent?: SentMessage | undefined;
  /** The person has stopped it before it was accepted. */
  isStopped: boolean;
  /** From now on it is the engine's. */
  onArrived(): void;
}

/** A new conversation, from its empty page on; `begun` once it has its first prompt. */
export interface Blank {
  begun?: Promise<string> | undefined;
}

export class SentPrompts {
  readonly #memory: Memory;
  /** Where a prompt without a conversation is written now; those that follow at once belong there, too. */
  blank: Blank = {};
  /** By conversation. Of two prompts that are on their way together, the engine may store either first. */
  readonly #inOrder = new KeyedChain();

  constructor(memory: Memory) {
    this.#memory = memory;
  }

  /** The person has turned to another conversation: the next prompt without one begins its own. */
  turnAway(): void {
    this.blank = {};
  }

  /** Answers the id of the conversation that the prompt has begun, unless the person has turned away meanwhile. */
  async send(feed: Feed, delivery: Delivery, blank = this.blank): Promise<string | undefined> {
    const known = delivery.conversationId || (await blank.begun);
    if (known) {
      await this.#inOrder.run(known, () => this.#deliver(feed, known, delivery));
      return undefined;
    }
    const begun = this.#begin(feed, delivery);
    blank.begun = begun;
    const id = await begun.catch((error) => {
      if (blank.begun === begun) blank.begun = undefined;
      throw error;
    });
    return blank === this.blank && blank.begun === begun ? id : undefined;
  }

  async #begin(feed: Feed, delivery: Delivery): Promise<string> {
    const { id } = await feed.engine.create(titleFor(delivery.prompt));
    await this.#deliver(feed, id, delivery).catch(async (error) => {
      // The conversation just created is empty, and goes. Without any answer the agent may be at work in it.
      if (!delivery.sent) await feed.engine.remove(id).catch(() => {});
      throw error;
    });
    return id;
  }

  async #deliver(feed: Feed, conversationId: string, delivery: Delivery): Promise<void> {
    const { engine } = feed;
    const { id, prompt } = delivery;
    const message = { id, conversationId, text: prompt.text };
    this.remember(delivery, conversationId);
    delivery.sent = message;
    const post = async () => {
      await engine.prompt(conversationId, id, prompt).catch(async (error) => {
        // The answer may have got lost on its way back.
        if (!isOutage(error) || !(await hasArrived(engine, message))) throw error;
      });
      // A stop that was sent before may have overtaken the prompt. The server keeps this one until the turn has begun.
      if (delivery.isStopped) await engine.stop(conversationId);
    };
    const stored = await handOver(feed, message, post).catch((error) => {
      if (error instanceof Dropped || (error instanceof Refusal && !isOutage(error)))
        delivery.sent = undefined;
      throw error;
    });
    if (stored < delivery.after) {
      // It stands above the messages of a clock that was ahead, where the agent takes it for answered long ago.
      await engine.removeMessage(conversationId, id);
      delivery.sent = undefined;
      throw new Error(overlookedText(delivery.after));
    }
    delivery.onArrived();
  }

  /** Without a conversation's id it is on its way there: only here, as the draft is empty already. */
  remember({ prompt, draft }: Delivery, id = ""): void {
    const isSame = (one: SentPrompt) =>
      one.id ? one.id === id : one.draft === draft && one.prompt.text === prompt.text;
    this.#sent = [{ id, prompt, draft }, ...this.#sent.filter((one) => !isSame(one))];
  }

  /** Those that were on their way when the app was killed. */
  get stranded(): readonly SentPrompt[] {
    return this.#sent.filter(({ id }) => !id);
  }

  lastOf(conversationId: string): Prompt | undefined {
    return this.#sent.find(({ id }) => id === conversationId)?.prompt;
  }

  /** It is in the draft again; offered in two places it would be sent twice. */
  forget(text: string): void {
    this.#sent = this.#sent.filter(({ prompt }) => prompt.text !== text);
  }

  /** The conversation is deleted. */
  forgetConversation(conversationId: string): void {
    this.#sent = this.#sent.filter(({ id }) => id !== conversationId);
  }

  /** The newest first, one for each conversation. */
  get #sent(): readonly SentPrompt[] {
    const sent: unknown = recallJson(this.#memory, KEPT_AS);
    return Array.isArray(sent) ? sent : [];
  }

  set #sent(sent: readonly SentPrompt[]) {
    this.#memory.keep(KEPT_AS, sent.length > 0 ? JSON.stringify(sent.slice(0, CONVERSATIONS_KEPT)) : "");
  }
}

function titleFor({ text, files = [] }: Prompt): string {
  const [line = ""] = (text.trim() || files[0]?.name || "").split("\n");
  if (line.length <= TITLE_LENGTH) return line;
  // An emoji takes two places, and must not be cut in half.
  const beginning = line.slice(0, TITLE_LENGTH - 1).replace(/[\uD800-\uDBFF]$/, "");
  return `${beginning.trimEnd()}…`;
}
