// Replaces each PDF, which models can't read, by its text and images of its pages. Further pages are shown when the
// agent asks for them. The stored conversation only holds a link to the file.

import { basename, join } from "node:path";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import {
  MAX_PAGES_PER_REQUEST,
  readMaterializedPdf,
  readUnchanged,
  safePdfFilename,
  sha256,
} from "@tidewell/pdf-attachments";
import * as z from "zod";
import { linkedPath } from "../../engine/calls/attached-files.ts";
import { changeAnswer, notePart, toolAnswer } from "../message-parts.ts";
import { definePlugin, defineTool, type PromptMessage } from "../plugin-host.ts";
import { type AttachedPdf, firstPages, type PageImage, type PdfFile, PdfShelf } from "./attached-pdf.ts";
import { describePages, describePdf, PAGE_TOOL, pagesToShow } from "./described-pdf.ts";
import { keepNewestImages } from "./newest-images.ts";
import {
  bytesIn,
  digestIn,
  type FoundPdf,
  isPdf,
  isWholePdf,
  linkAttached,
  linkTo,
  pdfsOf,
  readPath,
} from "./pdf-links.ts";
import { withSmallerImage, withSmallerPicture } from "./smaller-pictures.ts";

/**
 * Where attached files lie. The agent is told this place, as it no longer gets the documents once a conversation was
 * summed up.
 */
const INBOX = ".opencode/tidewell/inbox";

/** Documents by the ids of their file parts, in the order of the conversation. */
type Documents = Map<unknown, AttachedPdf>;

export default definePlugin((engine) => {
  const { directory } = engine;
  const shelf = new PdfShelf();
  /** The documents of each session's running turn. */
  const turns = new Map<unknown, Documents>();

  function fileOf({ file, name, origin }: FoundPdf, conversation: string): PdfFile {
    const digest = digestIn(file);
    const path = linkedPath(file);
    if (!digest) {
      const bytes = bytesIn(file);
      return { name, path, origin, conversation, digest: sha256(bytes), readBytes: async () => bytes };
    }
    const readBytes = async () =>
      (await readMaterializedPdf(directory, safePdfFilename(name), digest)) ??
      readUnchanged(path ?? "", digest);
    return { name, path, origin, conversation, digest, readBytes };
  }

  /**
   * Replaces a PDF in a tool's answer by a link. The workspace has no copy of it, so the PDF is read now, before the
   * agent may change the file at its next step. If the file is no longer where the tool has found it, the part stays
   * unchanged.
   */
  async function linkGiven(file: JsonRecord, args: JsonRecord, conversation: string): Promise<JsonRecord> {
    const path = readPath(args, directory);
    if (!path || !isWholePdf(file)) return file;
    const linked = linkTo(file, path, sha256(bytesIn(file)));
    const found = fileOf({ file: linked, name: basename(path), origin: "tool" }, conversation);
    if (!(await found.readBytes())) return file;
    const pdf = await shelf.open(found, directory, true);
    await shelf.imagesOf(pdf, firstPages(pdf.derived, "tool"));
    return linked;
  }

  /** Replaces whole PDFs in a part by links. Returns the same part if there are none. */
  async function linkedPart(part: JsonRecord, before: JsonRecord | undefined): Promise<JsonRecord> {
    const answer = toolAnswer(part);
    if (!answer) return isWholePdf(part) ? linkAttached(part, before, directory) : part;
    const { text, args } = answer;
    const files = await Promise.all(
      answer.files.map((file) => linkGiven(file, args, asText(part.sessionID))),
    );
    return files.some((file, at) => file !== answer.files[at]) ? changeAnswer(part, { text, files }) : part;
  }

  async function putIntoWords(messages: readonly PromptMessage[]): Promise<void> {
    // Link PDFs that were stored whole, without this plugin or while the workspace could take no copy.
    for (const { parts } of messages) {
      for (const [index, part] of parts.entries()) {
        const linked = await linkedPart(part, parts[index - 1]);
        if (linked !== part) void engine.replaceStored(linked).catch(() => {});
        parts[index] = linked;
      }
    }
    const found = messages.flatMap(({ parts }) => parts.flatMap(pdfsOf));
    if (found.length === 0) return;
    const { sessionID, model } = messages.findLast(({ info }) => info.role === "user")?.info ?? {};
    const known: Documents = turns.get(sessionID) ?? new Map();
    turns.set(sessionID, known);
    const canSeeImages = await engine.canSeeImages(model);
    for (const one of found) {
      if (known.has(one.file.id)) continue;
      known.set(one.file.id, await shelf.open(fileOf(one, asText(sessionID)), directory, canSeeImages));
    }
    await replaceDocuments(messages, known, shelf, await showAskedPages(messages, known, shelf));
  }

  return {
    async beforeStoring(parts) {
      for (const [index, part] of parts.entries()) {
        parts[index] = await withSmallerPicture(await linkedPart(part, parts[index - 1]));
      }
    },
    async beforeStoringAnswer(files, { sessionID, args }) {
      for (const [index, file] of files.entries())
        files[index] = await withSmallerPicture(await linkGiven(file, args, sessionID));
    },
    async beforeStoringResult(content) {
      for (const [index, part] of content.entries()) content[index] = await withSmallerImage(part);
    },
    async beforeModel(messages) {
      try {
        await putIntoWords(messages);
      } finally {
        keepNewestImages(messages);
      }
    },
    tools: {
      [PAGE_TOOL]: defineTool({
        description:
          "Shows pages of a PDF that the user has attached or that you have read: their text and their images.",
        args: {
          pages: z
            .array(z.int())
            .min(1)
            .describe(`Page numbers, from 1; 1 to ${MAX_PAGES_PER_REQUEST} of them`),
          document: z
            .string()
            .optional()
            .describe("The file's name, or its path if others have that name too; without it the latest one"),
          from: z
            .int()
            .min(0)
            .optional()
            .describe("Where to go on in the first page's text, when an answer was cut off there"),
        },
        async run({ pages, document, from = 0 }, { sessionID }) {
          const pdf = latest([...(turns.get(sessionID)?.values() ?? [])], document);
          if (pdf) return describePages(pdf, pages, from, shelf);
          throw new Error(
            `No PDF${document ? ` "${document}"` : ""} is at hand. Read it first; what the user attached earlier lies in ${INBOX}.`,
          );
        },
      }),
    },
    onIdle: (sessionID) => void turns.delete(sessionID),
  };
});

