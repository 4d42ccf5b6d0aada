// The MCP exchange of one operation with a provider: handshake, then requests (Streamable HTTP).
import { LATEST_PROTOCOL_VERSION, SUPPORTED_PROTOCOL_VERSIONS } from "@modelcontextprotocol/sdk/types.js";
import { readResult } from "./answers.ts";
import { EnterpriseMcpAnswerError, SignInNeededError } from "./errors.ts";
import { fetchFor, type Operation } from "./operation.ts";
import type { EnterpriseMcpClientOptions } from "./types.ts";

export interface Access {
  accessToken: string;
  /** The next token once the provider has refused this one. Without it a refusal is final. */
  renew?: () => Promise<string>;
}

/** The first version without sessions: its servers know `server/discover` and want no `initialize`. */
const STATELESS_VERSION = "2026-07-28";
const MESSAGE_HEADERS = {
  "content-type": "application/json",
  accept: "application/json, text/event-stream",
};
const GOODBYE_MS = 5000;

/** Refusals of `server/discover` with these are about the caller or the moment, not about the request. */
const FINAL_STATUSES = new Set([401, 403, 429]);

/** The first request to any provider, as it stands before anything is known of it. */
export function discoverRequest(options: EnterpriseMcpClientOptions): RequestInit {
  const params = { _meta: statelessMeta(options, STATELESS_VERSION) };
  return {
    method: "POST",
    headers: MESSAGE_HEADERS,
    body: JSON.stringify({ jsonrpc: "2.0", id: 0, method: "server/discover", params }),
  };
}

export class McpSession {
  readonly #operation: Operation;
  readonly #access: Access;
  #lastId = 0;
  #sessionId: string | undefined;
  #protocolVersion: string | undefined;
  #meta: Record<string, unknown> | undefined;

  constructor(operation: Operation, access: Access) {
    this.#operation = operation;
    this.#access = { ...access };
  }

  async handshake(): Promise<void> {
    const { options } = this.#operation;
    this.#operation.phase = "mcp-discovery";
    const version = await this.#discover();
    if (version) {
      this.#protocolVersion = version;
      this.#meta = statelessMeta(options, version);
      return;
    }
    this.#operation.phase = "mcp-initialize";
    const { protocolVersion } = await this.request("initialize", {
      protocolVersion: LATEST_PROTOCOL_VERSION,
      capabilities: {},
      clientInfo: clientInfo(options),
    });
    if (typeof protocolVersion === "string") this.#protocolVersion = protocolVersion;
    const notified = await this.#post({ method: "notifications/initialized" });
    await notified.body?.cancel();
  }

  async request(method: string, params: Record<string, unknown>): Promise<Record<string, unknown>> {
    const id = ++this.#lastId;
    const answer = await this.#post({
      id,
      method,
      params: this.#meta ? { ...params, _meta: this.#meta } : params,
    });
    this.#sessionId ??= answer.headers.get("mcp-session-id") ?? undefined;
    return readResult(answer, id);
  }

  /** Lets the provider forget the session; nobody waits for it. */
  close(): void {
    if (!this.#sessionId) return;
    const { options, connection } = this.#operation;
    const signal = AbortSignal.timeout(GOODBYE_MS);
    options
      .fetch(connection.serverUrl, { method: "DELETE", headers: this.#headers(), signal })
      .then((answer) => answer.body?.cancel())
      .catch(() => {});
  }

  /** The version to go on with, or nothing for a server that wants to be initialized. */
  async #discover(): Promise<string | undefined> {
    try {
      const { supportedVersions } = await this.request("server/discover", {
        _meta: statelessMeta(this.#operation.options, STATELESS_VERSION),
      });
      if (!Array.isArray(supportedVersions)) return STATELESS_VERSION;
      const versions = supportedVersions.filter((version) => typeof version === "string");
      if (versions.includes(STATELESS_VERSION)) return STATELESS_VERSION;
      return versions.find((version) => !SUPPORTED_PROTOCOL_VERSIONS.includes(version));
    } catch (error) {
      if (!(error instanceof EnterpriseMcpAnswerError)) throw error;
      const status = error.httpStatus ?? 0;
      if (status >= 500 || FINAL_STATUSES.has(status)) throw error;
      return undefined;
    }
  }

  async #post(message: Record<string, unknown>): Promise<Response> {
    let answer = await this.#send(message);
    if (answer.status === 401 && this.#access.renew) {
      await answer.body?.cancel();
      this.#access.accessToken = await this.#access.renew();
      answer = await this.#send(message);
    }
    if (answer.ok) return answer;
    await answer.body?.cancel();
    if (answer.status === 401 && this.#access.renew) {
      throw new SignInNeededError("the MCP server refuses a new access token.");
    }
    throw new EnterpriseMcpAnswerError(
      `the MCP server answered with status ${answer.status}.`,
      answer.status,
    );
  }

  #send(message: Record<string, unknown>): Promise<Response> {
    const { connection, phase } = this.#operation;
    return fetchFor(this.#operation, phase)(connection.serverUrl, {
      method: "POST",
      headers: { ...MESSAGE_HEADERS, ...this.#headers() },
      body: JSON.stringify({ jsonrpc: "2.0", ...message }),
    });
  }

  #headers(): Record<string, string> {
    return {
      authorization: `Bearer ${this.#access.accessToken}`,
      ...(this.#sessionId && { "mcp-session-id": this.#sessionId }),
      ...(this.#protocolVersion && { "mcp-protocol-version": this.#protocolVersion }),
    };
  }
}

function statelessMeta(options: EnterpriseMcpClientOptions, version: string): Record<string, unknown> {
  return {
    "io.modelcontextprotocol/protocolVersion": version,
    "io.modelcontextprotocol/clientInfo": clientInfo(options),
    "io.modelcontextprotocol/clientCapabilities": {},
  };
}

function clientInfo({ clientName, clientVersion }: EnterpriseMcpClientOptions) {
  return { name: clientName, version: clientVersion };
}
