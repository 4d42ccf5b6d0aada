// Replaces the documents in a request by words and images, as far as the request has room for them. The agent gets the
// rest from the page tool, whose answers share the same room.
import { basename, join } from "node:path";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { changeAnswer, isSummaryMark, notePart, toolAnswer } from "../message-parts.ts";
import type { PromptMessage } from "../plugin-host.ts";
import { type AttachedPdf, firstPages, type PageImage, type PdfShelf, SHARES } from "./attached-pdf.ts";
import { describePdf, PAGE_TOOL, pagesToShow } from "./described-pdf.ts";
import { imagesIn, mostImages } from "./newest-images.ts";
import { isPdf, pdfsOf } from "./pdf-links.ts";
import {
  fitInto,
  IMAGE_TOKENS,
  roomForDocuments,
  shareAlike,
  shareRoom,
  tokensIn,
  tokensOfPart,
} from "./room.ts";

/** Documents by the ids of their file parts, in the order of the conversation. */
export type Documents = Map<unknown, AttachedPdf>;

export interface DocumentRequest {
  messages: readonly PromptMessage[];
  documents: Documents;
  shelf: PdfShelf;
  maxTokens: number;
  /** True if the engine wants the conversation summed up. */
  isSummary: boolean;
}

/** How much of its greatest length a request for a summary has for documents. */
const PART_OF_SUMMARY = 1 / 16;
/** How much of its greatest length any request has for documents from before the last summary. */
const PART_OF_EARLIER = 1 / 8;

const CUT_OFF =
  "… (Left out here, to make room. If you need it, ask for these pages again, for fewer at a time.)";

/** What the model would get of a document, or of an answer of the page tool, if there was room. */
interface Content {
  text: string;
  /** Pages with an image. */
  pages: readonly number[];
}

export async function putDocumentsIntoWords(request: DocumentRequest): Promise<void> {
  const { messages, documents, shelf } = request;
  const asked = await showAskedPages(request);
  const contentOf = (part: JsonRecord): Content | undefined => {
    if (isPageAnswer(part)) {
      const { text = "", files = [] } = toolAnswer(part) ?? {};
      return { text, pages: [...files.keys()] };
    }
    const pdf = documents.get(part.id);
    if (!pdf || !isPdf(part)) return undefined;
    const pages = firstPages(pdf.derived, pdf.origin).filter((page) => !asked.get(pdf)?.includes(page));
    return {
      text: pdf.derived.text.slice(0, SHARES[pdf.origin].characters),
      pages: pdf.hasImages && !request.isSummary ? pages : [],
    };
  };
  const rooms = shareAmong(request, contentOf);

  const replace = async (part: JsonRecord): Promise<JsonRecord[]> => {
    const answer = toolAnswer(part);
    if (answer?.files.some(isPdf)) {
      const replaced = (await Promise.all(answer.files.map(replace))).flat();
      const notes = replaced.filter(({ type }) => type === "text").map(({ text }) => text);
      const files = replaced.filter(({ type }) => type === "file");
      return [changeAnswer(part, { text: [answer.text, ...notes].join("\n\n"), files })];
    }
    const content = contentOf(part);
    if (!content) return [part];
    const { length, images } = fitInto(rooms.get(part) ?? 0, content.text, content.pages.length);
    if (answer) {
      const isWhole = length === content.text.length && images === answer.files.length;
      const text = isWhole ? answer.text : `${answer.text.slice(0, length)}\n${CUT_OFF}`;
      return [changeAnswer(part, { text, files: answer.files.slice(0, images) })];
    }
    const pdf = documents.get(part.id);
    if (!pdf) return [part];
    const pages = content.pages.slice(0, images);
    const drawn = await shelf.imagesOf(pdf, pages);
    const shown = drawn.map(({ page }) => page);
    const words = describePdf(pdf, { characters: length, pages, shown });
    return [notePart(part, words), ...drawn.map((image) => imagePart(image, part))];
  };
  for (const { parts } of messages) {
    parts.splice(0, parts.length, ...(await Promise.all(parts.map(replace))).flat());
  }
}

