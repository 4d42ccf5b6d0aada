// The client's side of an MCP exchange. Every message is a request of its own. Headers from the server's first answer
// are sent with all later ones.
export type McpFetch = (input: string | URL, init?: RequestInit) => Promise<Response>;

export interface McpExchangeOptions {
  url: string | URL;
  fetch: McpFetch;
  /** Further headers. They replace the usual ones of the same name. */
  headers?: Record<string, string>;
  redirect?: RequestInit["redirect"];
}

const USUAL_HEADERS = { accept: "application/json, text/event-stream", "content-type": "application/json" };
const SESSION = "mcp-session-id";
const VERSION = "mcp-protocol-version";

/** The notice that follows `initialize`. */
export const INITIALIZED = { jsonrpc: "2.0", method: "notifications/initialized", params: {} };

/** Makes the parameters of `initialize`. */
export function introduction(name: string, protocolVersion: string) {
  return { capabilities: {}, clientInfo: { name, version: "1.0.0" }, protocolVersion };
}

export class McpExchange {
  /** Headers that are sent with every message. */
  readonly headers = new Headers(USUAL_HEADERS);
  readonly #options: McpExchangeOptions;

  constructor(options: McpExchangeOptions) {
    this.#options = options;
    for (const [name, value] of Object.entries(options.headers ?? {})) this.headers.set(name, value);
  }

  get hasSession(): boolean {
    return this.headers.has(SESSION);
  }

  /** Sends a message. The caller must read or cancel the answer's body. */
  post(message: object, signal?: AbortSignal): Promise<Response> {
    return this.#send({ method: "POST", headers: this.headers, body: JSON.stringify(message), signal });
  }

  /** Remembers the session that an answer has opened, and the version that both sides use. */
  join({ headers }: Response, version = headers.get(VERSION)): void {
    const session = headers.get(SESSION);
    if (session) this.headers.set(SESSION, session);
    if (version) this.headers.set(VERSION, version);
  }

  /** Resumes a stream after its last event. */
  resume(lastEventId: string): Promise<Response> {
    const headers = this.#headersWithoutBody();
    headers.set("last-event-id", lastEventId);
    return this.#send({ method: "GET", headers });
  }

  /** Ends the session at the server. */
  async end(signal?: AbortSignal): Promise<Response> {
    const answer = await this.#send({ method: "DELETE", headers: this.#headersWithoutBody(), signal });
    discard(answer);
    return answer;
  }

  #send(init: RequestInit): Promise<Response> {
    const { url, fetch, redirect } = this.#options;
    return fetch(url, redirect ? { ...init, redirect } : init);
  }

  #headersWithoutBody(): Headers {
    const headers = new Headers(this.headers);
    headers.delete("content-type");
    return headers;
  }
}

/** Cancels the body of an answer that nobody reads. */
export function discard(answer: Response): void {
  answer.body?.cancel().catch(() => {});
}
