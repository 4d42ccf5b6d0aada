// Limits the images of a request. Providers refuse more than 100 images or 32 MB, and with them all later requests of
// the conversation. One budget holds for all images, whichever source they have, and the newest come first.
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { changeAnswer, notePart, toolAnswer } from "../message-parts.ts";
import type { PromptMessage } from "../plugin-host.ts";

const MAX_IMAGES = 80;
/** The limit for all addresses together, which hold the images. The rest is left for the words. */
const MAX_CHARACTERS = 24_000_000;
/** How many older images are removed at once. Requests cost less as long as their beginning stays the same. */
const LOT = 20;

/** Replaces older images by words that tell the agent how to see them again. */
export function keepNewestImages(messages: readonly PromptMessage[]): void {
  const images = messages.map(({ parts }) => parts.flatMap(filesIn).filter(isImage));
  const older = new Set(images.flat().slice(0, countOlder(images)));
  if (older.size === 0) return;
  for (const { parts } of messages) {
    for (const [index, part] of parts.entries()) parts[index] = withoutOlder(part, older);
  }
}

/**
 * Counts the images to remove. `images` are those of each message. The newest message loses only what exceeds the
 * limits by itself.
 */
function countOlder(images: readonly JsonRecord[][]): number {
  const all = images.flat();
  let kept = 0;
  let characters = 0;
  for (const { url } of all.toReversed()) {
    characters += asText(url).length;
    if (kept === MAX_IMAGES || characters > MAX_CHARACTERS) break;
    kept++;
  }
  const count = all.length - kept;
  const newest = images.findLast((some) => some.length > 0) ?? [];
  return Math.max(count, Math.min(Math.ceil(count / LOT) * LOT, all.length - newest.length));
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

const filesIn = (part: JsonRecord): JsonRecord[] => toolAnswer(part)?.files ?? [part];
const isImage = ({ type, mime }: JsonRecord): boolean => type === "file" && /^image\//i.test(asText(mime));
