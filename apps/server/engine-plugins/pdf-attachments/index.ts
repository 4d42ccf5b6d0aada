// Models read no PDF files: each one that the user attaches or a tool gives is replaced by its text and images of its
// pages. Further pages are shown when the agent asks for them. The conversation as it is stored has a link to the file.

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

/** After a conversation was summed up, its documents are no more in what the agent gets. */
const INBOX = ".opencode/tidewell/inbox";

/** By the ids of their file parts, first one first. */
type Documents = Map<unknown, AttachedPdf>;

export default definePlugin((engine) => {
  const { directory } = engine;
  const shelf = new PdfShelf();
  /** What each session's running turn knows. */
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
   * Of what a tool gives the workspace has no copy, so it is read before the agent may change the file at its next step.
   * One that is no longer where the tool has found it stays as it is.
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

  /** The same part when there is nothing to link. */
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
    // What was stored without this plugin, or while the workspace took no copy, is the whole file.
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

/** The agent may name a document by its path, or by the end of that. */
function latest(documents: readonly AttachedPdf[], document: unknown): AttachedPdf | undefined {
  const wanted = asText(document);
  const name = basename(wanted);
  return documents.findLast((pdf) => {
    // A path never means another folder's file of the same name.
    const isNamed = basename(pdf.name) === name && (wanted === name || !pdf.path);
    return !wanted || isNamed || pdf.path?.endsWith(join("/", wanted));
  });
}

/** Adds the images to the answers of the page tool, and gives the pages that are shown there. */
async function showAskedPages(
  messages: readonly PromptMessage[],
  known: Documents,
  shelf: PdfShelf,
): Promise<Map<AttachedPdf, number[]>> {
  const asked = new Map<AttachedPdf, number[]>();
  // A call has meant a document that came before it.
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

/** A page that the agent has asked for stands in the answer to that call, not with the document. */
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
