// Reads the endpoint's answers as strictly as the protocol is written, as a probe must tell which side breaks it.

import { errorCode } from "@tidewell/base/errors.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import {
  type AnswerBudget,
  AnswerLimitError,
  discard,
  parseMessage,
  readMessages,
} from "@tidewell/mcp-exchange";
import { REQUIRED_CLOUD_TOOL_IDS } from "./contracts.ts";
import { ProbeFailure } from "./failure-classification.ts";

export const MCP_PROTOCOL_VERSION = "2025-06-18";

const MAX_TOOL_COUNT = 100;
const TOOL_ID = /^[A-Za-z][\w.:-]{0,159}$/;
const VISIBLE_ASCII = /^[!-~]+$/;
const MAX_VERSION_LENGTH = 128;
const SESSION_HEADERS = { "mcp-session-id": 1024, "mcp-protocol-version": MAX_VERSION_LENGTH };

const CONTENT_TYPES = ["application/json", "text/event-stream"];

/** Reads an answer that must hold one message and nothing else. Every answer counts against the budget. */
export async function readOnlyMessage(
  answer: Response,
  budget: AnswerBudget,
  signal: AbortSignal,
): Promise<unknown> {
  const type = answer.headers.get("content-type")?.split(";")[0]?.trim().toLowerCase() ?? "";
  if (!CONTENT_TYPES.includes(type)) {
    discard(answer);
    throw new ProbeFailure("invalid_content_type");
  }
  const [first, ...others] = await readAll(answer, budget, signal);
  const isMessage = first?.event === undefined || first.event === "message";
  if (first?.value === undefined || others.length > 0 || !isMessage) throw new ProbeFailure("invalid_json");
  return first.value;
}

/** Reads all messages with their values. The value of a message that is no JSON is undefined. */
export async function readAll(answer: Response, { bytesLeft }: AnswerBudget, signal: AbortSignal) {
  const messages: { event?: string; value: unknown }[] = [];
  if (Number(answer.headers.get("content-length")) > bytesLeft) {
    discard(answer);
    throw new ProbeFailure("response_too_large");
  }
  // The pipe ends when the signal fires, even if a hostile body doesn't.
  const body = answer.body?.pipeThrough(new TransformStream<Uint8Array, Uint8Array>(), { signal });
  const { headers } = answer;
  const reading = { fatal: true, takesUnfinished: true };
  try {
    for await (const { event, text } of readMessages(new Response(body, { headers }), reading)) {
      messages.push({ event, value: parseMessage(text) });
    }
    return messages;
  } catch (error) {
    if (error instanceof AnswerLimitError) throw new ProbeFailure("response_too_large");
    if (errorCode(error) === "ERR_ENCODING_INVALID_ENCODED_DATA") throw new ProbeFailure("invalid_utf8");
    throw error;
  }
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

/** Checks the headers that later requests of the session have to repeat. */
export function requireSoundSession(opened: Headers): void {
  for (const [name, maxLength] of Object.entries(SESSION_HEADERS)) {
    const value = opened.get(name);
    if (value === null) continue;
    if (value.length > maxLength || !VISIBLE_ASCII.test(value)) {
      throw new ProbeFailure("invalid_session_header");
    }
  }
}

/** Counts the tools. Their names are not passed on, as an endpoint could put any text into them. */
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
