// The built-in browser, one tool for each of its operations. The browser itself asks the user and keeps the limits.

import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { BrowserOperation } from "@tidewell/types";
import * as z from "zod";
import { askApp, hasApp } from "../local-service.ts";
import { defineTool, type PluginTool } from "../plugin-host.ts";

/** The browser's own limits are paused while the user thinks about a question. */
const ANSWER_MS = 5 * 60_000;

const tabId = z.string().optional().describe("The tab; without it the one in front");
const ref = z.string().describe("The element, as the observation names it");
const observation = z.string().describe("The id of the latest observation of the tab");

const OPERATIONS: Record<BrowserOperation, [description: string, args: z.ZodRawShape]> = {
  tabs: ["Lists the tabs of this conversation.", {}],
  open: ["Opens a page in a new tab and shows what is on it.", { url: z.string() }],
  navigate: [
    "Leads a tab to another page.",
    { url: z.string().optional(), to: z.enum(["back", "forward", "reload"]).optional(), tabId },
  ],
  observe: [
    "Shows what a person can see and use on the page.",
    {
      tabId,
      maxCharacters: z.int().max(100_000).optional(),
      from: z
        .union([z.int(), z.string()])
        .optional()
        .describe("Where to go on, from `next` of the part before"),
    },
  ],
  click: ["Clicks on an element.", { ref, observation, tabId }],
  type: [
    "Writes text into a field.",
    { ref, observation, text: z.string(), submit: z.boolean().optional().describe("Press Enter afterwards") },
  ],
  press: ['Presses a key such as "Enter" or "Control+A".', { key: z.string(), tabId }],
  close: ["Closes a tab.", { tabId: z.string() }],
  site_tools: ["Lists the tools that the page itself offers.", { tabId }],
  site_tool: [
    "Uses a tool that the page offers.",
    { toolId: z.string(), input: z.record(z.string(), z.unknown()).optional(), tabId },
  ],
};

export function browserTools(): Record<string, PluginTool> {
  if (!hasApp()) return {};
  const tools = Object.entries(OPERATIONS).map(([operation, [description, args]]) => {
    const tool = defineTool({
      description: `In the app's built-in browser: ${description}`,
      args,
      async run(input, { sessionID, signal }) {
        const body = { sessionId: sessionID, operation, args: input };
        const answer = await askApp("/browser/task", { body, ms: ANSWER_MS, signal });
        const isMissing = ensurePlainObject(answer).code === "browser_unavailable";
        return isMissing ? "The built-in browser is not available." : JSON.stringify(answer);
      },
    });
    return [`tidewell_browser_${operation}`, tool] as const;
  });
  return Object.fromEntries(tools);
}
