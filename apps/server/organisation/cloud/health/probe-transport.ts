// Reads the endpoint's answers for a health check. Every answer is accepted, as the check has to report it.

import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { isStream, parseMessage, readMessages } from "@tidewell/mcp-exchange";
import { sanitizeDiagnosticString } from "../../../platform/redaction/diagnostic-text.ts";

/** The most characters of an answer that is no JSON, such as a proxy's page. */
const MAX_TEXT_CHARS = 4000;

/** Reads the answer's JSON or text. Returns null for an empty answer. */
export async function readMcpJsonRpcPayload(response: Response): Promise<unknown> {
  if (isStream(response)) return readFirstAnswer(response);
  const text = (await response.text()).trim();
  if (!/^data:/m.test(text)) return text === "" ? null : parsedOrText(text);
  return readFirstAnswer(new Response(text, { headers: { "content-type": "text/event-stream" } }));
}

/** Returns the names of the listed tools, or the reason why there are none. */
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

/** Returns the first event that is an answer, else the content of the first event. */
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
