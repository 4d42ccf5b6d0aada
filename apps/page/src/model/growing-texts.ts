// Keeps the texts that the agent is writing. The engine stores each text empty at its start and whole at its end. In
// between, it exists only in events, and here.
import type { TextNews } from "../server/events.ts";
import type { Message, Part } from "../server/shapes.ts";

export class GrowingTexts {
  /** Texts by part. One whose start was missed is left out, as its middle would read as a beginning. */
  readonly #texts = new Map<string, { messageId: string; text: string; hasEnded: boolean }>();

  /** Takes the next piece of a text. Other conversations are followed too, as the person may turn to them. */
  take({ step, messageId, partId, text }: TextNews, isShown: boolean): void {
    if (step === "piece") {
      const known = this.#texts.get(partId);
      if (known) known.text += text;
      return;
    }
    // A new text in the same message means that the model's stream broke off and the engine begins anew.
    if (step === "start")
      for (const [id, other] of this.#texts)
        if (other.messageId === messageId && !other.hasEnded) this.#texts.delete(id);
    const hasEnded = step === "end";
    if (hasEnded && !isShown) this.#texts.delete(partId);
    else this.#texts.set(partId, { messageId, text, hasEnded });
  }

  /** Puts the texts written so far into their messages. Whatever has not changed stays the same object. */
  fill(messages: readonly Message[]): readonly Message[] {
    let filled = messages;
    for (const [id, { messageId, text }] of this.#texts) {
      const index = filled.findLastIndex((message) => message.id === messageId);
      const message = filled[index];
      if (!message) continue;
      const before = message.parts.find((part) => part.id === id);
      const isStored = before ? before.kind !== "text" || !before.isGrowing : !message.isUnfinished;
      if (isStored || message.isSummary) {
        this.#texts.delete(id);
        continue;
      }
      if (before?.kind === "text" && before.text === text) continue;
      const now: Part = { kind: "text", id, text, isGrowing: true };
      const parts = before
        ? message.parts.map((part) => (part === before ? now : part))
        : [...message.parts, now];
      filled = filled.with(index, { ...message, parts });
    }
    return filled;
  }
}
