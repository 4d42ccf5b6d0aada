// Asks the cloud's endpoint as a health check does: it takes whatever comes back, since that is what has to be told.
import { isRecord, type JsonRecord, parseJsonOrNothing } from "../../../platform/base/util.ts";
import { readBoundedBody } from "../../../platform/http/bounded-body.ts";
import { BoundedSseFrameBuffer, parseSsePayload } from "../../../platform/http/sse-frame-buffer.ts";
import { externalFetch } from "../../../platform/http/transports.ts";
import { sanitizeDiagnosticString } from "../../../platform/redaction/diagnostic-text.ts";
import { withCloudEndpointProbeTimeout } from "./probe-limits.ts";

export interface McpJsonRpcAnswer {
  response: Response;
  /** Null when there is none. */
  payload: unknown;
}

const MAX_ANSWER_BYTES = 4 * 1024 * 1024;
/** Of an answer that is no JSON, as the page of a proxy. */
const MAX_TEXT_CHARS = 4000;

export function mcpJsonRpcPost(input: {
  url: string;
  headers: Record<string, string>;
  body: JsonRecord;
}): Promise<McpJsonRpcAnswer> {
  const { url, headers, body } = input;
  return withCloudEndpointProbeTimeout(async (signal) => {
    const response = await externalFetch(url, {
      method: "POST",
      headers,
      body: JSON.stringify(body),
      signal,
    });
    // Nothing is waited for after a notice, not even the end of a stream that was opened for it.
    if (body.id !== undefined) return { response, payload: await readMcpJsonRpcPayload(response) };
    await response.body?.cancel();
    return { response, payload: null };
  });
}

async function readMcpJsonRpcPayload(response: Response): Promise<unknown> {
  const isStream = response.headers.get("content-type")?.toLowerCase().includes("text/event-stream");
  if (isStream) return response.body && readFirstAnswer(response.body);
  const body = await readBoundedBody(response.body, MAX_ANSWER_BYTES);
  const text = body?.toString("utf8").trim() ?? "";
  if (body && /^data:/m.test(text)) return readFirstAnswer([body]);
  if (text === "") return null;
  return parseJsonOrNothing(text) ?? sanitizeDiagnosticString(text.slice(0, MAX_TEXT_CHARS));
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

/** The first event that answers something, else what the first one holds. The stream may stay open after it. */
async function readFirstAnswer(chunks: AsyncIterable<Uint8Array> | Iterable<Uint8Array>): Promise<unknown> {
  const buffer = new BoundedSseFrameBuffer();
  let first: unknown = null;
  const findAnswer = (frames: string[]) => {
    for (const frame of frames) {
      const value = parseSsePayload(frame);
      if (isRecord(value) && ("result" in value || "error" in value || "id" in value)) return value;
      first ??= value;
    }
    return undefined;
  };
  // Leaving the loop ends the stream.
  for await (const chunk of chunks) {
    const { frames, overflow } = buffer.push(chunk);
    const answer = findAnswer(frames);
    if (answer || overflow) return answer ?? first;
  }
  return findAnswer(buffer.push(Buffer.from("\n\n")).frames) ?? first;
}
