// Replaces each PDF, which models can't read, by its text and images of its pages. Further pages are shown when the
// agent asks for them. The stored conversation only holds a link to the file.

import { basename } from "node:path";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { MAX_PAGES_PER_REQUEST, readUnchanged, sha256 } from "@tidewell/pdf-attachments";
import * as z from "zod";
import { linkedPath } from "../../engine/calls/attached-files.ts";
import { changeAnswer, isSummaryMark, toolAnswer } from "../message-parts.ts";
import {
  definePlugin,
  defineTool,
  isMessage,
  type ModelAbilities,
  type PromptMessage,
} from "../plugin-host.ts";
import { firstPages, type PdfFile, PdfShelf } from "./attached-pdf.ts";
import { describePages, PAGE_TOOL } from "./described-pdf.ts";
import { type Documents, latest, putDocumentsIntoWords } from "./documents-in-words.ts";
import { filesIn, keepNewestImages } from "./newest-images.ts";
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

interface Turn {
  documents: Documents;
  /** PDFs from before a summary, by the id of the message that stands for all before it. */
  earlier: Map<unknown, Promise<JsonRecord[]>>;
}

export default definePlugin((engine) => {
  const { directory } = engine;
  const shelf = new PdfShelf(directory);
  /** The running turn of each session. */
  const turns = new Map<unknown, Turn>();

  function fileOf({ file, name, origin }: FoundPdf, conversation: string): PdfFile {
    const digest = digestIn(file);
    const path = linkedPath(file);
    if (!digest) {
      const bytes = bytesIn(file);
      return { name, path, origin, conversation, digest: sha256(bytes), readBytes: async () => bytes };
    }
    const readBytes = async () => (await shelf.readCopy(name, digest)) ?? readUnchanged(path ?? "", digest);
    return { name, path, origin, conversation, digest, readBytes };
  }

  /**
   * Replaces a PDF in a tool's answer by a link. There is no copy of it, so the PDF is read now, before the
   * agent may change the file at its next step. If the file is no longer where the tool has found it, the part stays
   * unchanged.
   */
  async function linkGiven(file: JsonRecord, args: JsonRecord, conversation: string): Promise<JsonRecord> {
    const path = readPath(args, directory);
    if (!path || !isWholePdf(file)) return file;
    const linked = linkTo(file, path, sha256(bytesIn(file)));
    const found = fileOf({ file: linked, name: basename(path), origin: "tool" }, conversation);
    if (!(await found.readBytes())) return file;
    const pdf = await shelf.open(found, true);
    await shelf.imagesOf(pdf, firstPages(pdf.derived, "tool"));
    return linked;
  }

  /** Replaces whole PDFs in a part by links. Returns the same part if there are none. */
  async function linkedPart(part: JsonRecord, before: JsonRecord | undefined): Promise<JsonRecord> {
    const answer = toolAnswer(part);
    if (!answer) return isWholePdf(part) ? linkAttached(part, before, shelf) : part;
    const { text, args } = answer;
    const files = await Promise.all(
      answer.files.map((file) => linkGiven(file, args, asText(part.sessionID))),
    );
    return files.some((file, at) => file !== answer.files[at]) ? changeAnswer(part, { text, files }) : part;
  }

  /** Finds what the user attached before the message with this id. */
  async function findEarlier({ sessionID, id }: JsonRecord): Promise<JsonRecord[]> {
    const stored = await engine.read(`/session/${sessionID}/message`).catch(() => undefined);
    const messages = Array.isArray(stored) ? stored.filter(isMessage) : [];
    const end = messages.findIndex(({ info }) => info.id === id);
    return messages
      .slice(0, Math.max(end, 0))
      .flatMap(({ info, parts }) => (info.role === "user" ? parts.filter(isPdf) : []));
  }

  /** Adds the PDFs from before a summary. The engine sends only the summary, which can't replace them. */
  async function addEarlier(messages: readonly PromptMessage[], { earlier }: Turn): Promise<void> {
    const present = new Set(
      messages.flatMap(({ parts }) => parts.flatMap(pdfsOf)).map(({ file }) => file.url),
    );
    for (const { info, parts } of messages.filter((message) => message.parts.some(isSummaryMark))) {
      const files = earlier.get(info.id) ?? findEarlier(info);
      earlier.set(info.id, files);
      for (const file of await files) {
        if (!present.has(file.url)) parts.push(file);
        present.add(file.url);
      }
    }
  }

  /** Links PDFs that were stored whole, without this plugin or while there was no room for a copy. */
  async function linkStored(messages: readonly PromptMessage[]): Promise<void> {
    for (const { parts } of messages) {
      for (const [index, part] of parts.entries()) {
        const linked = await linkedPart(part, parts[index - 1]);
        if (linked !== part) void engine.replaceStored(linked).catch(() => {});
        parts[index] = linked;
      }
    }
  }

  async function putIntoWords(
    messages: PromptMessage[],
    abilities: ModelAbilities,
    isSummary: boolean,
  ): Promise<void> {
    const { sessionID } = messages[0]?.info ?? {};
    const turn = turns.get(sessionID) ?? { documents: new Map(), earlier: new Map() };
    turns.set(sessionID, turn);
    await addEarlier(messages, turn);
    await linkStored(messages);
    const { documents } = turn;
    for (const found of messages.flatMap(({ parts }) => parts.flatMap(pdfsOf))) {
      const { id } = found.file;
      if (documents.has(id)) continue;
      const file = fileOf(found, asText(sessionID));
      documents.set(id, await shelf.open(file, abilities.canSeeImages));
    }
    if (documents.size === 0) return;
    await putDocumentsIntoWords({ messages, documents, shelf, isSummary, maxTokens: abilities.maxTokens });
  }

  return {
    async beforeStoring(parts) {
      for (const [index, part] of parts.entries()) {
        parts[index] = await withSmallerPicture(await linkedPart(part, parts[index - 1]));
      }
    },
    async afterLocalTool(_tool, { attachments: files }, { sessionID, args }) {
      if (!Array.isArray(files)) return;
      for (const [index, file] of files.entries())
        files[index] = await withSmallerPicture(await linkGiven(file, args, sessionID));
    },
    async beforeStoringResult(content) {
      for (const [index, part] of content.entries()) content[index] = await withSmallerImage(part);
    },
    async beforeModel(messages, isSummary) {
      const parts = messages.flatMap((message) => message.parts);
      if (!parts.some((part) => isSummaryMark(part) || filesIn(part).length > 0)) return;
      const { model } = messages.findLast(({ info }) => info.role === "user")?.info ?? {};
      const abilities = await engine.abilitiesOf(model);
      try {
        await putIntoWords(messages, abilities, isSummary);
      } finally {
        keepNewestImages(messages, abilities.maxTokens);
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
          const pdf = latest([...(turns.get(sessionID)?.documents.values() ?? [])], document);
          if (pdf) return describePages(pdf, pages, from, shelf);
          throw new Error(`No PDF${document ? ` "${document}"` : ""} is at hand. Read it first.`);
        },
      }),
    },
    onIdle: (sessionID) => void turns.delete(sessionID),
  };
});
