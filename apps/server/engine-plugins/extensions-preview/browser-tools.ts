// The built-in browser, one tool for each of its operations. The browser itself asks the user and keeps the limits.

import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import type { BrowserOperation } from "@tidewell/types";
import * as z from "zod";
import { askApp, hasApp } from "../local-service.ts";
import { defineTool, MAX_ANSWER_BYTES, type PluginTool } from "../plugin-host.ts";

/** The browser keeps its own limits, and pauses them while the user thinks about a question. */
const ANSWER_MS = Number.POSITIVE_INFINITY;

/**
 * `close` has its own required id instead, so that leaving it out can't close the tab in front.
 */
const tabId = z.string().optional().describe("The tab; without it the one in front");
const ref = z.string().describe("The element, as the observation names it");
/**
 * `click` and `type` require this beside `ref`, so the browser learns from which observation a
 * reference was read.
 */
const observation = z.string().describe("The id of the latest observation of the tab");

/**
 * The record type demands an entry for every operation. A key serves twice: as the end of the
 * tool's name and as the operation sent to the app.
 */
const OPERATIONS: Record<BrowserOperation, [description: string, args: z.ZodRawShape]> = {
  tabs: ["Lists the tabs of this conversation.", {}],
  open: ["Opens a page in a new tab and shows what is on it.", { url: z.string() }],
  navigate: [
    "Leads a tab to another page.",
    { url: z.string().optional(), to: z.enum(["back", "forward", "reload"]).optional(), tabId },
  ],
  observe: [
    'Shows what a person can see and use on the page. Code and fields of several lines stand line by line behind "| ", exactly as they are.',
    {
      tabId,
      maxCharacters: z
        .int()
        .optional()
        .describe("How much to show at most; `next` says where the rest begins"),
      from: z
        .union([z.int(), z.string()])
        .optional()
        .describe("Where to go on, from `next` of the part before"),
    },
  ],
  click: [
    'Clicks on an element. While a notice offers to "Undo" it, many sites have not saved the change yet: observe again until the notice has gone before you call it done.',
    {
      ref,
      observation,
      row: z
        .string()
        .optional()
        .describe(
          "For a column with crossing rows, such as a day in a calendar with its hours: the row at which to click, by its reference",
        ),
      tabId,
    },
  ],
  type: [
    "Writes text into a field, in place of all that it holds: read a long one to its end first. Or name in `replaces` the part to change, and the rest stays as it is, formatting too. Without that, text in an editor of formatted text replaces what is marked, or else comes at the end. An editor of which you see only what is in view may hold more, with tabs shown as blanks: there it writes where the cursor is, in place of what is marked. Many sites save a text only when its field is left: press Tab after the last one, and look.",
    {
      ref,
      observation,
      text: z.string(),
      replaces: z
        .string()
        .optional()
        .describe(
          "The part of the field's text that gives way, as you have read it. It must be there only once",
        ),
      submit: z.boolean().optional().describe("Press Enter afterwards"),
      tabId,
    },
  ],
  press: ['Presses a key such as "Enter" or "Control+A".', { key: z.string(), tabId }],
  close: ["Closes a tab.", { tabId: z.string() }],
  site_tools: ["Lists the tools that the page itself offers.", { tabId }],
  site_tool: [
    "Uses a tool that the page offers.",
    { toolId: z.string(), input: z.record(z.string(), z.unknown()).optional(), tabId },
  ],
};

/**
 * Turns each entry of the table into a tool. All share one way of running: send the call to the
 * app, throw if it was refused, and otherwise return the answer as JSON that `showAnswer` has
 * shortened.
 */
export function browserTools(): Record<string, PluginTool> {
  if (!hasApp()) return {};
  const tools = Object.entries(OPERATIONS).map(([operation, [description, args]]) => {
    const tool = defineTool({
      description: `In the app's built-in browser: ${description}`,
      args,
      async run(input, { sessionID, signal }) {
        // The conversation comes from the engine's call, not from the arguments, so the model
        // can't name another one.
        const body = { sessionId: sessionID, operation, args: input };
        const answer = ensurePlainObject(await askApp("/browser/task", { body, ms: ANSWER_MS, signal }));
        // Checked before the answer is turned into text, so that the model reads a plain sentence
        // instead of JSON.
        if (answer.code === "browser_unavailable") throw new Error("The built-in browser is not available.");
        // `from` may be a number, a numeric string or missing: "1200" gives 1200, while a missing,
        // negative or unreadable value gives 0.
        const shown = showAnswer(answer, Math.max(0, Math.trunc(Number(input.from) || 0)));
        // Throw the refusal: a returned answer would stand in the conversation as done.
        if (answer.ok === false) throw new Error(shown);
        // Only an explicit `ok: false` is refused, so an answer without `ok` counts as done.
        return shown;
      },
    });
    return [`tidewell_browser_${operation}`, tool] as const;
  });
  return Object.fromEntries(tools);
}

/**
 * Shortens an answer to the engine's limit. A page's text is cut, and `next` says where to read on. Other answers lose
 * their end. So `trust` comes first, which warns the model that the words are those of a website.
 */
function showAnswer(answer: JsonRecord, from: number): string {
  // The spread sets `trust` again, but a key keeps the place where it first stood, so it stays in
  // front.
  const shown = JSON.stringify({ trust: answer.trust, ...answer });
  const bytes = Buffer.byteLength(shown);
  const text = asText(answer.text);
  // Only the presence of `next` counts, not its value. An answer without it or without text is
  // returned whole, even above the limit.
  if (bytes <= MAX_ANSWER_BYTES || !text || !("next" in answer)) return shown;
  // Scales the text by the answer's bytes, as escapes and non-Latin letters take several bytes per
  // character. With a limit of 50,000, for example, 100,000 characters in an answer of 125,000
  // bytes are cut to 38,000. The 5% left free allow for an uneven spread.
  const length = Math.floor((text.length * MAX_ANSWER_BYTES * 0.95) / bytes);
  // Measures again, as the part kept may be denser than the average. Each round cuts the text
  // further, so this ends. `from` stays the same because the text still begins there: from 10,000
  // with 38,000 characters kept, `next` is 48,000, and a further cut replaces it.
  return showAnswer({ ...answer, text: text.slice(0, length), next: from + length }, from);
}
