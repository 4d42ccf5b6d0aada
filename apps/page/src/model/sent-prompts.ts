// Sends prompts to the engine and remembers them, so that one that never arrived can be sent again.
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { Prompt } from "../server/client.ts";
import { isOutage, Refusal } from "../server/request.ts";
import { Dropped, type Feed, handOver, hasArrived, type SentMessage } from "./arrival.ts";
import { overlookedText } from "./failure-words.ts";
import { forgetLeft, noteOnTheWay } from "./left-prompt.ts";
import { type Memory, recallJson } from "./memory.ts";

const TITLE_LENGTH = 60;
const KEPT_AS = "last-sent";
/** Number of conversations whose latest prompt is remembered. */
const CONVERSATIONS_KEPT = 5;

interface SentPrompt {
  /** Id of the conversation. */
  id: string;
  prompt: Prompt;
}

export interface Delivery {
  /** Id of the message. */
  id: string;
  /** Empty for a prompt that begins a conversation. */
  conversationId: string;
  prompt: Prompt;
  /** Name of the draft in which the prompt was written. */
  draft: string;
  /** Time of the conversation's last message, by the engine's clock. */
  after: number;
  /** The message, once it may have reached the engine. */
  sent?: SentMessage | undefined;
  /** True if the person has stopped the prompt before it was accepted. */
  isStopped: boolean;
  /** Called when the engine has the message. */
  onArrived(): void;
}

/** A new conversation that has no id yet. Its first prompt sets `begun`, which resolves to the id. */
export interface Blank {
  begun?: Promise<string> | undefined;
}

export class SentPrompts {
  readonly #memory: Memory;
  /** The conversation that has not begun and is open now. Prompts that follow at once belong there, too. */
  blank: Blank = {};
  /**
   * Sends one prompt after the other in each conversation. Of two that are on their way together, the engine may store
   * either first.
   */
  readonly #inOrder = new KeyedChain();

  constructor(memory: Memory) {
    this.#memory = memory;
  }

  /** Called when the person turns to another conversation: the next prompt without one begins its own. */
  turnAway(): void {
    this.blank = {};
  }

  /**
   * Sends a prompt. Returns the id of the conversation that it has begun, unless the person has turned away meanwhile.
   */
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
      // Remove the conversation just created, as it is empty. If no answer came at all, keep it: the agent may be at
      // work in it.
      if (!delivery.sent) await feed.engine.remove(id).catch(() => {});
      throw error;
    });
    return id;
  }

  async #deliver(feed: Feed, conversationId: string, delivery: Delivery): Promise<void> {
    const { engine } = feed;
    const { id, prompt } = delivery;
    const message = { id, conversationId, text: prompt.text };
    this.#remember(conversationId, prompt);
    delivery.sent = message;
    noteOnTheWay(this.#memory, delivery);
    const post = async () => {
      await engine.prompt(conversationId, id, prompt).catch(async (error) => {
        // After a lost connection, look for the message: only the answer may be missing.
        if (!isOutage(error) || !(await hasArrived(engine, message))) throw error;
      });
      // Stop again, as an earlier stop may have overtaken the prompt. The server keeps this one until the turn has
      // begun.
      if (delivery.isStopped) await engine.stop(conversationId);
    };
    const stored = await handOver(feed, message, post).catch((error) => {
      if (error instanceof Dropped || (error instanceof Refusal && !isOutage(error)))
        delivery.sent = undefined;
      throw error;
    });
    if (stored < delivery.after) {
      // The clock was set back since the last message, and messages are ordered by time. The new one stands above the
      // last answer, so the agent would take it for answered.
      await engine.removeMessage(conversationId, id);
      delivery.sent = undefined;
      throw new Error(overlookedText(delivery.after));
    }
    delivery.onArrived();
  }

  #remember(id: string, prompt: Prompt): void {
    this.#sent = [{ id, prompt }, ...this.#sent.filter((one) => one.id !== id)];
  }

  lastOf(conversationId: string): Prompt | undefined {
    return this.#sent.find(({ id }) => id === conversationId)?.prompt;
  }

  /** Forgets a prompt that is in the draft again: offered in two places, it would be sent twice. */
  forget(text: string): void {
    this.#sent = this.#sent.filter(({ prompt }) => prompt.text !== text);
  }

  /** Forgets the prompts of a deleted conversation. */
  forgetConversation(conversationId: string): void {
    forgetLeft(this.#memory, conversationId);
    this.#sent = this.#sent.filter(({ id }) => id !== conversationId);
  }

  /** The remembered prompts, one for each conversation, the newest first. */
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
  // Don't cut an emoji in half, as it takes two places.
  const beginning = line.slice(0, TITLE_LENGTH - 1).replace(/[\uD800-\uDBFF]$/, "");
  return `${beginning.trimEnd()}…`;
}
