// Merges newly read messages into the known ones. Whatever has not changed stays the same object, so that the page need
// not draw it again.
import { STOPPED } from "../server/read-message.ts";
import type { Message, Part } from "../server/shapes.ts";
import type { Sending } from "./state.ts";

export interface Transcript {
  messages: readonly Message[];
  hasEarlier: boolean;
}

/** Counts the newest messages that may have changed: those from the last answer on. */
export function countChanging(messages: readonly Message[]): number {
  const last = messages.findLastIndex(({ role }) => role === "assistant");
  return messages.length - Math.max(last, 0);
}

/**
 * Returns the message at which the conversation has stopped without an end, or undefined if the last one is answered.
 */
export function findOpenEnd(messages: readonly Message[]): Message | undefined {
  const answer = messages.findLast(({ role }) => role === "assistant");
  const last = messages.at(-1);
  return answer?.isUnfinished ? answer : last?.role === "user" ? last : undefined;
}

/**
 * Adds the prompts on their way. Each is shown as it was sent until the engine has told all of it: the files come one by
 * one.
 */
export function withSending(
  shown: readonly Message[],
  sending: readonly Sending[],
  messages: readonly Message[],
): readonly Message[] {
  const sent: Message[] = sending.map(({ id, text, files }) => ({
    id,
    role: "user",
    parts: [
      { kind: "text", id: "", text },
      ...files.map((file, index) => ({ ...file, kind: "file" as const, id: String(index) })),
    ],
  }));
  const isThere = ({ id }: Message) => messages.some((message) => message.id === id && isPrompt(message));
  return [
    ...shown.map((message) => sent.find(({ id }) => id === message.id) ?? message),
    ...sent.filter((message) => !isThere(message)),
  ];
}

/** Tells whether the person has written a message. The engine writes some in their place, of which nothing is shown. */
function isPrompt({ role, parts }: Message): boolean {
  return role === "user" && parts.length > 0;
}

/**
 * Leaves out the engine's own messages. If the conversation gets too long, the engine gives up the answer, sums up, and
 * repeats the prompt.
 */
export function forPeople(messages: readonly Message[]): Message[] {
  const shown: Message[] = [];
  let repeated: string | undefined;
  for (const [index, message] of messages.entries()) {
    if (isNeedless(message, messages[index - 1])) continue;
    if (message.isOverflow) {
      const givenUp = shown.findLastIndex(({ role }) => role === "assistant");
      const answer = shown[givenUp];
      if (answer && !answer.isSummary && answer.parts.length === 0) shown.splice(givenUp, 1);
      repeated = firstText(shown.findLast(isPrompt));
    } else if (message.role === "assistant") {
      if (!message.isSummary || message.failure) repeated = undefined;
      shown.push(message);
    } else if (repeated !== undefined && firstText(message) === repeated) repeated = undefined;
    else if (isPrompt(message)) shown.push(message);
  }
  return shown;
}

/**
 * Tells whether the engine has begun this answer although the turn was over. It does so if it doesn't know the reason
 * for which the answer before has ended. The server stops the needless one, and removes it a moment later.
 */
function isNeedless(message: Message, before: Message | undefined): boolean {
  const isStopped = message.parts.length === 0 && message.failure?.name === STOPPED;
  if (!isStopped || before?.role !== "assistant" || before.isUnfinished || before.isSummary) return false;
  return before.parts.every(({ kind }) => kind !== "tool");
}

/** Returns the message with which the conversation ends for the person. */
export function lastMessage(messages: readonly Message[]): Message | undefined {
  const [before, last] = messages.slice(-2);
  return last && isNeedless(last, before) ? before : messages.at(-1);
}

function firstText(message: Message | undefined): string | undefined {
  return message?.parts.find((part) => part.kind === "text")?.text;
}

/** Joins old and new messages. `fresh` holds the newest ones, or with `isAll` all there are. */
export function mergeMessages(known: Transcript, fresh: readonly Message[], isAll: boolean): Transcript {
  const earlier = new Map(known.messages.map((message) => [message.id, message]));
  const merged = fresh.map((message) => reuse(earlier.get(message.id), message));
  if (isAll) return { messages: merged, hasEarlier: false };
  const seam = known.messages.findIndex(({ id }) => id === fresh[0]?.id);
  // Drop the known messages if so many have come meanwhile that some are missing in between.
  if (seam < 0) return { messages: merged, hasEarlier: true };
  return { messages: [...known.messages.slice(0, seam), ...merged], hasEarlier: known.hasEarlier };
}

/** Replaces one message, adds it at its time, or removes it if it is gone. */
export function withMessage(
  messages: readonly Message[],
  id: string,
  message: Message | undefined,
): readonly Message[] {
  const index = messages.findIndex((one) => one.id === id);
  if (!message) return index < 0 ? messages : messages.toSpliced(index, 1);
  if (index < 0) {
    // Don't just add it at the end: a message from another window can be read late, and `mergeMessages` replaces all
    // that stands below the first message of its list.
    const before = messages.findLastIndex(({ created = 0 }) => created <= (message.created ?? 0));
    return messages.toSpliced(before + 1, 0, message);
  }
  const now = reuse(messages[index], message);
  return now === messages[index] ? messages : messages.with(index, now);
}

function reuse(old: Message | undefined, message: Message): Message {
  if (!old) return message;
  const parts = message.parts.map((part, index) => {
    const before =
      old.parts[index]?.id === part.id ? old.parts[index] : old.parts.find(({ id }) => id === part.id);
    return before && isSame(before, part) ? before : part;
  });
  const isUnchanged =
    parts.length === old.parts.length &&
    parts.every((part, index) => part === old.parts[index]) &&
    message.isOverflow === old.isOverflow &&
    message.isUnfinished === old.isUnfinished &&
    message.failure?.name === old.failure?.name &&
    message.failure?.message === old.failure?.message;
  return isUnchanged ? old : { ...message, parts };
}

function isSame(before: Part, after: Part): boolean {
  if (before.kind === "file") return after.kind === "file" && before.picture === after.picture;
  if (before.kind === "text") {
    if (after.kind !== "text") return false;
    // The page has more of a growing text than the engine has stored.
    return after.isGrowing === true || (!before.isGrowing && before.text === after.text);
  }
  return (
    after.kind === "tool" &&
    before.status === after.status &&
    JSON.stringify(before.input) === JSON.stringify(after.input) &&
    before.output === after.output &&
    before.tool === after.tool
  );
}

/** Leaves out the first `count` parts. Messages that remain whole stay the same objects. */
export function withoutFirstParts(messages: readonly Message[], count: number): readonly Message[] {
  let left = count;
  for (const [index, message] of messages.entries()) {
    if (left === 0) return messages.slice(index);
    const { parts } = message;
    if (left < parts.length) return [{ ...message, parts: parts.slice(left) }, ...messages.slice(index + 1)];
    left -= parts.length;
  }
  return [];
}
