// Connects the Apps host to an MCP server. Each operation has a new client, so that none uses an outdated list of tools
// or an outdated page.
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { SSEClientTransport } from "@modelcontextprotocol/sdk/client/sse.js";
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import { deadlineSignal, withDeadline } from "@tidewell/base/deadline.ts";
import { LOOPBACK_HOSTS, parseUrl } from "@tidewell/base/http-url.ts";
import { ensurePlainObject, isRecord, type JsonRecord, textMembers } from "@tidewell/base/values.ts";
import {
  AnswerLimitError,
  assertShallow,
  discard,
  limitAnswers,
  type McpFetch,
} from "@tidewell/mcp-exchange";
import * as z from "zod";
import {
  assertLocalManagedMcpUrl,
  createLocalManagedMcpGuardedFetch,
  LocalManagedMcpPrivateUrlError,
} from "../managed/egress-guard.ts";
import { connectionFailure, httpStatus, shownFailure } from "./connection-failure.ts";
import { refusal } from "./host.ts";
import { failOnRefusedPost } from "./refused-post.ts";

export const MCP_APP_EXTENSION = "io.modelcontextprotocol/ui";
export const MCP_APP_MIME_TYPE = "text/html;profile=mcp-app";
const MCP_PROTOCOL_VERSION = "2025-06-18";

export const mcpAppHostProtocol = {
  extension: MCP_APP_EXTENSION,
  mimeType: MCP_APP_MIME_TYPE,
  protocolVersion: MCP_PROTOCOL_VERSION,
};

export interface RemoteClient {
  /** Sends a request. The result keeps all members that the server has sent, as Apps use some that no library knows. */
  request(method: string, params?: JsonRecord): Promise<JsonRecord>;
}

/** The error when the server has sent more than an answer may hold. */
export class OversizedAnswerError extends Error {
  constructor() {
    super("The MCP server's answer exceeds the host limit.");
    this.name = "OversizedAnswerError";
  }
}

const CLIENT_INFO = { name: "tidewell-mcp-app-host", version: "1.0.0" };
const CAPABILITIES = { extensions: { [MCP_APP_EXTENSION]: { mimeTypes: [MCP_APP_MIME_TYPE] } } };
const REQUEST_TIMEOUT_MS = 60_000;
/**
 * A long limit, as the tool may only be slow, and an App that gets a failure repeats the call. Pages wait a little
 * longer than this.
 */
const TOOL_TIMEOUT_MS = 4.5 * 60_000;
const GOODBYE_MS = 5000;
/** The limit for all answers of one connection, far above the largest accepted list of tools and page. */
const MAX_ANSWER_BYTES = 32 * 1024 * 1024;
/** Answers to `initialize` by which a server shows that it only knows the older transport. */
const LEGACY_STATUSES = new Set([400, 404, 405]);

const anyResult = z.custom<JsonRecord>(isRecord);

interface Way {
  label: string;
  transport(url: URL, headers: Record<string, string>, fetch: McpFetch): Transport;
}

const STREAMABLE: Way = {
  label: "Streamable HTTP POST",
  transport: (url, headers, fetch) =>
    new StreamableHTTPClientTransport(url, { requestInit: { headers }, fetch }),
};
const LEGACY: Way = {
  label: "Legacy SSE fallback",
  transport: (url, headers, fetch) =>
    new SSEClientTransport(url, { requestInit: { headers }, fetch: failOnRefusedPost(fetch) }),
};

/** Returns the address for an entry's Apps, or undefined if the entry can have none. */
export function remoteUrl(config: unknown): URL | undefined {
  if (!isRecord(config) || config.enabled === false) return undefined;
  const url = parseUrl(config.url);
  if (!url || url.username || url.password) return undefined;
  return isHttpsOrLoopback(url) ? url : undefined;
}

export function isHttpsOrLoopback({ protocol, hostname }: URL): boolean {
  return protocol === "https:" || (protocol === "http:" && LOOPBACK_HOSTS.has(hostname));
}

