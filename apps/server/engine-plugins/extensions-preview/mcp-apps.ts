// Adds MCP Apps to the engine, which doesn't know them. The engine would offer the model tools that only Apps may call,
// and would keep only the text of a result.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { askServer } from "../local-service.ts";
import type { EnginePlugin } from "../plugin-host.ts";

const ANSWER_MS = 3000;
/** The same limit as for calls that an App makes itself. */
const MAX_RESULT_BYTES = 1024 * 1024;

export function mcpApps(directory: string): Required<Pick<EnginePlugin, "hiddenTools" | "keepOfResult">> {
  const tools = async (kind: "showing" | "hidden") => {
    const path = `/experimental/mcp-apps/tools?directory=${encodeURIComponent(directory)}`;
    const ids = ensurePlainObject(await askServer(path, { ms: ANSWER_MS }))[kind];
    return Array.isArray(ids) ? ids.map(String) : [];
  };
  return {
    hiddenTools: () => tools("hidden"),
    // Keep only the results of tools that show an App. Those of many other tools contain the same text twice, and the
    // page has to load all that a conversation holds.
    keepOfResult: async (tool, result) =>
      (await tools("showing")).includes(tool) ? { mcpApp: forApp(result) } : undefined,
  };
}

function forApp({ content, structuredContent, _meta }: JsonRecord): JsonRecord {
  const result = { content, structuredContent, _meta };
  return Buffer.byteLength(JSON.stringify(result)) > MAX_RESULT_BYTES ? { isTooLarge: true } : { result };
}
