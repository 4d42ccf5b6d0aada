// The small MCP client with which the server reads documents that the organisation's cloud publishes as resources.
// A configuration that can't serve gives null, so that a caller with several can try the next one; a network
// failure is thrown.
import { deadlineSignal } from "../../../platform/base/deadline.ts";
import { isRecord, type JsonRecord, parseJsonOrNothing } from "../../../platform/base/util.ts";
import { readBoundedBody } from "../../../platform/http/bounded-body.ts";
import type { Transport } from "../../../platform/http/transports.ts";
import type { CloudMcpDesiredConfig } from "../contracts.ts";
import { stringHeaders } from "../entry/desired-config.ts";

export interface McpResourceInput {
  config: CloudMcpDesiredConfig;
  fetcher: Transport;
  /** By which the cloud knows the caller. */
  clientName: string;
}

/** One session. It has nothing to close. */
export interface McpResourceReader {
  /** The resource's text, or null. Several reads may wait at once. */
  read(uri: string): Promise<string | null>;
}

const REQUEST_TIMEOUT_MS = 5000;
/** Documents are at most 1 MiB long; as JSON in JSON their text may take several times that. */
const MAX_ANSWER_BYTES = 8 * 1024 * 1024;
const PROTOCOL_VERSION = "2025-06-18";
const KNOWN_PROTOCOL_VERSIONS: readonly unknown[] = [PROTOCOL_VERSION, "2025-03-26"];

export async function readMcpResourceText(input: McpResourceInput & { uri: string }): Promise<string | null> {
  const reader = await openMcpResourceReader(input);
  return reader ? reader.read(input.uri) : null;
}

export async function openMcpResourceReader(input: McpResourceInput): Promise<McpResourceReader | null> {
  const { config, fetcher, clientName } = input;
  const { url } = config;
  if (typeof url !== "string" || !/^https?:\/\//.test(url) || config.enabled === false) return null;
  const send = (headers: Headers, message: JsonRecord) => mcpPost(fetcher, url, headers, message);

  const headers = new Headers({
    accept: "application/json, text/event-stream",
    "content-type": "application/json",
  });
  for (const [name, value] of Object.entries(stringHeaders(config.headers))) headers.set(name, value);
  const opened = await send(headers, {
    id: 1,
    jsonrpc: "2.0",
    method: "initialize",
    params: {
      capabilities: {},
      clientInfo: { name: clientName, version: "1.0.0" },
      protocolVersion: PROTOCOL_VERSION,
    },
  });
  const version = opened.response.ok ? jsonRpcResult(opened.payload)?.protocolVersion : undefined;
  if (typeof version !== "string" || !KNOWN_PROTOCOL_VERSIONS.includes(version)) return null;

  const sessionHeaders = new Headers(headers);
  const sessionId = opened.response.headers.get("mcp-session-id");
  if (sessionId) sessionHeaders.set("mcp-session-id", sessionId);
  sessionHeaders.set("mcp-protocol-version", version);
  const noticed = await send(sessionHeaders, {
    jsonrpc: "2.0",
    method: "notifications/initialized",
    params: {},
  });
  if (noticed.response.status !== 202 || noticed.payload !== null) return null;

  let nextId = 2;
  return {
    async read(uri) {
      const message = { id: nextId++, jsonrpc: "2.0", method: "resources/read", params: { uri } };
      const { response, payload } = await send(sessionHeaders, message);
      const contents = response.ok ? jsonRpcResult(payload)?.contents : undefined;
      return Array.isArray(contents) ? textOf(contents, uri) : null;
    },
  };
}

export function jsonRpcResult(payload: unknown): JsonRecord | null {
  const answer: unknown = Array.isArray(payload) ? payload.find(isRecord) : payload;
  return isRecord(answer) && !answer.error && isRecord(answer.result) ? answer.result : null;
}

function textOf(contents: unknown[], uri: string): string | null {
  for (const item of contents) {
    if (isRecord(item) && item.uri === uri && typeof item.text === "string") return item.text;
  }
  return null;
}

async function mcpPost(
  fetcher: Transport,
  url: string,
  headers: Headers,
  message: JsonRecord,
): Promise<{ response: Response; payload: unknown }> {
  const response = await fetcher(url, {
    method: "POST",
    headers,
    body: JSON.stringify(message),
    signal: deadlineSignal(REQUEST_TIMEOUT_MS),
  });
  return { response, payload: await readMcpPayload(response, message.id) };
}

/** The answer to the request with this id, or null. A notice has no id, and whatever comes back counts. */
async function readMcpPayload(response: Response, id: unknown): Promise<unknown> {
  const matches = (payload: unknown) =>
    id === undefined ||
    (isRecord(payload) &&
      payload.jsonrpc === "2.0" &&
      payload.id === id &&
      ("result" in payload || "error" in payload));
  const isStream = response.headers.get("content-type")?.toLowerCase().includes("text/event-stream");
  if (isStream) return response.body && readMatchingEvent(response.body, matches);
  const text = (await readBoundedBody(response.body, MAX_ANSWER_BYTES))?.toString("utf8").trim();
  const payload = text ? parseJsonOrText(text) : null;
  return matches(payload) ? payload : null;
}

/** The other side may leave the stream open after its answer: it is not waited for. */
async function readMatchingEvent(
  body: ReadableStream<Uint8Array>,
  matches: (payload: unknown) => boolean,
): Promise<unknown> {
  const reader = body.getReader();
  const events = new EventData();
  let size = 0;
  try {
    for (;;) {
      const { done, value } = await reader.read();
      size += value?.length ?? 0;
      if (done || size > MAX_ANSWER_BYTES) return null;
      for (const data of events.push(value)) {
        const payload = parseJsonOrText(data);
        if (matches(payload)) return payload;
      }
    }
  } finally {
    reader.cancel().catch(() => {});
  }
}

/** The data of server-sent events, out of the pieces in which they arrive. */
class EventData {
  readonly #decoder = new TextDecoder();
  #line = "";
  #data: string[] = [];
  #endedWithCr = false;

  /** What the chunk completes. */
  push(chunk: Uint8Array): string[] {
    let text = this.#decoder.decode(chunk, { stream: true });
    if (text === "") return [];
    // The second half of a line end that came in two pieces.
    if (this.#endedWithCr && text.startsWith("\n")) text = text.slice(1);
    this.#endedWithCr = text.endsWith("\r");
    const [rest = "", ...lines] = text.split(/\r\n|\r|\n/);
    const completed: string[] = [];
    this.#line += rest;
    for (const next of lines) {
      const data = this.#endLine();
      if (data !== undefined) completed.push(data);
      this.#line = next;
    }
    return completed;
  }

  /** The event's data when the line ends an event that has some. */
  #endLine(): string | undefined {
    if (this.#line === "") {
      if (this.#data.length === 0) return undefined;
      const data = this.#data.join("\n");
      this.#data = [];
      return data;
    }
    if (this.#line === "data" || this.#line.startsWith("data:")) {
      this.#data.push(this.#line.slice("data:".length).replace(/^ /, ""));
    }
    return undefined;
  }
}

function parseJsonOrText(text: string): unknown {
  return parseJsonOrNothing(text) ?? text;
}