export async function withRemoteClient<T>(
  config: unknown,
  run: (client: RemoteClient) => Promise<T>,
): Promise<T> {
  const url = remoteUrl(config);
  if (!url) {
    throw refusal("unsupported_transport", "MCP Apps currently require a configured remote HTTP MCP server.");
  }
  await assertLocalManagedMcpUrl(url.href).catch((error) => {
    if (!(error instanceof LocalManagedMcpPrivateUrlError)) throw error;
    throw refusal("unsafe_server_url", shownFailure(error));
  });
  const headers = textMembers(ensurePlainObject(config).headers);
  const fetch = createLocalManagedMcpGuardedFetch();
  const failures: string[] = [];
  for (const way of [STREAMABLE, LEGACY]) {
    const attempt = await tryWay(way, { url, headers, fetch }, run);
    if ("value" in attempt) return attempt.value;
    failures.push(`${way.label}: ${connectionFailure(attempt.failure)}`);
    if (!attempt.isLegacy) break;
  }
  throw refusal("mcp_unreachable", failures.join("; "));
}

type Attempt<T> = { value: T } | { failure: unknown; isLegacy: boolean };

/**
 * Tries one transport. A failure to connect is returned, so that the next transport can be tried. All other failures
 * are thrown.
 */
async function tryWay<T>(
  way: Way,
  { url, headers, fetch }: { url: URL; headers: Record<string, string>; fetch: McpFetch },
  run: (client: RemoteClient) => Promise<T>,
): Promise<Attempt<T>> {
  const client = new Client(CLIENT_INFO, { capabilities: CAPABILITIES });
  const answers = { areOversized: false };
  const bounded = limitAnswers(fetch, { bytesLeft: MAX_ANSWER_BYTES }, () => {
    answers.areOversized = true;
    // Close the client, so that the waiting request fails. An error in the stream alone would not end it.
    void close(client);
  });
  const transport = way.transport(url, headers, bounded);
  let isConnected = false;
  try {
    const timeout = { timeout: REQUEST_TIMEOUT_MS };
    // Limit the wait: for the old transport's first event, the library would wait for ever.
    await withDeadline(REQUEST_TIMEOUT_MS, () => client.connect(transport, timeout));
    isConnected = true;
    const request = async (method: string, params?: JsonRecord) => {
      try {
        const limit = method === "tools/call" ? { timeout: TOOL_TIMEOUT_MS } : timeout;
        const result = await client.request({ method, params }, anyResult, limit);
        assertShallow(result);
        return result;
      } catch (error) {
        throw answers.areOversized || error instanceof AnswerLimitError ? new OversizedAnswerError() : error;
      }
    };
    return { value: await run({ request }) };
  } catch (failure) {
    assertNotRefused(failure);
    if (isConnected) throw failure;
    const isLegacy =
      client.getServerVersion() === undefined &&
      failure instanceof StreamableHTTPError &&
      LEGACY_STATUSES.has(failure.code ?? 0);
    return { failure, isLegacy };
  } finally {
    const { sessionId } = transport;
    await close(client);
    if (sessionId) endSession(url, { ...headers, "mcp-session-id": sessionId }, fetch);
  }
}

/** Ends the server's session, without waiting for the answer. */
function endSession(url: URL, headers: Record<string, string>, fetch: McpFetch): void {
  fetch(url, { method: "DELETE", headers, signal: deadlineSignal(GOODBYE_MS) }).then(discard, () => {});
}

/**
 * Throws if the server has refused the connection. The messages don't quote the server, whose words may repeat what was
 * sent.
 */
function assertNotRefused(failure: unknown): void {
  const status = httpStatus(failure);
  if (status === 401) {
    throw refusal(
      "mcp_auth_required",
      "This App's connection needs authentication. Check its sign-in in connection settings before reopening the App.",
    );
  }
  if (status === 403) {
    throw refusal(
      "mcp_access_denied",
      "Access to this App's connection was denied. Ask your connection administrator to review your access before reopening the App.",
    );
  }
}

function close(client: Client): Promise<void> {
  return client.close().catch(() => {});
}
