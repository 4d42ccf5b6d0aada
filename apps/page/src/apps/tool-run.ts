// What an App hears of the tool that shows it.
import type { ToolPart } from "../server/shapes.ts";
import { isRecord, record } from "../server/values.ts";
import type { ToolRun } from "./app-frame.tsx";

/** The engine keeps the answer's text alone; a tool with structured content says the same there as JSON. */
export function runOf({ input, output }: Pick<ToolPart, "input" | "output">): ToolRun {
  const structuredContent = parse(output);
  const content = [{ type: "text", text: output }];
  return {
    input: record(parse(input)),
    result: { content, ...(isRecord(structuredContent) && { structuredContent }) },
  };
}

function parse(printed: string): unknown {
  try {
    return JSON.parse(printed);
  } catch {
    return undefined;
  }
}