/** Returns the tokens for each document and each answer of the page tool. */
function shareAmong(
  { messages, maxTokens, isSummary }: DocumentRequest,
  contentOf: (part: JsonRecord) => Content | undefined,
): Map<JsonRecord, number> {
  const all = messages.flatMap(({ parts }) => parts);
  const conversation = all.filter((part) => !isPageAnswer(part));
  const images = Math.min(conversation.flatMap(imagesIn).length, mostImages(maxTokens));
  const others = conversation.reduce((sum, part) => sum + tokensOfPart(part), images * IMAGE_TOKENS);

  const contents = messages.map(({ parts }) =>
    parts.flatMap((part) => {
      const found = isPageAnswer(part) ? [part] : pdfsOf(part).map(({ file }) => file);
      return found.flatMap((file) => {
        const content = contentOf(file);
        return content ? { file, need: tokensIn(content.text) + content.pages.length * IMAGE_TOKENS } : [];
      });
    }),
  );
  const needs = contents.map((some, at) => {
    const wanted = some.map(({ need }) => need);
    return messages[at]?.parts.some(isSummaryMark) ? shareAlike(wanted, maxTokens * PART_OF_EARLIER) : wanted;
  });
  const room = isSummary ? maxTokens * PART_OF_SUMMARY : roomForDocuments(maxTokens, others);
  const shares = shareRoom(needs, room);
  return new Map(
    contents.flatMap((some, message) => some.map(({ file }, at) => [file, shares[message]?.[at] ?? 0])),
  );
}

const isPageAnswer = (part: JsonRecord): boolean => part.tool === PAGE_TOOL && toolAnswer(part) !== undefined;

/**
 * Finds the latest document with this name. The agent may give a path, or the end of one, and writes letters in another
 * form than a Mac.
 */
export function latest(documents: readonly AttachedPdf[], document: unknown): AttachedPdf | undefined {
  const wanted = asText(document).normalize();
  const name = basename(wanted);
  return documents.findLast((pdf) => {
    // A path must fit the document's own: another folder may have a file of the same name.
    const isNamed = basename(pdf.name).normalize() === name && (wanted === name || !pdf.path);
    return !wanted || isNamed || pdf.path?.normalize().endsWith(join("/", wanted));
  });
}

/**
 * Adds the images to the answers of the page tool, and returns the pages that are shown there. They need not come with
 * the document, too.
 */
async function showAskedPages({
  messages,
  documents,
  shelf,
}: DocumentRequest): Promise<Map<AttachedPdf, number[]>> {
  const asked = new Map<AttachedPdf, number[]>();
  // Only documents before a call count, as the agent can't have meant later ones.
  const before: AttachedPdf[] = [];
  for (const { parts } of messages) {
    for (const [index, part] of parts.entries()) {
      before.push(...pdfsOf(part).flatMap(({ file }) => documents.get(file.id) ?? []));
      const answer = part.tool === PAGE_TOOL ? toolAnswer(part) : undefined;
      const pdf = answer && latest(before, answer.args.document);
      if (!pdf || !Array.isArray(answer.args.pages) || answer.args.from) continue;
      const shown = pagesToShow(pdf, answer.args.pages);
      asked.set(pdf, [...(asked.get(pdf) ?? []), ...shown]);
      const files = (await shelf.imagesOf(pdf, shown)).map((image) => imagePart(image, part));
      parts[index] = changeAnswer(part, { text: answer.text, files });
    }
  }
  return asked;
}

function imagePart({ page, mime, url }: PageImage, { id, sessionID, messageID }: JsonRecord): JsonRecord {
  return { id: `${id}_${page}`, sessionID, messageID, type: "file", mime, filename: `page-${page}`, url };
}
