// Keeps each message until the engine has it. If the page ends before, however suddenly, the next page puts the message
// back into its draft. If the engine has got a message that is back in its draft, it is taken out again, or it would be
// sent twice.
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import { type Feed, handOver } from "./arrival.ts";
import { type Memory, recallJson } from "./memory.ts";
import type { Delivery } from "./sent-prompts.ts";

const NAME = "on-the-way";

/**
 * Name of the lock that this page holds as long as it lives. The tabs of a browser share their memory, and can tell by
 * the lock whether the page that sends a message is still there.
 */
const PAGE = `page-${Math.random()}`;

export interface LeftMessage extends Pick<Delivery, "id" | "draft" | "prompt" | "sent"> {
  /** Name of the page that sends the message. */
  page: string;
  /** True if the message is in its draft again, though the engine may have it. */
  isBack?: true;
}

export function noteOnTheWay(memory: Memory, { id, draft, prompt, sent }: Delivery, isBack?: true): void {
  // The person hasn't written this one.
  if (prompt.text === RECOVERY_PROMPT) return;
  const all = recall(memory);
  const place = all.findIndex((one) => one.id === id);
  const noted = { id, draft, prompt, sent, page: PAGE, isBack };
  keep(memory, all.toSpliced(place < 0 ? all.length : place, 1, noted));
}

/** Forgets a message whose fate is known, unless it is back in its draft: then `settleLeft` looks for it. */
export function noteSettled(memory: Memory, id: string): void {
  keep(
    memory,
    recall(memory).filter((one) => one.id !== id || one.isBack),
  );
}

/**
 * Calls `onLeft` with the messages that were on their way when their page ended, the newest first. Those of another tab
 * come once that is closed.
 */
export function takeLeft(memory: Memory, onLeft: (left: readonly LeftMessage[]) => void): void {
  // A page that came over plain HTTP from another computer has no locks.
  const locks: LockManager | undefined = navigator.locks;
  void locks?.request(PAGE, () => new Promise(() => {}));
  for (const page of new Set(recall(memory).map((one) => one.page))) {
    const take = () => onLeft(takeFrom(memory, page));
    if (locks) void locks.request(page, take);
    else take();
  }
}

/**
 * Takes the messages that a page has left. Those that may have reached the engine stay noted as being back in their
 * drafts, for `settleLeft`.
 */
function takeFrom(memory: Memory, page: string): readonly LeftMessage[] {
  const all = recall(memory);
  const left = all.filter((one) => one.page === page && !one.isBack);
  const others = all.filter((one) => !left.includes(one) || one.sent);
  keep(
    memory,
    others.map((one) => (left.includes(one) ? { ...one, isBack: true } : one)),
  );
  return left.toReversed();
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
  const all = recall(memory);
  const others = all.filter((one) => one.id !== id);
  keep(memory, others);
  return others.length < all.length;
}

function recall(memory: Memory): readonly LeftMessage[] {
  const left: unknown = recallJson(memory, NAME);
  return Array.isArray(left) ? left : [];
}

function keep(memory: Memory, left: readonly LeftMessage[]): void {
  memory.keep(NAME, left.length > 0 ? JSON.stringify(left) : "");
}
