// A prompt that was on its way when the page was left is in its draft again. If the engine has got it all the same, the
// next page takes it out, or it would be sent twice.
import type { EngineClient } from "../server/client.ts";
import { type Expected, hasArrived } from "./arrival.ts";
import { type Memory, recallJson } from "./memory.ts";
import type { Delivery } from "./sent-prompts.ts";

const NAME = "left";

interface Left {
  draft: string;
  expected?: Expected | undefined;
}

export function noteLeft(memory: Memory, { draft, expected }: Delivery): void {
  const left: Left = { draft, expected };
  if (expected) memory.keep(NAME, JSON.stringify(left));
}

/** Answers whether a draft has changed. */
export async function settleLeft(memory: Memory, engine: EngineClient): Promise<boolean> {
  const left = recallJson<Left>(memory, NAME);
  memory.keep(NAME, "");
  if (!left?.expected || !(await hasArrived(engine, left.expected))) return false;
  const { draft, expected } = left;
  const { text } = expected;
  const written = memory.recall(draft);
  if (written !== text && !written.startsWith(`${text}\n\n`)) return false;
  memory.keep(draft, written.slice(text.length).trimStart());
  return true;
}
