// Ends a turn after an answer whose end has no reason that the engine knows. Some servers of models name none, and some
// send nothing at all. The engine would ask the model for another answer, again and again.
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import type { EngineContext, PromptMessage } from "../plugin-host.ts";

/** Reasons with which the engine goes on, as it expects that the model has called a tool. */
const GOES_ON = new Set<unknown>(["unknown", "tool-calls"]);

export class EndlessTurns {
  readonly #engine: Pick<EngineContext, "read" | "change">;
  /** Paths of the empty answers with which the engine had begun, by session. */
  readonly #begun = new Map<string, string>();

  constructor(engine: Pick<EngineContext, "read" | "change">) {
    this.#engine = engine;
  }

  /** Runs before each request to the model. */
  async beforeModel(messages: readonly PromptMessage[]): Promise<void> {
    const last = messages.at(-1);
    if (!last || !GOES_ON.has(last.info.finish) || last.parts.some(({ type }) => type === "tool")) return;
    const sessionId = asText(last.info.sessionID);
    const session = `/session/${sessionId}`;
    const begun = newestMessage(await this.#engine.read(`${session}/message?limit=1`));
    // A summary is to follow any answer.
    if (begun.summary === true || begun.parentID !== last.info.parentID) return;
    this.#begun.set(sessionId, `${session}/message/${begun.id}`);
    await this.#engine.change("post", `${session}/abort`);
  }

  /** Removes the empty answer, which would read as if the person had stopped the turn. */
  onIdle(sessionId: string): void {
    const begun = this.#begun.get(sessionId);
    if (begun && this.#begun.delete(sessionId)) void this.#engine.change("delete", begun).catch(() => {});
  }
}

function newestMessage(history: unknown): JsonRecord {
  return ensurePlainObject(ensurePlainObject(Array.isArray(history) ? history.at(-1) : undefined).info);
}
