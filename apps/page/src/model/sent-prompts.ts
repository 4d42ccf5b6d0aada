// Hands prompts to the engine and remembers them: one that never arrived can be sent again.
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { EngineClient, Prompt } from "../server/client.ts";
import { STOPPED } from "../server/read-message.ts";
import { Refusal } from "../server/request.ts";
import { Dropped, type Expected, handOver, hasArrived, pause } from "./arrival.ts";
import { type Memory, recallJson } from "./memory.ts";
import type { WorkspaceFeed } from "./workspace-feed.ts";

const TITLE_LENGTH = 60;
const KEPT_AS = "last-sent";
/** In so many conversations the last prompt is remembered. */
const CONVERSATIONS_KEPT = 5;
/** How long the engine may take to begin with a prompt that is to be stopped. */
const BEGIN_LIMIT_MS = 3_000;
const LOOK_MS = 100;
/** The prompt with its answer, and another one that has followed. */
const NEWEST_MESSAGES = 4;

type Feed = Pick<WorkspaceFeed, "engine" | "failures">;

interface SentPrompt {
  /** Of the conversation; empty until the prompt goes there. */
  id: string;
  prompt: Prompt;
  draft: string;
}

export interface Delivery {
  /** Empty for one that begins a conversation. */
  conversationId: string;
  prompt: Prompt;
  /** Where it was written. */
  draft: string;
  /** The person's last message before it. */
  after: string;
  /** As soon as it is being handed over. */
  expected?: Expected;
  /** The person has stopped it while it was on its way. */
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
  /** By conversation, the message that has come of the last prompt. */
  readonly #lastArrived = new Map<string, string>();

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
      // Refused: the conversation just created is empty, and goes. Without any answer the agent may be at work in it.
      if (error instanceof Refusal || error instanceof Dropped) await feed.engine.remove(id).catch(() => {});
      throw error;
    });
    return id;
  }

  async #deliver(feed: Feed, id: string, delivery: Delivery): Promise<void> {
    const { engine } = feed;
    const { prompt } = delivery;
    const expected = {
      conversationId: id,
      text: prompt.text,
      after: [delivery.after, this.#lastArrived.get(id) ?? ""],
    };
    delivery.expected = expected;
    this.remember(delivery, id);
    const arrived = await handOver(feed, expected, () =>
      engine.prompt(id, prompt).catch(async (error) => {
        // The answer may have got lost on its way back.
        if (error instanceof Refusal || !(await hasArrived(engine, expected))) throw error;
      }),
    );
    this.#lastArrived.set(id, arrived);
    delivery.onArrived();
    if (delivery.isStopped) await stopBegun(engine, id, arrived);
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

/** A stop that came before the turn has begun would stop nothing. */
async function stopBegun(engine: EngineClient, id: string, promptId: string): Promise<void> {
  const end = performance.now() + BEGIN_LIMIT_MS;
  do {
    // It had begun after all. What goes on there now may have been asked from another window.
    if (await isAnswerStopped(engine, id, promptId)) return;
    if ((await engine.busy()).has(id)) break;
    await pause(LOOK_MS);
  } while (performance.now() < end);
  await engine.stop(id);
}

async function isAnswerStopped(engine: EngineClient, id: string, promptId: string): Promise<boolean> {
  const newest = await engine.messages(id, NEWEST_MESSAGES);
  const answer = newest.find((_, index) => newest[index - 1]?.id === promptId);
  return answer?.failure?.name === STOPPED;
}

function titleFor({ text, files = [] }: Prompt): string {
  const [line = ""] = (text.trim() || files[0]?.name || "").split("\n");
  if (line.length <= TITLE_LENGTH) return line;
  // An emoji takes two places, and must not be cut in half.
  const beginning = line.slice(0, TITLE_LENGTH - 1).replace(/[\uD800-\uDBFF]$/, "");
  return `${beginning.trimEnd()}…`;
}
