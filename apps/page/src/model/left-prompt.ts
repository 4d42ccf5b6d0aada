// A prompt that was on its way when the page was left is in its draft again. If the engine has got it all the same, the
// next page takes it out, or it would be sent twice.
import type { EngineClient } from "../server/client.ts";
import type { Memory } from "./memory.ts";
import { type Delivery, hasArrived } from "./sent-prompts.ts";

const NAME = "left";

interface Left {
  draft: string;
  /** The conversation to which it was going. */
  id: string;
  text: string;
  after: string;
}

export function noteLeft(memory: Memory, { draft, goesTo: id, prompt, after }: Delivery): void {
  const left: Left = { draft, id, text: prompt.text, after };
  if (id) memory.keep(NAME, JSON.stringify(left));
}

/** Answers whether a draft has changed. */
export async function settleLeft(memory: Memory, engine: EngineClient): Promise<boolean> {
  const kept = memory.recall(NAME);
  if (!kept) return false;
  memory.keep(NAME, "");
  const { draft, id, text, after }: Left = JSON.parse(kept);
  if (!(await hasArrived(engine, id, { prompt: { text }, after }))) return false;
  const written = memory.recall(draft);
  if (written !== text && !written.startsWith(`${text}\n\n`)) return false;
  memory.keep(draft, written.slice(text.length).trimStart());
  return true;
}
