// Sends one request to an engine, on this computer or behind another server. The answer passes through without web
// streams and without copies: everything that a client reads comes this way.
import { Readable } from "node:stream";
import { errorCode } from "@tidewell/base/errors.ts";
import { LOOPBACK_HOSTS } from "@tidewell/base/http-url.ts";
import { outboundDispatcher } from "@tidewell/base/outbound.ts";
import { loopbackDispatcher } from "@tidewell/base/transports.ts";
import { Client, type Dispatcher, errors } from "undici";
import { DirectResponse } from "../../platform/http/direct-response.ts";
import { HOP_BY_HOP_HEADERS } from "../../platform/http/http.ts";
import { IncomingRequest, throwIfClientLeft } from "../../platform/http/incoming-request.ts";
import { type HeaderRecord, PlainHeaders } from "../../platform/http/plain-headers.ts";
import { decodedBody, isDecodable } from "./decode-body.ts";
import { passGate } from "./folder-gate.ts";
import type { EngineHeaders } from "./headers.ts";
import type { EngineRequestFacts } from "./path.ts";

export interface EngineRequest {
  /** Absolute and normalised, as `URL` gives it. */
  url: string;
  /** What the request asks for, read from the path of the URL. */
  facts: EngineRequestFacts;
  headers: EngineHeaders;
  body?: Uint8Array;
  signal?: AbortSignal;
  /** The time for the whole answer. Frequent requests use it, as a signal costs a good part of a small read. */
  timeoutMs?: number;
  /** The client's request that this one helps to answer. When the client leaves, both end. */
  reader?: Request;
  /** Called right before the request is sent. If it throws, nothing is sent. */
  beforeSending?: () => void;
  /** Called when the engine has been reached and the request is on its way. */
  onSent?: () => void;
}

const NO_BODY_STATUSES = new Set([204, 205, 304]);
const BODY_BUFFER_BYTES = 128 * 1024;
/**
 * Headers of an engine's answer that no client gets. Some hold for the connection to the engine only, or for the body
 * before it was decoded. Cookies would be those of this server, which has the same address. A redirected client would
 * take its login along.
 */
const DROPPED_HEADERS = new Set<string>([
  ...HOP_BY_HOP_HEADERS,
  "set-cookie",
  "clear-site-data",
  "location",
  "content-encoding",
  "content-length",
  "access-control-allow-origin",
  "access-control-allow-credentials",
]);

/**
 * Resolves once the engine has answered with headers, whatever the status. Throws if the engine can't be reached, and
 * the signal's reason if that fires. The signal also ends the body. Without `timeoutMs`, there is no time limit.
 */
export function requestEngine(request: EngineRequest): Promise<Response> {
  return passGate(request, dispatchRequest);
}

function dispatchRequest(request: EngineRequest): Promise<Response> {
  return new Promise((resolve, reject) => {
    const { url, headers, body = null, signal, timeoutMs, reader, onSent } = request;
    const { method } = request.facts;
    if (signal?.aborted) return reject(signal.reason);
    // A client that has left already causes no further event.
    if (reader) throwIfClientLeft(reader);
    request.beforeSending?.();
    const pathStart = url.indexOf("/", url.indexOf("//") + 2);
    // Compression would cost more than a loopback connection saves.
    headers.set("accept-encoding", "identity");
    const exchange = new Exchange(method, resolve, reject, onSent);
    if (signal) exchange.endWith(signal);
    if (timeoutMs !== undefined) exchange.endAfter(timeoutMs);
    if (reader instanceof IncomingRequest) exchange.endWithClient(reader);
    else if (reader) exchange.endWith(reader.signal);
    const addressed = { origin: url.slice(0, pathStart), path: url.slice(pathStart), method, headers, body };
    if (isOnThisComputer(addressed.origin)) {
      if (method === "GET") exchange.repeatable = addressed;
      loopbackDispatcher.dispatch(addressed, exchange);
    } else {
      // The client for the way through a proxy can't read a Map.
      const plain = Object.fromEntries(headers);
      const outgoing = { ...addressed, headers: plain, headersTimeout: 0, bodyTimeout: 0 };
      outboundDispatcher()
        .then((outbound) => outbound.dispatch(outgoing, exchange))
        .catch(reject);
    }
  });
}

/** The last result of `isOnThisComputer`. Nearly every request goes to the same engine as the one before. */
let last = { origin: "", isHere: false };

function isOnThisComputer(origin: string): boolean {
  if (origin !== last.origin) last = { origin, isHere: LOOPBACK_HOSTS.has(new URL(origin).hostname) };
  return last.isHere;
}

type LocalRequest = Dispatcher.DispatchOptions & { origin: string };

/** Repeats the read on a new connection. */
function sendAgain(read: LocalRequest, exchange: Exchange): void {
  const client = new Client(read.origin, { headersTimeout: 0, bodyTimeout: 0 });
  client.dispatch(read, exchange);
  void client.close();
}

/**
 * Whether the connection may have been idle before this request. An engine may close an idle one just when the next
 * request is sent, so that request is repeated. If it closes a new connection, it has a reason.
 */
function mayHaveWaited(error: Error): boolean {
  if (error instanceof errors.SocketError) return !!error.socket?.bytesRead;
  return ["ECONNRESET", "EPIPE"].includes(errorCode(error) ?? "");
}

