// Writes a response object to one connection, at the pace of the client.
import type { ServerResponse } from "node:http";
import { finished, Readable } from "node:stream";
import { setImmediate as nextTurn } from "node:timers/promises";
import { errorCode } from "@tidewell/base/errors.ts";
import { DirectResponse } from "./direct-response.ts";
import { writeTogether } from "./write-together.ts";

const SMALL_BODY_BYTES = 16 * 1024;
const UNBUFFERED = "x-accel-buffering";

/** Writes the response. Settles when it was ended or given up. */
export async function writeWebResponse(response: Response, outgoing: ServerResponse): Promise<void> {
  const payload = response instanceof DirectResponse ? response.payload : undefined;
  if (!isWritable(outgoing)) return dropBody(payload ?? response.body);
  const headers = headerLines(response.headers);
  if (typeof payload === "string" || Buffer.isBuffer(payload)) {
    if (!response.headers.has("content-length")) {
      headers.push("content-length", String(Buffer.byteLength(payload)));
    }
    outgoing.writeHead(response.status, headers);
    writeTogether(() => writeWhole(payload, outgoing));
    return;
  }
  const body = payload ?? response.body;
  outgoing.writeHead(response.status, headers);
  if (!body) {
    outgoing.end();
    return;
  }
  // The status line waits for the first chunk, but only until the next turn: a stream may stay quiet for long.
  const headersDue = setImmediate(() => outgoing.flushHeaders());
  try {
    await (body instanceof Readable ? writeNodeStream(body, outgoing) : writeWebStream(body, outgoing));
  } catch (failure) {
    // Cut the connection, the only sign for the client that something is missing. Wait a turn first, so that the text
    // written before still goes out.
    await nextTurn();
    outgoing.destroy();
    throw failure;
  } finally {
    clearImmediate(headersDue);
    if (isWritable(outgoing)) outgoing.end();
  }
}

/**
 * Writes head and body in one piece. Each piece costs a system call, and `end` with a body would make two. node:http
 * joins the head with text only, so a small body is turned into text.
 */
function writeWhole(body: string | Buffer, outgoing: ServerResponse): void {
  if (!isWritable(outgoing)) return;
  outgoing.cork();
  if (typeof body === "string" || body.length > SMALL_BODY_BYTES) outgoing.write(body);
  else outgoing.write(body.toString("latin1"), "latin1");
  outgoing.uncork();
  outgoing.end();
}

export function isWritable(outgoing: ServerResponse): boolean {
  return !outgoing.destroyed && !outgoing.closed && !outgoing.writableEnded;
}

export function isWriteAfterEnd(failure: unknown): boolean {
  return errorCode(failure) === "ERR_STREAM_WRITE_AFTER_END";
}

/** Returns names and values in turn. A repeated name, such as Set-Cookie, gets a line for each value. */
function headerLines(headers: Headers): string[] {
  const lines: string[] = [];
  headers.forEach((value, name) => {
    lines.push(name, value);
  });
  // Without this header, a proxy in front would collect events until its buffer is full.
  const isStream = headers.get("content-type")?.startsWith("text/event-stream");
  if (isStream && !headers.has(UNBUFFERED)) lines.push(UNBUFFERED, "no");
  return lines;
}

async function writeWebStream(body: ReadableStream<Uint8Array>, outgoing: ServerResponse): Promise<void> {
  const reader = body.getReader();
  const cancel = () => void reader.cancel("Response client disconnected").catch(() => {});
  outgoing.once("close", cancel);
  let complete = false;
  try {
    while (!complete && isWritable(outgoing)) {
      const { done, value } = await reader.read();
      complete = done;
      if (value && isWritable(outgoing) && !outgoing.write(value)) await drained(outgoing);
    }
  } finally {
    outgoing.off("close", cancel);
    if (!complete) cancel();
    reader.releaseLock();
  }
}

function drained(outgoing: ServerResponse): Promise<void> {
  return new Promise((resolve, reject) => {
    const settle = (failure?: Error) => {
      outgoing.off("drain", settle).off("close", settle).off("error", settle);
      if (failure && !isWriteAfterEnd(failure)) reject(failure);
      else resolve();
    };
    outgoing.on("drain", settle).on("close", settle).on("error", settle);
  });
}

function writeNodeStream(body: Readable, outgoing: ServerResponse): Promise<void> {
  return new Promise((resolve, reject) => {
    const onClose = () => body.destroy();
    outgoing.once("close", onClose);
    finished(body, { writable: false }, (failure) => {
      const clientLeft = !isWritable(outgoing);
      outgoing.off("close", onClose);
      if (failure && !clientLeft) reject(failure);
      else resolve();
    });
    body.pipe(outgoing, { end: false });
  });
}

/** Gives up the body of a client that has gone, as the body's source must not wait for a reader. */
function dropBody(body: string | Uint8Array | Readable | ReadableStream | null): void {
  if (body instanceof Readable) body.on("error", () => {}).destroy();
  else if (body instanceof ReadableStream) body.cancel("Response client disconnected").catch(() => {});
}
