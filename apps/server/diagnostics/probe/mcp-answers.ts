// Reads the endpoint's answers as strictly as the protocol is written: a probe has to tell who breaks it.
import { isRecord, type JsonRecord } from "../../platform/base/util.ts";
import { REQUIRED_CLOUD_TOOL_IDS } from "./contracts.ts";
import { ProbeFailure } from "./failure-classification.ts";

export const MCP_PROTOCOL_VERSION = "2025-06-18";

const MAX_TOOL_COUNT = 100;
const TOOL_ID = /^[A-Za-z][\w.:-]{0,159}$/;
const VISIBLE_ASCII = /^[!-~]+$/;
const MAX_VERSION_LENGTH = 128;
const SESSION_HEADERS = { "mcp-session-id": 1024, "mcp-protocol-version": MAX_VERSION_LENGTH };

const READERS = new Map([
  ["application/json", parseJson],
  ["text/event-stream", parseEventStream],
]);

/** Nothing for a content type that no answer may have. */
export function answerReader(contentType: string | null): ((text: string) => unknown) | undefined {
  return READERS.get(contentType?.split(";")[0]?.trim().toLowerCase() ?? "");
}

export function jsonRpcResult(message: unknown, id: string): JsonRecord {
  if (!isRecord(message) || message.jsonrpc !== "2.0") throw new ProbeFailure("invalid_jsonrpc_envelope");
  if ("error" in message) throw new ProbeFailure("jsonrpc_error");
  if (message.id !== id) throw new ProbeFailure("request_id_mismatch");
  if (!isRecord(message.result)) throw new ProbeFailure("invalid_jsonrpc_envelope");
  return message.result;
}

export function requireSupportedProtocolVersion({ protocolVersion }: JsonRecord): void {
  if (protocolVersion === MCP_PROTOCOL_VERSION) return;
  const isVersion =
    typeof protocolVersion === "string" &&
    protocolVersion !== "" &&
    protocolVersion.length <= MAX_VERSION_LENGTH;
  throw new ProbeFailure(isVersion ? "unsupported_protocol_version" : "invalid_jsonrpc_envelope");
}

/** What the later requests of a session have to repeat. */
export function sessionHeaders(opened: Headers): Record<string, string> {
  const headers: Record<string, string> = {};
  for (const [name, maxLength] of Object.entries(SESSION_HEADERS)) {
    const value = opened.get(name);
    if (value === null) continue;
    if (value.length > maxLength || !VISIBLE_ASCII.test(value)) {
      throw new ProbeFailure("invalid_session_header");
    }
    headers[name] = value;
  }
  return headers;
}

/** How many tools there are. Their names stay here: an endpoint could put any text into them. */
export function countCatalogTools({ nextCursor, tools }: JsonRecord): number {
  if (nextCursor !== undefined && nextCursor !== null) throw new ProbeFailure("pagination_unsupported");
  if (!Array.isArray(tools) || tools.length > MAX_TOOL_COUNT) throw new ProbeFailure("invalid_catalog");
  const names = new Set<string>();
  for (const tool of tools) {
    const name: unknown = isRecord(tool) ? tool.name : undefined;
    if (typeof name !== "string" || !TOOL_ID.test(name) || names.has(name)) {
      throw new ProbeFailure("invalid_catalog");
    }
    names.add(name);
  }
  if (REQUIRED_CLOUD_TOOL_IDS.every((id) => names.has(id))) return names.size;
  throw new ProbeFailure("required_tools_missing", names.size);
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new ProbeFailure("invalid_json");
  }
}

/** The stream must carry the answer and nothing else. */
function parseEventStream(text: string): unknown {
  const messages: unknown[] = [];
  let event = "";
  let data: string[] = [];
  // An empty line ends an event, and so does the end of the text.
  for (const line of [...text.split(/\r\n|\r|\n/), ""]) {
    if (line === "") {
      if (data.length > 0) {
        if (event !== "" && event !== "message") throw new ProbeFailure("invalid_json");
        messages.push(parseJson(data.join("\n")));
      }
      event = "";
      data = [];
      continue;
    }
    const [, field, value = ""] = /^([^:]*)(?:: ?(.*))?$/s.exec(line) ?? [];
    if (field === "event") event = value;
    if (field === "data") data.push(value);
  }
  if (messages.length !== 1) throw new ProbeFailure("invalid_json");
  return messages[0];
}
