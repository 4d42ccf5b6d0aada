// Models read no PDF files: each one that the user attaches or a tool gives is replaced by its text and images of its
// pages. Further pages are shown when the agent asks for them. The conversation as it is stored keeps the file.

import { basename } from "node:path";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { MAX_PAGES_PER_REQUEST } from "@tidewell/pdf-attachments";
import * as z from "zod";
import { changeAnswer, notePart, toolAnswer } from "../message-parts.ts";
import { definePlugin, defineTool, type PromptMessage } from "../plugin-host.ts";
import {
  type AttachedPdf,
  describePages,
  describePdf,
  firstPages,
  imagesOf,
  type Origin,
  openPdf,
  PAGE_TOOL,
  type PageImage,
  pagesToShow,
} from "./attached-pdf.ts";

const DATA_URL = "data:application/pdf;base64,";

/** By the ids of their file parts, first one first. */
type Documents = Map<unknown, AttachedPdf>;

export default definePlugin((engine) => {
  /** What each session's running turn knows. */
  const turns = new Map<unknown, Documents>();
  /** By the documents' digests: known beyond the turn, so that no turn waits for them again. */
  const latePages = new Map<string, Set<number>>();

  return {
    async beforeModel(messages) {
      const found = messages.flatMap(({ parts }) => parts.flatMap(pdfsOf));
      if (found.length === 0) return;
      const { sessionID, model } = messages.findLast(({ info }) => info.role === "user")?.info ?? {};
      const known: Documents = turns.get(sessionID) ?? new Map();
      turns.set(sessionID, known);
      const canSeeImages = await engine.canSeeImages(model);
      for (const { file, name, origin } of found) {
        if (known.has(file.id)) continue;
        const bytes = Buffer.from(asText(file.url).slice(DATA_URL.length), "base64");
        const pdf = await openPdf({ name, origin, bytes }, engine.directory, canSeeImages);
        const late = latePages.get(pdf.derived.sha256) ?? new Set();
        latePages.set(pdf.derived.sha256, late);
        known.set(file.id, { ...pdf, late });
      }
      await replaceDocuments(messages, known, await showAskedPages(messages, known));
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
          document: z.string().optional().describe("The file's name; without it the latest one"),
        },
        async run({ pages, document }, { sessionID }) {
          const pdf = latest([...(turns.get(sessionID)?.values() ?? [])], document);
          if (pdf) return describePages(pdf, pages);
          throw new Error(
            `No PDF${document ? ` "${document}"` : ""} is attached or was read. Read it first.`,
          );
        },
      }),
    },

    onIdle: (sessionID) => void turns.delete(sessionID),
  };
});

const isPdf = ({ type, url }: JsonRecord): boolean => type === "file" && asText(url).startsWith(DATA_URL);

function pdfsOf(part: JsonRecord): { file: JsonRecord; name: string; origin: Origin }[] {
  const answer = toolAnswer(part);
  return (answer?.files ?? [part]).filter(isPdf).map((file) => ({
    file,
    name: asText(file.filename) || basename(asText(answer?.args.filePath)) || "attachment.pdf",
    origin: answer ? "tool" : "user",
  }));
}

/** The agent may name a document by its path. */
function latest(documents: readonly AttachedPdf[], name: unknown): AttachedPdf | undefined {
  return documents.findLast((pdf) => !name || basename(pdf.name) === basename(asText(name)));
}

/** Adds the images to the answers of the page tool, and gives the pages that are shown there. */
async function showAskedPages(
  messages: readonly PromptMessage[],
  known: Documents,
): Promise<Map<AttachedPdf, number[]>> {
  const asked = new Map<AttachedPdf, number[]>();
  // A call has meant a document that came before it.
  const before: AttachedPdf[] = [];
  for (const { parts } of messages) {
    for (const [index, part] of parts.entries()) {
      before.push(...pdfsOf(part).flatMap(({ file }) => known.get(file.id) ?? []));
      const answer = part.tool === PAGE_TOOL ? toolAnswer(part) : undefined;
      const pdf = answer && latest(before, answer.args.document);
      if (!pdf || !Array.isArray(answer.args.pages)) continue;
      const shown = pagesToShow(pdf, answer.args.pages);
      asked.set(pdf, [...(asked.get(pdf) ?? []), ...shown]);
      const files = (await imagesOf(pdf, shown)).map((image) => imagePart(image, part));
      parts[index] = changeAnswer(part, { text: answer.text, files });
    }
  }
  return asked;
}

/** A page that the agent has asked for stands in the answer to that call, not with the document. */
async function replaceDocuments(
  messages: readonly PromptMessage[],
  known: Documents,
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
    const pages = firstPages(pdf).filter((page) => !asked.get(pdf)?.includes(page));
    const images = await imagesOf(pdf, pages);
    const shown = images.map(({ page }) => page);
    return [notePart(part, describePdf(pdf, shown)), ...images.map((image) => imagePart(image, part))];
  };
  for (const { parts } of messages) {
    parts.splice(0, parts.length, ...(await Promise.all(parts.map(replace))).flat());
  }
}

function imagePart({ page, mime, url }: PageImage, { id, sessionID, messageID }: JsonRecord): JsonRecord {
  return { id: `${id}_${page}`, sessionID, messageID, type: "file", mime, filename: `page-${page}`, url };
}
