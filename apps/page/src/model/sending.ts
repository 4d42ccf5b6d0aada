// A prompt is on the screen from Enter on: first as the page has it, then as the engine has it, and never as both.
import type { Message } from "../server/shapes.ts";
import type { Sending, State } from "./state.ts";
import { promptsAfter } from "./transcript.ts";

/** Of those for one conversation. They arrive in their order. */
export function notYetThere(sending: readonly Sending[], messages: readonly Message[]): readonly Sending[] {
  const [first] = sending;
  return first ? sending.slice(promptsAfter(messages, [first.after]).length) : sending;
}

/** Those behind it are expected after its message, or in its place. */
export function withoutSending({ sending, messages }: State, id: number, hasArrived: boolean): Sending[] {
  const done = sending.find((one) => one.id === id);
  const others = sending.filter((one) => one !== done);
  if (!done) return others;
  const after = (hasArrived && promptsAfter(messages, [done.after])[0]?.id) || done.after;
  return others.map((one) => (one.conversationId === done.conversationId ? { ...one, after } : one));
}