/** Finds the latest document with this name. The agent may give a path, or the end of one. */
function latest(documents: readonly AttachedPdf[], document: unknown): AttachedPdf | undefined {
  const wanted = asText(document);
  const name = basename(wanted);
  return documents.findLast((pdf) => {
    // A path must fit the document's own: another folder may have a file of the same name.
    const isNamed = basename(pdf.name) === name && (wanted === name || !pdf.path);
    return !wanted || isNamed || pdf.path?.endsWith(join("/", wanted));
  });
}

/** Adds the images to the answers of the page tool, and returns the pages that are shown there. */
async function showAskedPages(
  messages: readonly PromptMessage[],
  known: Documents,
  shelf: PdfShelf,
): Promise<Map<AttachedPdf, number[]>> {
  const asked = new Map<AttachedPdf, number[]>();
  // Only documents before a call count, as the agent can't have meant later ones.
  const before: AttachedPdf[] = [];
  for (const { parts } of messages) {
    for (const [index, part] of parts.entries()) {
      before.push(...pdfsOf(part).flatMap(({ file }) => known.get(file.id) ?? []));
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

/**
 * Replaces documents by words and images. A page that the agent has asked for is shown in the answer to that call, not
 * with the document.
 */
async function replaceDocuments(
  messages: readonly PromptMessage[],
  known: Documents,
  shelf: PdfShelf,
  asked: ReadonlyMap<AttachedPdf, number[]>,
): Promise<void> {
  const replace = async (part: JsonRecord): Promise<JsonRecord[]> => {
    const answer = toolAnswer(part);
    if (answer?.files.some(isPdf)) {
      const replaced = (await Promise.all(answer.files.map(replace))).flat();
      const notes = replaced.filter(({ type }) => type === "text").map(({ text }) => text);
      const files = replaced.filter(({ type }) => type === "file");
      return [changeAnswer(part, { text: [answer.text, ...notes].join("\n\n"), files })];
    }
    const pdf = isPdf(part) && known.get(part.id);
    if (!pdf) return [part];
    const pages = firstPages(pdf.derived, pdf.origin).filter((page) => !asked.get(pdf)?.includes(page));
    const images = await shelf.imagesOf(pdf, pages);
    const shown = images.map(({ page }) => page);
    return [notePart(part, describePdf(pdf, pages, shown)), ...images.map((image) => imagePart(image, part))];
  };
  for (const { parts } of messages) {
    parts.splice(0, parts.length, ...(await Promise.all(parts.map(replace))).flat());
  }
}

function imagePart({ page, mime, url }: PageImage, { id, sessionID, messageID }: JsonRecord): JsonRecord {
  return { id: `${id}_${page}`, sessionID, messageID, type: "file", mime, filename: `page-${page}`, url };
}
