// Keeps each message until the engine has it. If the page ends before, however suddenly, the next page puts the message
// back into its draft. If the engine has got a message that is back in its draft, it is taken out again, or it would be
// sent twice.
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import { type Feed, handOver } from "./arrival.ts";
import { type Memory, recallJson } from "./memory.ts";
import type { Delivery } from "./sent-prompts.ts";

const NAME = "on-the-way";

export interface LeftMessage extends Pick<Delivery, "id" | "draft" | "prompt" | "sent"> {
  /** True if the message is in its draft again, though the engine may have it. */
  isBack?: true;
}

export function noteOnTheWay(memory: Memory, { id, draft, prompt, sent }: LeftMessage, isBack?: true): void {
  // The person hasn't written this one.
  if (prompt.text === RECOVERY_PROMPT) return;
  const all = recall(memory);
  const place = all.findIndex((one) => one.id === id);
  keep(memory, all.toSpliced(place < 0 ? all.length : place, 1, { id, draft, prompt, sent, isBack }));
}

/** Forgets a message whose fate is known, unless it is back in its draft: then `settleLeft` looks for it. */
export function noteSettled(memory: Memory, id: string): void {
  keep(
    memory,
    recall(memory).filter((one) => one.id !== id || one.isBack),
  );
}

/** Returns the messages that were on their way when the page before this one ended, the newest first. */
export function takeLeft(memory: Memory): readonly LeftMessage[] {
  const all = recall(memory);
  keep(
    memory,
    all.filter(({ sent }) => sent).map((one) => ({ ...one, isBack: true })),
  );
  return all.filter(({ isBack }) => !isBack).toReversed();
}

/** Forgets the messages to a deleted conversation. */
export function forgetLeft(memory: Memory, conversationId: string): void {
  keep(
    memory,
    recall(memory).filter(({ sent }) => sent?.conversationId !== conversationId),
  );
}

/**
 * Looks for the messages that are back in drafts whose names begin like this: those of the feed's workspace.
 * `onArrived` is called for each message that the engine has got.
 */
export function settleLeft(
  memory: Memory,
  feed: Feed,
  drafts: string,
  onArrived: (left: LeftMessage) => void,
): void {
  for (const left of recall(memory)) {
    if (!left.isBack || !left.sent || !left.draft.startsWith(drafts)) continue;
    const arrival = handOver(feed, left.sent, async () => {});
    void arrival.then(
      () => forget(memory, left.id) && onArrived(left),
      () => forget(memory, left.id),
    );
  }
}

/** Returns false if the message was forgotten before. */
function forget(memory: Memory, id: string): boolean {
  const others = withoutOne(memory, id);
  const isKnown = others.length < recall(memory).length;
  keep(memory, others);
  return isKnown;
}

const withoutOne = (memory: Memory, id: string) => recall(memory).filter((one) => one.id !== id);

function recall(memory: Memory): readonly LeftMessage[] {
  const left: unknown = recallJson(memory, NAME);
  return Array.isArray(left) ? left : [];
}

function keep(memory: Memory, left: readonly LeftMessage[]): void {
  memory.keep(NAME, left.length > 0 ? JSON.stringify(left) : "");
}
