// GET requests to services on this computer, over connections that stay open. For a small answer a general HTTP
// client does several times the work. Everything else takes the way of `loopbackDispatcher`.
import { connect, type Socket } from "node:net";
import type { HeaderRecord, PlainHeaders } from "../base/plain-headers.ts";
import { AnswerReader, type AnswerSink, otherSideClosed } from "./answer-reader.ts";

/** A running exchange, as its handler may influence it; no longer when it is over. */
export interface ExchangeControl {
  pause(): void;
  resume(): void;
  /** The handler hears no more. */
  abort(reason: Error): void;
}

/** What undici's dispatchers call too. */
export interface ExchangeHandler {
  /** Comes again when the request has to be sent on another connection. */
  onRequestStart(control: ExchangeControl): void;
  onResponseStart(control: ExchangeControl, status: number, headers: HeaderRecord | PlainHeaders): void;
  onResponseData(control: ExchangeControl, chunk: Buffer): void;
  onResponseEnd(control: ExchangeControl, trailers: HeaderRecord): void;
  onResponseError(control: ExchangeControl, error: Error): void;
}

const LOCAL_ORIGIN = "http://127.0.0.1:";
const NOT_PRINTABLE = /[^\x21-\x7e]/;
const NOT_IN_HEADERS = /[^\t\x20-\x7e\x80-\xff]/;

/** The one that was used last is used next. */
const received = Buffer.allocUnsafeSlow(64*1024);
const idle: Connection[] = [];

export function isLocalRead(method: string, origin: string): boolean {
  return method === "GET" && origin.startsWith(LOCAL_ORIGIN);
}

export function sendLocalRead(
  { origin, path, headers }: { origin: string; path: string; headers: ReadonlyMap<string, string> },
  handler: ExchangeHandler,
): void {
  const port = Number(origin.slice(LOCAL_ORIGIN.length));
  const request = { head: requestHead(port, path, headers), handler };
  const last = idle.findLastIndex((connection) => connection.port === port);
  const [connection = new Connection(port)] = last < 0 ? [] : idle.splice(last, 1);
  connection.send(request);
}

interface LocalRead {
  head: string;
  handler: ExchangeHandler;
}

class Connection implements ExchangeControl, AnswerSink {
  readonly port: number;
  readonly #socket: Socket;
  #request: LocalRead | undefined;
  #answer: AnswerReader | undefined;
  #isFresh = true;
  #failure: Error | undefined;

  constructor(port: number) {
    this.port = port;
    this.#socket = connect({ port, host: "127.0.0.1", noDelay: true, onread: {buffer: received, callback: (length) => {this.#receive(received.subarray(0, length)); return true;}} })
      .unref()
      .on("error", (error) => {
        this.#failure = error;
      })
      .on("close", () => this.#close());
  }

  send(request: LocalRead): void {
    this.#request = request;
    this.#answer = new AnswerReader(this);
    request.handler.onRequestStart(this);
    if (this.#request) setImmediate(() => this.#socket.write(request.head, "latin1"));
  }

  pause(): void {
    this.#socket.pause();
  }

  resume(): void {
    this.#socket.resume();
  }

  abort(): void {
    this.#request = undefined;
    this.#socket.destroy();
  }

  onHead(status: number, headers: PlainHeaders): void {
    this.#request?.handler.onResponseStart(this, status, headers);
  }

  onData(chunk: Buffer): void {
    this.#request?.handler.onResponseData(this, chunk);
  }

  onEnd(): void {
    this.#request?.handler.onResponseEnd(this, {});
  }

  #receive(chunk: Buffer): void {
    const answer = this.#answer;
    try {
      // Without a request nothing may come.
      if (!this.#request || !answer) throw otherSideClosed();
      answer.push(chunk);
    } catch (error) {
      this.#socket.destroy(error instanceof Error ? error : undefined);
      return;
    }
    if (answer.complete) this.#release(answer);
  }

  #release({ keepsAlive }: AnswerReader): void {
    this.#request = undefined;
    this.#isFresh = false;
    if (!keepsAlive || this.#socket.destroyed) {
      this.#socket.destroy();
      return;
    }
    this.#socket.resume();
    idle.push(this);
  }

  #close(): void {
    const place = idle.indexOf(this);
    if (place >= 0) idle.splice(place, 1);
    const request = this.#request;
    const answer = this.#answer;
    if (!request || !answer) return;
    // The service gave the connection up while the request was on its way. Reads may be sent twice.
    if (!this.#isFresh && answer.untouched) return new Connection(this.port).send(request);
    try {
      if (this.#failure) throw this.#failure;
      answer.close();
    } catch (error) {
      request.handler.onResponseError(this, error instanceof Error ? error : otherSideClosed());
    }
  }
}

function requestHead(port: number, path: string, headers: ReadonlyMap<string, string>): string {
  if (NOT_PRINTABLE.test(path)) throw new TypeError("The request's path has invalid characters");
  let head = `GET ${path} HTTP/1.1\r\nhost: 127.0.0.1:${port}\r\n`;
  for (const [name, value] of headers) {
    if (NOT_IN_HEADERS.test(value)) throw new TypeError(`The header ${name} has invalid characters`);
    head += `${name}: ${value}\r\n`;
  }
  return `${head}\r\n`;
}
