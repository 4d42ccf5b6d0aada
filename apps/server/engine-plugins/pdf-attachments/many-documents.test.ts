/*
 * Checks how four long PDFs share a model's room, measured by the length of the resulting text.
 * Each test builds a sender that passes messages through the plugin's hooks, which rewrite the
 * parts in place, and returns them as one string. Pages are then counted by their title lines.
 * Sends within a test share one session, so later ones meet documents that are already open.
 */
import { expect, test } from "vitest";
import { type FixturePage, makePdf } from "../../../../packages/pdf-attachments/pdf.fixture.ts";
import { clientWithModel, startPlugin } from "../engine.fixture.ts";
import plugin from "./index.ts";

const PAGES = 20;

/** The file part of a document whose pages have a thousand words and say which they are. */
function document(name: string) {
  const pages = Array.from({ length: PAGES }, (_, page): FixturePage => {
    return { lines: [`${name}, page ${page + 1}`, ...Array(20).fill("word ".repeat(50))], size: [50, 50] };
  });
  const url = `data:application/pdf;base64,${makePdf(pages).toString("base64")}`;
  return { id: name, type: "file", mime: "application/pdf", filename: `${name}.pdf`, url };
}

/**
 * Together 4 × 20 × 1000 = 80,000 words, more than the whole 60,000 tokens of the model, so texts
 * must be cut.
 */
const LEASES = ["one", "two", "three", "four"].map(document);
const stored = (role: string, parts: object[], id = "") => ({
  info: { id, role, sessionID: "ses_1" },
  parts,
});

async function startWith(maxTokens: number, conversation: object[] = []) {
  const client = clientWithModel(maxTokens, { "/session/ses_1/message": conversation });
  const engine = await startPlugin(plugin, "", {}, client);
  /** Returns the words that the model would get. */
  return async (messages: ReturnType<typeof stored>[], isSummary = false) => {
    // The transform's own input doesn't mention a summary, so this hook has to run before it.
    if (isSummary) await engine.trigger("experimental.session.compacting", { sessionID: "ses_1" });
    await engine.trigger("experimental.chat.messages.transform", {}, { messages });
    // JSON writes a line break as a backslash and n. pagesIn relies on that backslash to tell page
    // 1 from page 12.
    return messages.flatMap(({ parts }) => parts.map((part) => JSON.stringify(part))).join("\n");
  };
}

/** Counts the pages of each lease in a text. */
const pagesIn = (text: string) =>
  LEASES.map(({ id }) => Array.from({ length: PAGES }, (_, page) => `${id}, page ${page + 1}\\`)).map(
    (pages) => pages.filter((page) => text.includes(page)).length,
  );

test("many long documents leave a model room, whoever has opened them, and none is left out", async () => {
  const send = await startWith(60_000);
  // The array is copied because the plugin splices new parts into it, and LEASES is needed again
  // below.
  const attached = await send([stored("user", [...LEASES])]);
  // A word and a blank are about a token. The documents may take half of the room.
  expect(attached.length / 5).toBeLessThan(30_000);
  expect(attached.match(/with 20 pages/g)).toHaveLength(4);
  const shares = pagesIn(attached);
  expect(Math.min(...shares)).toBeGreaterThan(2);
  expect(new Set(shares).size).toBe(1);

  const read = LEASES.map((file) => ({
    ...{ type: "tool", tool: "read", sessionID: "ses_1" },
    state: { status: "completed", input: {}, output: "", attachments: [file] },
  }));
  expect(pagesIn(await send([stored("assistant", read)]))).toEqual(shares);

  const pages = { type: "tool", tool: "tidewell_pdf_pages" };
  const output = "word ".repeat(9000);
  // Nine answers hold 81,000 words. They name no pages, so no images are added to them.
  const answers = Array.from({ length: 9 }, () => ({ ...pages, state: { status: "completed", output } }));
  const asked = await send([stored("user", [...LEASES]), stored("assistant", answers)]);
  expect(asked.length / 5).toBeLessThan(30_000);
  expect(asked.match(/Left out here, to make room/g)).toHaveLength(9);
});

test("a summary gets their names and beginnings, and the request after it gets them again", async () => {
  // The plugin looks up the summary's id here and takes the user's PDFs from the messages before
  // it.
  const conversation = [stored("user", [...LEASES]), stored("user", [{ type: "compaction" }], "msg_summary")];
  const send = await startWith(60_000, conversation);
  const summed = await send([stored("user", [...LEASES])], true);
  // A summary has 60,000 / 16 = 3750 tokens for documents.
  expect(summed.length / 5).toBeLessThan(5000);
  expect(pagesIn(summed)).toEqual([1, 1, 1, 1]);
  const after = await send([stored("user", [{ type: "compaction" }], "msg_summary")]);
  expect(pagesIn(after)).toEqual([1, 1, 1, 1]);
});
