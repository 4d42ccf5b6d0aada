// Shares out a request's room among its documents. A provider refuses a request that is too long, and then the engine's
// request for a summary too, which ends the conversation for good. So all documents share one budget, whoever has
// opened them.
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { toolAnswer } from "../message-parts.ts";

/** Tokens of an image, whatever its size. */
export const IMAGE_TOKENS = 1500;
/** Tokens of the instructions and tools, which come with each request. */
const INSTRUCTION_TOKENS = 20_000;
/** Part of a document's room that its text leaves to images. */
const PART_FOR_IMAGES = 1 / 4;
/** What each document gets, so that the agent knows of it: its name, its length and some lines. */
const BEGINNING_TOKENS = 500;

/**
 * Returns how many tokens the documents may have together. `others` are those of the conversation itself. The result
 * changes in large steps only, as requests cost less while their beginning stays the same.
 */
export function roomForDocuments(maxTokens: number, others: number): number {
  const left = maxTokens * 0.9 - Math.min(INSTRUCTION_TOKENS, maxTokens / 3) - others;
  let room = maxTokens / 2;
  while (room > left && room > maxTokens / 32) room /= 2;
  return room;
}

/**
 * Shares the room. `needs` are the tokens of each message's documents, oldest first. Newer messages come first, and the
 * documents of one message get the same. Each document keeps its beginning.
 */
export function shareRoom(needs: readonly (readonly number[])[], room: number): number[][] {
  const beginning = Math.min(BEGINNING_TOKENS, room / needs.flat().length);
  const wishes = needs.map((some) => some.map((need) => Math.max(need - beginning, 0)));
  const free = room - sum(needs.flat().map((need) => Math.min(need, beginning)));
  let older = olderPart(wishes.map(sum), free, Math.max(free / 2, 1));
  return wishes.map((some, message) => {
    const lost = Math.min(older, sum(some));
    older -= lost;
    const shares = shareAlike(some, sum(some) - lost);
    return shares.map((share, at) => share + Math.min(needs[message]?.[at] ?? 0, beginning));
  });
}

/**
 * Returns how much of the oldest has to go for the others to stay within the limit. It is rounded up to a multiple of
 * `lot`, so that the beginning of requests stays the same for a while. The newest message loses only what exceeds the
 * limit by itself.
 */
export function olderPart(sizes: readonly number[], limit: number, lot: number): number {
  const excess = Math.max(sum(sizes) - limit, 0);
  const newest = sizes.findLast((size) => size > 0) ?? 0;
  return Math.max(excess, Math.min(Math.ceil(excess / lot) * lot, sum(sizes) - newest));
}

/** Shares the room equally. Those who wish for less get only that, and leave the rest to the others. */
export function shareAlike(wishes: readonly number[], room: number): number[] {
  const shares = [...wishes];
  let left = room;
  const smallestFirst = [...wishes.keys()].sort((a, b) => (wishes[a] ?? 0) - (wishes[b] ?? 0));
  for (const [served, at] of smallestFirst.entries()) {
    shares[at] = Math.min(wishes[at] ?? 0, left / (wishes.length - served));
    left -= shares[at];
  }
  return shares;
}

/**
 * Returns the length of the text and the number of images for which there is room. The text comes first, but for some
 * images: a long contract has its signatures on the last page.
 */
export function fitInto(room: number, text: string, images: number): { length: number; images: number } {
  // The shares are sums of fractions, and may miss the need by next to nothing.
  const tokens = room + 1;
  const some = Math.min(images, Math.floor((tokens * PART_FOR_IMAGES) / IMAGE_TOKENS));
  const words = measure(text, tokens - some * IMAGE_TOKENS);
  const left = Math.floor((tokens - words.tokens) / IMAGE_TOKENS);
  return { length: words.length, images: Math.min(images, left) };
}

/** Estimates the tokens of a part that is no document, without its images. */
export function tokensOfPart(part: JsonRecord): number {
  const { input } = ensurePlainObject(part.state);
  return tokensIn(asText(part.text) + (input ? JSON.stringify(input) : "") + (toolAnswer(part)?.text ?? ""));
}

export const tokensIn = (text: string): number => measure(text, Number.POSITIVE_INFINITY).tokens;

function measure(text: string, limit: number): { tokens: number; length: number } {
  let tokens = 0;
  for (let length = 0; length < text.length; length++) {
    const next = tokens + tokensOfSign(text.charCodeAt(length));
    if (next > limit) return { tokens, length };
    tokens = next;
  }
  return { tokens, length: text.length };
}

/** Estimates high: words have about four letters for each token, but figures and other scripts far fewer. */
function tokensOfSign(code: number): number {
  if (code > 0x7f) return 1;
  const isOfWord = code === 0x20 || (code >= 0x41 && code <= 0x5a) || (code >= 0x61 && code <= 0x7a);
  return isOfWord ? 0.3 : 0.7;
}

const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0);
