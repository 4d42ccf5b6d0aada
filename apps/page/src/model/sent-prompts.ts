// Hands prompts to the engine and remembers them: one that never arrived can be sent again.
import type { EngineClient, Prompt } from "../server/client.ts";
import { Refusal } from "../server/request.ts";
import type { Memory } from "./memory.ts";

const TITLE_LENGTH = 60;
const KEPT_AS = "last-sent";
/** In so many conversations the last prompt is remembered. */
const CONVERSATIONS_KEPT = 5;

interface SentPrompt {
  /** Of the conversation. */
  id: string;
  prompt: Prompt;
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
  async send(engine: EngineClient, conversationId: string, prompt: Prompt): Promise<string | undefined> {
    const known = conversationId || (await this.#begun);
    if (known) {
      await this.#deliver(engine, known, prompt);
      return undefined;
    }
    const begun = this.#begin(engine, prompt);
    this.#begun = begun;
    const id = await begun.catch((error) => {
      if (this.#begun === begun) this.#begun = undefined;
      throw error;
    });
    return this.#begun === begun ? id : undefined;
  }

  async #begin(engine: EngineClient, prompt: Prompt): Promise<string> {
    const { id } = await engine.create(titleFor(prompt));
    await this.#deliver(engine, id, prompt).catch(async (error) => {
      // Refused: the conversation just created is empty, and goes. Without any answer the agent may be at work in it.
      if (error instanceof Refusal) await engine.remove(id).catch(() => {});
      throw error;
    });
    return id;
  }

  async #deliver(engine: EngineClient, id: string, prompt: Prompt): Promise<void> {
    this.#sent = [{ id, prompt }, ...this.#sent.filter((one) => one.id !== id)];
    await engine.prompt(id, prompt);
  }

  lastOf(conversationId: string): Prompt | undefined {
    return this.#sent.find(({ id }) => id === conversationId)?.prompt;
  }

  /** It is in the draft again; offered in two places it would be sent twice. */
  forget(text: string): void {
    this.#sent = this.#sent.filter(({ prompt }) => prompt.text !== text);
  }

  /** The newest first, one for each conversation. */
  get #sent(): readonly SentPrompt[] {
    const kept = this.#memory.recall(KEPT_AS);
    const sent: unknown = kept ? JSON.parse(kept) : [];
    return Array.isArray(sent) ? sent : [];
  }

  set #sent(sent: readonly SentPrompt[]) {
    this.#memory.keep(KEPT_AS, JSON.stringify(sent.slice(0, CONVERSATIONS_KEPT)));
  }
}

function titleFor({ text, files = [] }: Prompt): string {
  const [line = ""] = (text.trim() || files[0]?.name || "").split("\n");
  if (line.length <= TITLE_LENGTH) return line;
  // An emoji takes two places, and must not be cut in half.
  const beginning = line.slice(0, TITLE_LENGTH - 1).replace(/[\uD800-\uDBFF]$/, "");
  return `${beginning.trimEnd()}…`;
}
