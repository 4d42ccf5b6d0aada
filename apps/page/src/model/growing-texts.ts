// The texts that the agent is writing. The engine stores one empty at its start and whole at its end; in between it
// exists only in events, and here.
import type { TextNews } from "../server/events.ts";
import type { Message, Part } from "../server/shapes.ts";

export class GrowingTexts {
  /** By part. One whose start was missed is not among them: its middle would read as a beginning. */
  readonly #texts = new Map<string, { messageId: string; text: string; hasEnded: boolean }>();

  /** Those of other conversations are followed too, as the person may turn there. */
  take({ step, messageId, partId, text }: TextNews, isShown: boolean): void {
    if (step === "piece") {
      const known = this.#texts.get(partId);
      if (known) known.text += text;
      return;
    }
    // The stream of the model broke off, and the engine begins anew.
    if (step === "start")
      for (const [id, other] of this.#texts)
        if (other.messageId === messageId && !other.hasEnded) this.#texts.delete(id);
    const hasEnded = step === "end";
    if (hasEnded && !isShown) this.#texts.delete(partId);
    else this.#texts.set(partId, { messageId, text, hasEnded });
  }

  /** With all that has been written so far. What has not changed stays the same object. */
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
