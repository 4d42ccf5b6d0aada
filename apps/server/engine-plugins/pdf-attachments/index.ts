// Models read no PDF files: each one that the user attaches is replaced by its text and images of its pages. Further
// pages are shown when the agent asks for them. The conversation as it is stored keeps the file.

import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import * as z from "zod";
import { definePlugin, defineTool, type PromptMessage } from "../plugin-host.ts";
import {
  type AttachedPdf,
  describePages,
  describePdf,
  firstPages,
  imagesOf,
  openPdf,
  PAGE_TOOL,
  type PageImage,
  pagesToShow,
} from "./attached-pdf.ts";

const DATA_URL = "data:application/pdf;base64,";

export default definePlugin((engine) => {
  /** What a session's running turn has attached, by the ids of the messages' parts. */
  const turns = new Map<unknown, Map<unknown, AttachedPdf>>();
  /** By the documents' digests: known beyond the turn, so that no turn waits for them again. */
  const latePages = new Map<string, Set<number>>();

  const find = (sessionID: unknown, name: unknown): AttachedPdf | undefined => {
    const attached = [...(turns.get(sessionID)?.values() ?? [])];
    return attached.findLast((pdf) => name === undefined || pdf.name === name);
  };

  return {
    async beforeModel(messages) {
      const attached = messages.flatMap(({ parts }) => parts).filter(isAttachedPdf);
      if (attached.length === 0) return;
      const { sessionID, model } = messages.findLast(({ info }) => info.role === "user")?.info ?? {};
      const known = turns.get(sessionID) ?? new Map<unknown, AttachedPdf>();
      turns.set(sessionID, known);
      const canSeeImages = await engine.canSeeImages(model);
      for (const { id, filename, url } of attached) {
        if (known.has(id)) continue;
        const name = typeof filename === "string" ? filename : "attachment.pdf";
        const bytes = Buffer.from(String(url).slice(DATA_URL.length), "base64");
        const pdf = await openPdf(name, bytes, engine.directory, canSeeImages);
        const late = latePages.get(pdf.derived.sha256) ?? new Set();
        latePages.set(pdf.derived.sha256, late);
        known.set(id, { ...pdf, late });
      }
      await replaceParts(messages, known, (name) => find(sessionID, name));
    },

    tools: {
      [PAGE_TOOL]: defineTool({
        description: "Shows pages of a PDF that the user has attached: their text and their images.",
        args: {
          pages: z.array(z.int()).min(1).describe("Page numbers, from 1"),
          document: z.string().optional().describe("The file's name; without it the one attached last"),
        },
        async run({ pages, document }, { sessionID }) {
          const pdf = find(sessionID, document);
          if (!pdf) throw new Error(document ? `No PDF "${document}" is attached.` : "No PDF is attached.");
          return describePages(pdf, pages);
        },
      }),
    },

    onIdle: (sessionID) => void turns.delete(sessionID),
  };
});

const isAttachedPdf = ({ type, url }: JsonRecord): boolean =>
  type === "file" && typeof url === "string" && url.startsWith(DATA_URL);

/** A page that the agent has asked for stands in the answer to that call, not with the document. */
async function replaceParts(
  messages: readonly PromptMessage[],
  attached: ReadonlyMap<unknown, AttachedPdf>,
  find: (name: unknown) => AttachedPdf | undefined,
): Promise<void> {
  const asked = new Map<AttachedPdf, number[]>();
  for (const message of messages) {
    for (const [index, part] of message.parts.entries()) {
      const state = shownState(part);
      const { document, pages } = ensurePlainObject(state?.input);
      const pdf = state && find(document);
      if (!pdf || !Array.isArray(pages)) continue;
      const shown = pagesToShow(pdf, pages);
      asked.set(pdf, [...(asked.get(pdf) ?? []), ...shown]);
      const attachments = (await imagesOf(pdf, shown)).map((image) => filePart(image, part));
      message.parts[index] = { ...part, state: { ...state, attachments } };
    }
  }
  for (const message of messages) {
    const parts = message.parts.map(async (part) => {
      const pdf = attached.get(part.id);
      if (!pdf || !isAttachedPdf(part)) return [part];
      const pages = firstPages(pdf).filter((page) => !asked.get(pdf)?.includes(page));
      const images = await imagesOf(pdf, pages);
      const { id, sessionID, messageID } = part;
      const text = { id, sessionID, messageID, type: "text", synthetic: true, text: describePdf(pdf, pages) };
      return [text, ...images.map((image) => filePart(image, part))];
    });
    message.parts.splice(0, message.parts.length, ...(await Promise.all(parts)).flat());
  }
}

/** The state of a finished call of the page tool whose answer the model still gets. */
function shownState({ type, tool, state }: JsonRecord): JsonRecord | undefined {
  if (type !== "tool" || tool !== PAGE_TOOL) return undefined;
  const known = ensurePlainObject(state);
  const isCleared = ensurePlainObject(known.time).compacted !== undefined;
  return known.status === "completed" && !isCleared ? known : undefined;
}

function filePart({ page, mime, url }: PageImage, { id, sessionID, messageID }: JsonRecord): JsonRecord {
  return { id: `${id}_${page}`, sessionID, messageID, type: "file", mime, filename: `page-${page}`, url };
}
