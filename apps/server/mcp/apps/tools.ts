// Reads the definition of a tool: who may use the tool, which page it shows, and whether the user must be asked.
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { RemoteClient } from "./connection.ts";
import { refusal } from "./host.ts";

export interface McpTool extends JsonRecord {
  name: string;
}

export const MAX_TOOL_PAGES = 32;
export const MAX_TOOLS = 2048;

/** Lists all tools in the server's order. Tools without a name are left out, as they can't be called. */
export async function listTools(client: RemoteClient): Promise<McpTool[]> {
  const tools: unknown[] = [];
  let cursor: string | undefined;
  for (let page = 0; page < MAX_TOOL_PAGES; page++) {
    const answer = await client.request("tools/list", cursor === undefined ? undefined : { cursor });
    if (!Array.isArray(answer.tools)) throw new Error("The MCP server answered without a tool list.");
    for (const tool of answer.tools) tools.push(tool);
    if (tools.length > MAX_TOOLS) {
      throw refusal("tool_catalog_too_large", "The MCP tool catalog exceeds the host limit.");
    }
    if (typeof answer.nextCursor !== "string" || answer.nextCursor === "") return tools.filter(isTool);
    cursor = answer.nextCursor;
  }
  throw refusal("tool_catalog_too_large", "MCP tool pagination exceeded the host limit.");
}

/**
 * Whether an audience may use the tool. For "model" the engine offers the tool to the agent, for "app" the pages of
 * Apps may call it.
 */
export function toolVisibility(tool: JsonRecord, audience: "model" | "app"): boolean {
  const visibility = uiOf(tool)?.visibility;
  if (visibility === undefined) return true;
  if (!Array.isArray(visibility)) return false;
  return visibility.every((each) => each === "model" || each === "app") && visibility.includes(audience);
}

/**
 * Whether the agent is offered the tool. Tools whose arguments are described by alternatives are left out: for one such
 * tool, most providers refuse the whole message, and the agent could say nothing.
 */
export function isOfferedToModel(tool: JsonRecord): boolean {
  const schema = ensurePlainObject(tool.inputSchema);
  const hasAlternatives = ["anyOf", "oneOf", "allOf"].some((word) => Object.hasOwn(schema, word));
  return toolVisibility(tool, "model") && !hasAlternatives;
}

/** Returns the address of the page that the tool shows, or undefined for a tool without an App. */
export function toolUiResourceUri(tool: JsonRecord): string | undefined {
  const nested = uiOf(tool)?.resourceUri;
  const older = isRecord(tool._meta) ? tool._meta["ui/resourceUri"] : undefined;
  const uri = typeof nested === "string" ? nested : older;
  if (typeof uri !== "string" || uri === "") return undefined;
  if (!uri.startsWith("ui://")) throw invalidResourceUri();
  return uri;
}

/** Like `toolUiResourceUri`, but ignores invalid addresses, so that one tool doesn't make a whole list fail. */
export function soundResourceUri(tool: McpTool): string | undefined {
  try {
    return toolUiResourceUri(tool);
  } catch {
    return undefined;
  }
}

export function invalidResourceUri() {
  return refusal("invalid_resource_uri", "MCP App resource URI must use ui://.");
}

/** Whether the user must agree to a call. Only tools that clearly declare that they only read need no approval. */
export function toolRequiresApproval({ annotations }: JsonRecord): boolean {
  return !isRecord(annotations) || annotations.readOnlyHint !== true || annotations.destructiveHint === true;
}

export function toolRequiresInput({ inputSchema }: JsonRecord): boolean {
  return isRecord(inputSchema) && Array.isArray(inputSchema.required) && inputSchema.required.length > 0;
}

function uiOf({ _meta }: JsonRecord): JsonRecord | undefined {
  return isRecord(_meta) && isRecord(_meta.ui) ? _meta.ui : undefined;
}

function isTool(value: unknown): value is McpTool {
  return isRecord(value) && typeof value.name === "string";
}
