// The MCP exchange of one operation with a provider: a handshake, then requests.
import { setTimeout as sleep } from "node:timers/promises";
import { extractWWWAuthenticateParams } from "@modelcontextprotocol/sdk/client/auth.js";
import { LATEST_PROTOCOL_VERSION, SUPPORTED_PROTOCOL_VERSIONS } from "@modelcontextprotocol/sdk/types.js";
import { isRecord } from "@tidewell/base/values.ts";
import {
  discard,
  INITIALIZED,
  isResponse,
  McpExchange,
  parseMessage,
  readMessages,
} from "@tidewell/mcp-exchange";
import { EnterpriseMcpAnswerError, ScopeNeededError, SignInNeededError } from "./errors.ts";
import { fetchFor, type Operation } from "./operation.ts";
import type { EnterpriseMcpClientOptions } from "./types.ts";

export interface Access {
  accessToken: string;
  /** Returns the next token after the provider has refused this one. If absent, a refusal is final. */
  renew?: () => Promise<string>;
}

type Members = Record<string, unknown>;

/** The first version without sessions. Its servers know `server/discover` and need no `initialize`. */
const STATELESS_VERSION = "2026-07-28";
const GOODBYE_MS = 5000;
/** The shortest pause before a stream is resumed. */
const RESUME_MS = 250;

/** Statuses that concern the caller or the moment. Another form of the request would not help. */
const FINAL_STATUSES = new Set([401, 403, 429]);

/** Sends the first request to a provider of which nothing is known yet. */
export function discover(operation: Operation): Promise<Response> {
  const params = { _meta: statelessMeta(operation.options, STATELESS_VERSION) };
  return openExchange(operation).post({ jsonrpc: "2.0", id: 0, method: "server/discover", params });
}

export class McpSession {
  readonly #operation: Operation;
  readonly #access: Access;
  readonly #exchange: McpExchange;
  #lastId = 0;
  #meta: Members | undefined;

  constructor(operation: Operation, access: Access) {
    this.#operation = operation;
    this.#access = { ...access };
    this.#exchange = openExchange(operation);
  }

  async handshake(): Promise<void> {
    const { options } = this.#operation;
    this.#operation.phase = "mcp-discovery";
    const version = await this.#discover();
    if (version) {
      this.#speak(version);
      this.#meta = statelessMeta(options, version);
      return;
    }
    this.#operation.phase = "mcp-initialize";
    const { protocolVersion } = await this.request("initialize", {
      protocolVersion: LATEST_PROTOCOL_VERSION,
      capabilities: {},
      clientInfo: clientInfo(options),
    });
    if (typeof protocolVersion === "string") this.#speak(protocolVersion);
    discard(await this.#post(INITIALIZED));
  }

  async request(method: string, params: Members, onProgress?: (progress: Members) => void): Promise<Members> {
    const id = ++this.#lastId;
    const meta = onProgress ? { ...this.#meta, progressToken: id } : this.#meta;
    const members = meta ? { ...params, _meta: meta } : params;
    try {
      const answer = await this.#post({ jsonrpc: "2.0", id, method, params: members });
      this.#exchange.join(answer);
      return await this.#readResult(answer, id, onProgress);
    } catch (error) {
      // Tell the provider to stop, as closing the connection doesn't end its work.
      if (this.#operation.context.signal.aborted) {
        this.#say("notifications/cancelled", { requestId: id, reason: "The caller has given up." });
      }
      throw error;
    }
  }

  /** Ends the session at the provider. Nobody waits for this. */
  close(): void {
    if (this.#exchange.hasSession) this.#exchange.end(AbortSignal.timeout(GOODBYE_MS)).catch(() => {});
  }

  /** Returns the version to use, or undefined for a server that wants `initialize`. */
  async #discover(): Promise<string | undefined> {
    try {
      const params = { _meta: statelessMeta(this.#operation.options, STATELESS_VERSION) };
      const { supportedVersions } = await this.request("server/discover", params);
      // Some servers answer unknown requests with an empty result.
      if (!Array.isArray(supportedVersions)) return undefined;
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

  #speak(version: string): void {
    this.#exchange.headers.set("mcp-protocol-version", version);
  }

  async #post(message: object): Promise<Response> {
    const { renew } = this.#access;
    const send = () => {
      this.#exchange.headers.set("authorization", `Bearer ${this.#access.accessToken}`);
      return this.#exchange.post(message);
    };
    let answer = await send();
    if (answer.status === 401 && renew) {
      discard(answer);
      this.#access.accessToken = await renew();
      answer = await send();
    }
    if (answer.ok) return answer;
    discard(answer);
    if (answer.status === 401 && renew) {
      throw new SignInNeededError("the MCP server refuses a new access token.");
    }
    const { error, scope } = extractWWWAuthenticateParams(answer);
    if (answer.status === 403 && error === "insufficient_scope" && scope) throw new ScopeNeededError(scope);
    throw new EnterpriseMcpAnswerError(
      `the MCP server answered with status ${answer.status}.`,
      answer.status,
    );
  }

  /** Reads the result. If the server closes the stream before that, the stream is resumed. */
  async #readResult(first: Response, id: number, onProgress?: (progress: Members) => void): Promise<Members> {
    for (let answer = first; answer.ok; ) {
      let lastEventId: string | undefined;
      let pauseMs = RESUME_MS;
      for await (const { text, id: eventId, retryMs } of readMessages(answer)) {
        const message = parseMessage(text);
        if (isResponse(message, id)) return resultOf(message);
        if (onProgress && isRecord(message) && message.method === "notifications/progress") {
          this.#operation.extend();
          onProgress(isRecord(message.params) ? message.params : {});
        }
        lastEventId = eventId ?? lastEventId;
        pauseMs = Math.max(retryMs ?? 0, RESUME_MS);
      }
      if (lastEventId === undefined) break;
      await this.#pause(pauseMs);
      answer = await this.#exchange.resume(lastEventId);
    }
    throw new EnterpriseMcpAnswerError("the MCP server ended its answer without a result.");
  }

  async #pause(ms: number): Promise<void> {
    const { options, context } = this.#operation;
    const { signal } = context;
    await sleep(Math.min(ms, options.operationTimeoutMs), undefined, { signal }).catch(() => {});
    signal.throwIfAborted();
  }

  /** Sends a notice, without waiting for an answer. */
  #say(method: string, params: Members): void {
    const notice = { jsonrpc: "2.0", method, params };
    this.#exchange.post(notice, AbortSignal.timeout(GOODBYE_MS)).then(discard, () => {});
  }
}

function openExchange(operation: Operation): McpExchange {
  const { options, connection } = operation;
  return new McpExchange({
    url: connection.serverUrl,
    // Requests with their own signal, such as goodbyes, are no steps of the operation.
    fetch: (url, init) => (init?.signal ? options.fetch : fetchFor(operation, operation.phase))(url, init),
  });
}

function resultOf({ result, error }: Members): Members {
  if (isRecord(result)) return result;
  const code = isRecord(error) ? error.code : undefined;
  throw new EnterpriseMcpAnswerError(`the MCP server answered with the error ${code}.`);
}

function statelessMeta(options: EnterpriseMcpClientOptions, version: string): Members {
  return {
    "io.modelcontextprotocol/protocolVersion": version,
    "io.modelcontextprotocol/clientInfo": clientInfo(options),
    "io.modelcontextprotocol/clientCapabilities": {},
  };
}

function clientInfo({ clientName, clientVersion }: EnterpriseMcpClientOptions) {
  return { name: clientName, version: clientVersion };
}
