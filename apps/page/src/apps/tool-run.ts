// Describes the run of a tool to the App that the tool shows.
import type { ToolPart } from "../server/shapes.ts";
import { isRecord, parseJsonOrNothing } from "../server/values.ts";
import type { ToolRun } from "./app-frame.tsx";

/**
 * Returns input and result. Sometimes the engine's plugin hasn't kept the result, as when the server was too slow to
 * say that the tool has an App. Then only the text is left, in which most tools repeat their structured content as
 * JSON.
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
