// Hands prompts to the engine and remembers them: one that never arrived can be sent again.
import type { EngineClient, Prompt } from "../server/client.ts";
import { Refusal } from "../server/request.ts";
import type { Message } from "../server/shapes.ts";
import type { Memory } from "./memory.ts";

const TITLE_LENGTH = 60;
const KEPT_AS = "last-sent";
/** In so many conversations the last prompt is remembered. */
const CONVERSATIONS_KEPT = 5;
/** How long the engine may take to begin with a prompt that is to be stopped. */
const BEGIN_LIMIT_MS = 3_000;
const LOOK_MS = 100;
const ARRIVAL_LOOKS = 5;
const ARRIVAL_LOOK_MS = 1_000;
const ARRIVAL_MESSAGES = 20;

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
  /** The last message before it. */
  after: string;
  /** The conversation, as soon as it is there. */
  goesTo: string;
  /** The person has stopped it while it was on its way. */
  isStopped: boolean;
  /** From now on it is the engine's. */
  onAccepted(): void;
}

export class SentPrompts {
  readonly #memory: Memory;
  /** The new conversation, once it has its first prompt; those that follow at once belong there, too. */
  #begun: Promise<string> | undefined;

  constructor(memory: Memory) {
    this.#memory = memory;
  }

  /** The person has turned to another conversation: the next prompt without one begins its own. */
  turnAway(): void {
    this.#begun = undefined;
  }

  /** Answers the id of the conversation that the prompt has begun, unless the person has turned away meanwhile. */
  async send(engine: EngineClient, delivery: Delivery): Promise<string | undefined> {
    const known = delivery.conversationId || (await this.#begun);
    if (known) {
      await this.#deliver(engine, known, delivery);
      return undefined;
    }
    const begun = this.#begin(engine, delivery);
    this.#begun = begun;
    const id = await begun.catch((error) => {
      if (this.#begun === begun) this.#begun = undefined;
      throw error;
    });
    return this.#begun === begun ? id : undefined;
  }

  async #begin(engine: EngineClient, delivery: Delivery): Promise<string> {
    const { id } = await engine.create(titleFor(delivery.prompt));
    await this.#deliver(engine, id, delivery).catch(async (error) => {
      // Refused: the conversation just created is empty, and goes. Without any answer the agent may be at work in it.
      if (error instanceof Refusal) await engine.remove(id).catch(() => {});
      throw error;
    });
    return id;
  }

  async #deliver(engine: EngineClient, id: string, delivery: Delivery): Promise<void> {
    const { prompt } = delivery;
    delivery.goesTo = id;
    this.remember(delivery, id);
    await engine.prompt(id, prompt).catch(async (error) => {
      // The answer may have got lost on its way back.
      if (error instanceof Refusal || !(await hasArrived(engine, id, delivery))) throw error;
    });
    delivery.onAccepted();
    if (delivery.isStopped) await stopBegun(engine, id);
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
    const kept = this.#memory.recall(KEPT_AS);
    const sent: unknown = kept ? JSON.parse(kept) : [];
    return Array.isArray(sent) ? sent : [];
  }

  set #sent(sent: readonly SentPrompt[]) {
    this.#memory.keep(KEPT_AS, sent.length > 0 ? JSON.stringify(sent.slice(0, CONVERSATIONS_KEPT)) : "");
  }
}

/** Looks for a while: the server may just be starting again, or still be handing it over. */
export async function hasArrived(
  engine: EngineClient,
  id: string,
  { prompt, after }: Pick<Delivery, "prompt" | "after">,
): Promise<boolean> {
  for (let look = 0; look < ARRIVAL_LOOKS; look++) {
    await pause(ARRIVAL_LOOK_MS);
    const messages = await engine.messages(id, ARRIVAL_MESSAGES).catch(() => []);
    if (messages.slice(messages.findIndex((one) => one.id === after) + 1).some(isIt)) return true;
  }
  return false;

  function isIt({ role, parts }: Message): boolean {
    // A command's text is another one by now.
    const isCommand = prompt.text.startsWith("/");
    const isSame = parts.some((part) => part.kind === "text" && part.text === prompt.text);
    return role === "user" && (isCommand || isSame);
  }
}

/** A stop that came before the turn has begun would stop nothing. */
async function stopBegun(engine: EngineClient, id: string): Promise<void> {
  const end = performance.now() + BEGIN_LIMIT_MS;
  while (performance.now() < end && !(await engine.busy()).has(id)) await pause(LOOK_MS);
  await engine.stop(id);
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

function titleFor({ text, files = [] }: Prompt): string {
  const [line = ""] = (text.trim() || files[0]?.name || "").split("\n");
  if (line.length <= TITLE_LENGTH) return line;
  // An emoji takes two places, and must not be cut in half.
  const beginning = line.slice(0, TITLE_LENGTH - 1).replace(/[\uD800-\uDBFF]$/, "");
  return `${beginning.trimEnd()}…`;
}
