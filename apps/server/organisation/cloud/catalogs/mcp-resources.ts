// Reads documents that the organisation's cloud publishes as MCP resources. Returns null if a configuration can't
// serve, so that a caller with several can try the next one. Network failures are thrown.

import { deadlineSignal } from "@tidewell/base/deadline.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { isRecord, type JsonRecord, textMembers } from "@tidewell/base/values.ts";
import {
  discard,
  INITIALIZED,
  introduction,
  limitAnswers,
  McpExchange,
  readResponse,
} from "@tidewell/mcp-exchange";
import type { CloudMcpDesiredConfig } from "../contracts.ts";

export interface McpResourceInput {
  config: CloudMcpDesiredConfig;
  fetcher: Transport;
  /** The name that the cloud gets. */
  clientName: string;
}

/** A session with the cloud. It needs no close. */
export interface McpResourceReader {
  /** Returns the resource's text, or null. Several reads may run at once. */
  read(uri: string): Promise<string | null>;
}

const REQUEST_TIMEOUT_MS = 5000;
/** Documents have at most 1 MiB, but JSON within JSON may need several times that. */
const MAX_ANSWER_BYTES = 8 * 1024 * 1024;
const PROTOCOL_VERSION = "2025-06-18";
const KNOWN_PROTOCOL_VERSIONS = [PROTOCOL_VERSION, "2025-03-26"];

export async function readMcpResourceText(input: McpResourceInput & { uri: string }): Promise<string | null> {
  const reader = await openMcpResourceReader(input);
  return reader ? reader.read(input.uri) : null;
}

export async function openMcpResourceReader(input: McpResourceInput): Promise<McpResourceReader | null> {
  const { config, fetcher, clientName } = input;
  const { url } = config;
  if (typeof url !== "string" || !/^https?:\/\//.test(url) || config.enabled === false) return null;
  const fetch = limitAnswers(fetcher, MAX_ANSWER_BYTES);
  const exchange = new McpExchange({ url, fetch, headers: textMembers(config.headers) });
  const post = (message: object) => exchange.post(message, deadlineSignal(REQUEST_TIMEOUT_MS));

  const opened = await post({
    ...{ id: 1, jsonrpc: "2.0", method: "initialize" },
    params: introduction(clientName, PROTOCOL_VERSION),
  });
  const version = (await readResult(opened, 1))?.protocolVersion;
  const known = KNOWN_PROTOCOL_VERSIONS.find((each) => each === version);
  if (!known) return null;
  exchange.join(opened, known);
  const noticed = await post(INITIALIZED);
  if (noticed.status !== 202 || (await noticed.text()).trim() !== "") return null;

  let nextId = 2;
  return {
    async read(uri) {
      const id = nextId++;
      const answer = await post({ id, jsonrpc: "2.0", method: "resources/read", params: { uri } });
      const contents = (await readResult(answer, id))?.contents;
      return Array.isArray(contents) ? textOf(contents, uri) : null;
    },
  };
}

async function readResult(answer: Response, id: number): Promise<JsonRecord | undefined> {
  if (!answer.ok) {
    discard(answer);
    return undefined;
  }
  const { error, result } = (await readResponse(answer, id)) ?? {};
  return !error && isRecord(result) ? result : undefined;
}

function textOf(contents: unknown[], uri: string): string | null {
  for (const item of contents) {
    if (isRecord(item) && item.uri === uri && typeof item.text === "string") return item.text;
  }
  return null;
}