/** Ends an answer that nobody will read. */
export function discardBody(response: Response): void {
  const payload = response instanceof DirectResponse ? response.payload : undefined;
  if (payload instanceof Readable) payload.destroy();
  else if (payload === undefined) response.body?.cancel().catch(() => {});
}

/** Returns the whole body as a text. */
export async function readText(response: Response): Promise<string> {
  const payload = response instanceof DirectResponse ? response.payload : undefined;
  return payload instanceof Uint8Array ? new TextDecoder().decode(payload) : response.text();
}

/** Returns the body piece by piece. Leaving the loop early ends the answer. */
export function chunksOf(response: Response): AsyncIterable<Uint8Array> | Uint8Array[] {
  const payload = response instanceof DirectResponse ? response.payload : undefined;
  if (payload === undefined) return response.body ?? [];
  return payload instanceof Readable ? payload : [Buffer.from(payload)];
}

/** Calls `done` once the body was read to its end, or given up. */
export function whenRead(response: Response, done: () => void): void {
  const payload = response instanceof DirectResponse ? response.payload : undefined;
  if (payload instanceof Readable) payload.once("close", done);
  else done();
}

class Exchange implements Dispatcher.DispatchHandler {
  /**
   * The request, if it may be sent again after the engine has closed the connection without an answer. A function here
   * would keep its variables alive for thousands of requests, and double the cost of a small read.
   */
  repeatable: LocalRequest | undefined;
  readonly #method: string;
  readonly #signals: AbortSignal[] = [];
  readonly #resolve: (response: Response) => void;
  readonly #reject: (error: unknown) => void;
  readonly #onSent: (() => void) | undefined;
  #controller?: Dispatcher.DispatchController;
  /** The first pieces of the body. A small answer is complete with them, and needs no stream. */
  readonly #early: Buffer[] = [];
  #body?: Readable;
  #timer?: NodeJS.Timeout;
  #over = false;
  #failure?: Error;

  constructor(
    method: string,
    resolve: (response: Response) => void,
    reject: (error: unknown) => void,
    onSent?: () => void,
  ) {
    this.#method = method;
    this.#resolve = resolve;
    this.#reject = reject;
    this.#onSent = onSent;
  }

  endWithClient(reader: IncomingRequest): void {
    reader.onClientLeft(() => this.#fail(reader.signal.reason));
  }

  endWith(signal: AbortSignal): void {
    this.#signals.push(signal);
    if (signal.aborted) this.#onAbort();
    else signal.addEventListener("abort", this.#onAbort);
  }

  endAfter(ms: number): void {
    this.#timer = setTimeout(
      () => this.#fail(new DOMException(`Timed out after ${ms} ms`, "TimeoutError")),
      ms,
    ).unref();
  }

  onRequestStart(controller: Dispatcher.DispatchController): void {
    this.#controller = controller;
    if (this.#failure) controller.abort(this.#failure);
    else this.#onSent?.();
  }

  onResponseStart(_controller: unknown, status: number, received: HeaderRecord): void {
    this.repeatable = undefined;
    // An interim answer; the real one follows.
    if (status < 200) return;
    const encoding = received["content-encoding"];
    const init = { status, headers: PlainHeaders.fromRecord(received, DROPPED_HEADERS) };
    if (this.#method === "HEAD" || NO_BODY_STATUSES.has(status)) {
      this.#resolve(new Response(null, init));
      return;
    }
    // Wait for one microtask. By then all that came together with the headers is here, which often is the whole answer.
    // A promise costs less than queueMicrotask, which also notes its caller.
    void Promise.resolve().then(() => {
      if (!this.#failure) this.#resolve(new DirectResponse(this.#payload(encoding), init));
    });
  }

  onResponseData(controller: Dispatcher.DispatchController, chunk: Buffer): void {
    if (!this.#body) this.#early.push(chunk);
    else if (!this.#body.push(chunk)) controller.pause();
  }

  onResponseEnd(): void {
    this.#finish();
    this.#body?.push(null);
  }

  onResponseError(_controller: unknown, error: Error): void {
    const { repeatable } = this;
    this.repeatable = undefined;
    if (repeatable && !this.#over && mayHaveWaited(error)) sendAgain(repeatable, this);
    else this.#fail(error);
  }

  #payload(encoding: unknown): Buffer | Readable {
    if (this.#over && !isDecodable(encoding)) {
      const [only] = this.#early;
      return only && this.#early.length === 1 ? only : Buffer.concat(this.#early);
    }
    const body = new Readable({
      highWaterMark: BODY_BUFFER_BYTES,
      read: () => {
        if (!this.#over) this.#controller?.resume();
      },
      destroy: (error, done) => {
        if (!this.#over) this.#fail(error ?? new Error("The answer is not wanted any more"));
        done(error);
      },
    });
    // Nobody may be reading when the engine breaks off; a later reader still gets the error.
    body.on("error", () => {});
    for (const chunk of this.#early) body.push(chunk);
    if (this.#over) body.push(null);
    this.#body = body;
    return isDecodable(encoding) ? decodedBody(body, encoding) : body;
  }

  #finish(): void {
    this.#over = true;
    clearTimeout(this.#timer);
    for (const signal of this.#signals) signal.removeEventListener("abort", this.#onAbort);
  }

  #fail(error: Error): void {
    if (this.#over) return;
    this.#finish();
    this.#failure = error;
    this.#reject(error);
    this.#body?.destroy(error);
    this.#controller?.abort(error);
  }

  readonly #onAbort = () => this.#fail(this.#signals.find(({ aborted }) => aborted)?.reason);
}
