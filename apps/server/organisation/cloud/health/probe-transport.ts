// Reads the endpoint's answers as a health check does: it takes whatever comes back, since that is what has to be told.

import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { isStream, parseMessage, readMessages } from "@tidewell/mcp-exchange";
import { sanitizeDiagnosticString } from "../../../platform/redaction/diagnostic-text.ts";

/** Of an answer that is no JSON, as the page of a proxy. */
const MAX_TEXT_CHARS = 4000;

/** Null when there is none. */
export async function readMcpJsonRpcPayload(response: Response): Promise<unknown> {
  if (isStream(response)) return readFirstAnswer(response);
  const text = (await response.text()).trim();
  if (!/^data:/m.test(text)) return text === "" ? null : parsedOrText(text);
  return readFirstAnswer(new Response(text, { headers: { "content-type": "text/event-stream" } }));
}

/** The names of the listed tools, or why they can't be told. */
export function toolNamesFromMcpPayload(payload: unknown): { names?: string[]; error?: unknown } {
  const message = jsonRpcMessage(payload);
  if (!message) return { error: { message: "MCP tools/list response was not a JSON-RPC object", payload } };
  if ("error" in message) return { error: message.error };
  const tools = isRecord(message.result) ? message.result.tools : undefined;
  if (!Array.isArray(tools)) {
    const text = "MCP tools/list result did not include a tools array";
    return { error: { message: text, payload: message } };
  }
  return { names: tools.map((tool) => tool?.name).filter((name) => typeof name === "string") };
}

export function jsonRpcMessage(payload: unknown): JsonRecord | undefined {
  if (!Array.isArray(payload)) return isRecord(payload) ? payload : undefined;
  return payload.filter(isRecord).find((item) => "result" in item || "error" in item);
}

/** The first event that answers something, else what the first one holds. */
async function readFirstAnswer(response: Response): Promise<unknown> {
  let first: unknown = null;
  for await (const { text } of readMessages(response, { takesUnfinished: true })) {
    const value = parsedOrText(text);
    if (isRecord(value) && ("result" in value || "error" in value || "id" in value)) return value;
    first ??= value;
  }
  return first;
}

function parsedOrText(text: string): unknown {
  return parseMessage(text) ?? sanitizeDiagnosticString(text.slice(0, MAX_TEXT_CHARS));
}
