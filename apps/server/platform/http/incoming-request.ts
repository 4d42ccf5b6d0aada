// The request object for handlers: a web Request over an incoming message of node:http. Its parts are made when they
// are asked for, since most requests need few of them.
import { constants } from "node:buffer";
import type { IncomingMessage } from "node:http";
import type { ConnectionEnds } from "@tidewell/base/connection-owner.ts";
import { BodySource, readIncoming } from "./body-source.ts";
import { LazyBody } from "./lazy-body.ts";
import { PlainHeaders } from "./plain-headers.ts";

/** Methods that the web's Request refuses. */
const FORBIDDEN_METHODS = new Set(["CONNECT", "TRACE", "TRACK"]);

const utf8 = new TextDecoder();

export class IncomingRequest extends LazyBody<Request> implements Request {
  readonly method: string;
  readonly url: string;
  /** The parsed `url`. */
  readonly location: URL;
  readonly cache = "default";
  readonly credentials = "same-origin";
  readonly destination = "";
  readonly duplex = "half";
  readonly integrity = "";
  readonly keepalive = false;
  readonly mode = "cors";
  readonly redirect = "follow";
  readonly referrer = "about:client";
  readonly referrerPolicy = "";
  readonly #incoming: IncomingMessage;
  #headers: Headers | undefined;
  #genuine: Request | undefined;
  #bodySource: BodySource | undefined;
  #wholeTaken = false;
  #abort: AbortController | undefined;
  #answered = false;
  #onAnswered: (() => void) | undefined;

  /** Throws for a forbidden method, or for a target that gives no valid URL. */
  constructor(incoming: IncomingMessage, origin: string) {
    super();
    this.method = incoming.method || "GET";
    if (FORBIDDEN_METHODS.has(this.method)) throw new TypeError(`The method ${this.method} is not supported`);
    this.location = new URL(`${origin}${incoming.url || "/"}`);
    this.url = this.location.href;
    this.#incoming = incoming;
  }

  get headers(): Headers {
    this.#headers ??= PlainHeaders.fromRecord(this.#incoming.headers);
    return this.#headers;
  }

  get connection(): ConnectionEnds {
    return this.#incoming.socket;
  }

  /** Fires when the client goes away before it has its answer. */
  get signal(): AbortSignal {
    if (!this.#abort) {
      this.#abort = new AbortController();
      if (!this.#answered) this.#observeClient();
    }
    return this.#abort.signal;
  }

  /**
   * The same as `signal.aborted`, without making a signal. That would cost as much as a good part of a small request.
   */
  get clientHasLeft(): boolean {
    if (this.#abort) return this.#abort.signal.aborted;
    return !this.#answered && clientHasLeft(this.#incoming);
  }

  /**
   * Calls `notify` when `signal` would fire. For GET and HEAD only, as their message stays open until there is an
   * answer.
   */
  onClientLeft(notify: () => void): void {
    this.#incoming.on("close", () => {
      if (!this.#answered) notify();
    });
  }

  /** Calls `notify` when the answer was written or given up. Only the last caller is notified. */
  onAnswered(notify: () => void): void {
    this.#onAnswered = notify;
  }

  /** Ends the request while it is being answered, as if the client had left. */
  cutOff(): void {
    if (!this.#answered) this.#incoming.socket.destroy();
  }

  /** Notes that the request has its answer. Later, the end of a kept-alive connection no longer concerns it. */
  markAnswered(): void {
    this.#answered = true;
    this.#onAnswered?.();
    if (this.#abort) {
      this.#incoming.off("aborted", this.#onClientGone);
      this.#incoming.socket.off("close", this.#onClientGone);
    }
    this.#bodySource?.discard();
  }

  override get bodyUsed(): boolean {
    return this.#wholeTaken || (this.#genuine?.bodyUsed ?? false);
  }

  /** Read without a stream, as most bodies are small JSON texts. */
  override async text(): Promise<string> {
    const whole = this.readWhole(constants.MAX_STRING_LENGTH);
    return whole ? utf8.decode(await whole) : super.text();
  }

  /** Returns the body in one piece, or refuses a larger one. Returns undefined if the body is being read already. */
  readWhole(maxBytes: number): Promise<Buffer> | undefined {
    if (this.#wholeTaken || this.#genuine || !this.#mayHaveBody) return undefined;
    this.#wholeTaken = true;
    return readIncoming(this.#incoming, maxBytes);
  }

  override async json(): Promise<unknown> {
    return JSON.parse(await this.text());
  }

  clone(): Request {
    return new Request(this.genuine().clone(), { signal: this.signal });
  }

  protected genuine(): Request {
    this.#genuine ??= this.#makeGenuine();
    return this.#genuine;
  }

  get #mayHaveBody(): boolean {
    return this.method !== "GET" && this.method !== "HEAD";
  }

  #makeGenuine(): Request {
    const { method, headers, url } = this;
    if (!this.#mayHaveBody) return new Request(url, { method, headers });
    if (this.#wholeTaken) {
      const used = new Request(url, { method, headers, body: "" });
      void used.text();
      return used;
    }
    this.#bodySource = new BodySource(this.#incoming);
    return new Request(url, { method, headers, body: new ReadableStream(this.#bodySource), duplex: "half" });
  }

  #observeClient(): void {
    if (clientHasLeft(this.#incoming)) this.#onClientGone();
    this.#incoming.once("aborted", this.#onClientGone);
    this.#incoming.socket.once("close", this.#onClientGone);
  }

  readonly #onClientGone = () => {
    this.#abort?.abort(new DOMException("The operation was aborted", "AbortError"));
  };
}

/** Whether the other end of a connection is on this computer: the sender of the request, or a proxy between. */
export function isFromThisComputer({ remoteAddress = "" }: Pick<ConnectionEnds, "remoteAddress">): boolean {
  return /^(?:::1$|(?:::ffff:)?127\.)/.test(remoteAddress);
}

/** Throws if the client has left. Makes no signal for a client that is still there. */
export function throwIfClientLeft(request: Request): void {
  if (!(request instanceof IncomingRequest) || request.clientHasLeft) request.signal.throwIfAborted();
}

function clientHasLeft({ aborted, socket }: IncomingMessage): boolean {
  return aborted || socket.destroyed;
}
