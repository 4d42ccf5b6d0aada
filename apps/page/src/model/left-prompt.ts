// Keeps messages that were on their way when the page was left. Each goes back into its draft. If the engine gets it
// all the same, the next page takes it out of the draft, or it would be sent twice.
import type { AttachedFile } from "../server/client.ts";
import { type Feed, handOver, type SentMessage } from "./arrival.ts";
import { type Memory, recallJson } from "./memory.ts";
import type { Delivery } from "./sent-prompts.ts";

const NAME = "left";

export interface LeftMessage {
  draft: string;
  message: SentMessage;
  files: readonly AttachedFile[];
}

export function noteLeft(memory: Memory, { draft, sent: message, prompt: { files = [] } }: Delivery): void {
  if (message) keep(memory, [...recall(memory), { draft, message, files }]);
}

/** Looks for all left messages. `onArrived` is called for each one that the engine has got. */
export function settleLeft(memory: Memory, feed: Feed, onArrived: (left: LeftMessage) => void): void {
  for (const left of recall(memory)) {
    const settle = () =>
      keep(
        memory,
        recall(memory).filter(({ message }) => message.id !== left.message.id),
      );
    const arrived = handOver(feed, left.message, async () => {}).then(() => onArrived(left));
    void arrived.catch(() => {}).then(settle);
  }
}

function recall(memory: Memory): readonly LeftMessage[] {
  const left: unknown = recallJson(memory, NAME);
  return Array.isArray(left) ? left : [];
}

function keep(memory: Memory, left: readonly LeftMessage[]): void {
  memory.keep(NAME, left.length > 0 ? JSON.stringify(left) : "");
}
