// Ends a turn after an answer whose end has no reason that the engine knows. Some servers of models name none, and some
// send nothing at all. The engine would ask the model for another answer, again and again.
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import type { EngineContext, PromptMessage } from "../plugin-host.ts";

/** Reasons with which the engine goes on, as it expects that the model has called a tool. */
const GOES_ON = new Set<unknown>(["unknown", "tool-calls"]);

export class EndlessTurns {
  readonly #engine: Pick<EngineContext, "read" | "change" | "replaceStored">;
  /** Paths of the empty answers with which the engine had begun. */
  readonly #begun = new Set<string>();
  /** Texts of the last answers, by session. Of a subagent, the agent that waits for it has yet to get the text. */
  readonly #answers = new Map<unknown, string>();

  constructor(engine: Pick<EngineContext, "read" | "change" | "replaceStored">) {
    this.#engine = engine;
  }

  /** Runs before each request to the model. */
  async beforeModel(messages: readonly PromptMessage[]): Promise<void> {
    for (const { parts } of messages) for (const part of parts) await this.#giveAnswer(part);
    const last = messages.at(-1);
    if (!last || !GOES_ON.has(last.info.finish) || last.parts.some(({ type }) => type === "tool")) return;
    const sessionId = asText(last.info.sessionID);
    const session = `/session/${sessionId}`;
    const begun = newestMessage(await this.#engine.read(`${session}/message?limit=1`));
    // A summary is to follow any answer.
    if (begun.summary === true || begun.parentID !== last.info.parentID) return;
    this.#begun.add(`${session}/message/${begun.id}`);
    this.#answers.set(sessionId, asText(last.parts.findLast(({ type }) => type === "text")?.text));
    await this.#engine.change("post", `${session}/abort`);
  }

  /** Gives a delegated task its answer: the engine takes the task for cancelled, as its subagent's turn was ended. */
  async #giveAnswer(part: JsonRecord): Promise<void> {
    const { status, input, metadata, time } = ensurePlainObject(part.state);
    const { sessionId } = ensurePlainObject(metadata);
    const output = this.#answers.get(sessionId);
    if (status !== "error" || output === undefined) return;
    this.#answers.delete(sessionId);
    const title = asText(ensurePlainObject(input).description);
    part.state = { status: "completed", input, output, title, metadata, time };
    await this.#engine.replaceStored(part);
  }

  /**
   * Removes the empty answers, which would read as if the person had stopped the turn. There are several if the person
   * has always written on at once, as the engine then doesn't rest in between.
   */
  onIdle(sessionId: string): void {
    for (const path of this.#begun) {
      if (!path.startsWith(`/session/${sessionId}/`)) continue;
      this.#begun.delete(path);
      void this.#engine.change("delete", path).catch(() => {});
    }
  }
}

export function newestMessage(history: unknown): JsonRecord {
  return ensurePlainObject(ensurePlainObject(Array.isArray(history) ? history.at(-1) : undefined).info);
}
