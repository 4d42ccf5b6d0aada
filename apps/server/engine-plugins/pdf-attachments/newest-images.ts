// Limits the images of a request. Providers refuse more than 100 images, 32 MB or the model's tokens, and with them all
// later requests of the conversation. One budget holds for all images, whichever source they have, and the newest come
// first.
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { changeAnswer, notePart, toolAnswer } from "../message-parts.ts";
import type { PromptMessage } from "../plugin-host.ts";
import { IMAGE_TOKENS, olderPart } from "./room.ts";

const MAX_IMAGES = 80;
/** Part of the greatest length of a request that images may take. */
const PART_OF_REQUEST = 1 / 2;
/** The most characters of all images together, which the request contains as Base64. The rest is left for the words. */
const MAX_CHARACTERS = 24_000_000;

/** Returns how many images a request to a model may have. */
export function mostImages(maxTokens: number): number {
  return Math.min(MAX_IMAGES, Math.floor((maxTokens * PART_OF_REQUEST) / IMAGE_TOKENS));
}

export const imagesIn = (part: JsonRecord): JsonRecord[] => filesIn(part).filter(isImage);

/** Replaces older images by words that tell the agent how to see them again. */
export function keepNewestImages(messages: readonly PromptMessage[], maxTokens: number): void {
  const images = messages.map(({ parts }) => parts.flatMap(imagesIn));
  const older = new Set(images.flat().slice(0, countOlder(images, mostImages(maxTokens))));
  if (older.size === 0) return;
  for (const { parts } of messages) {
    for (const [index, part] of parts.entries()) parts[index] = withoutOlder(part, older);
  }
}

/** Counts the images to remove. `images` are those of each message. */
function countOlder(images: readonly JsonRecord[][], most: number): number {
  let kept = 0;
  let characters = 0;
  for (const { url } of images.flat().toReversed()) {
    characters += asText(url).length;
    if (kept === most || characters > MAX_CHARACTERS) break;
    kept++;
  }
  const sizes = images.map(({ length }) => length);
  return olderPart(sizes, kept, Math.ceil(most / 4));
}

function withoutOlder(part: JsonRecord, older: ReadonlySet<JsonRecord>): JsonRecord {
  if (older.has(part)) return notePart(part, wordsFor(part));
  const answer = toolAnswer(part);
  if (!answer?.files.some((file) => older.has(file))) return part;
  const words = answer.files.filter((file) => older.has(file)).map(wordsFor);
  const files = answer.files.filter((file) => !older.has(file));
  return changeAnswer(part, { text: [answer.text, ...words].join("\n\n"), files });
}

function wordsFor({ filename }: JsonRecord): string {
  const name = asText(filename) || "an image";
  return `Left out, to make room for newer images: ${name}. To see it, read its file or call its tool again.`;
}

export const filesIn = (part: JsonRecord): JsonRecord[] =>
  (toolAnswer(part)?.files ?? [part]).filter(({ type }) => type === "file");
const isImage = ({ mime }: JsonRecord): boolean => /^image\//i.test(asText(mime));
