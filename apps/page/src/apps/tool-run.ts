// What an App hears of the tool that shows it.
import type { ToolPart } from "../server/shapes.ts";
import { isRecord, parseJsonOrNothing } from "../server/values.ts";
import type { ToolRun } from "./app-frame.tsx";

/**
 * Where the engine's plugin hasn't kept the result, as when the server was too slow to say that the tool has an App,
 * there is its text alone; most tools with structured content say the same there as JSON.
 */
export function runOf({ input, output, forApp }: Pick<ToolPart, "input" | "output" | "forApp">): ToolRun {
  if (forApp) return forApp;
  const structuredContent = parseJsonOrNothing(output);
  const content = [{ type: "text", text: output }];
  return {
    input,
    result: { content, ...(isRecord(structuredContent) && { structuredContent }) },
  };
}
