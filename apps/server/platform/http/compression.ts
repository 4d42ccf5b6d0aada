// Compresses answers to other computers: over a slow line, a long conversation would take a minute otherwise. On this
// computer, compression would only cost time.
import type { IncomingMessage } from "node:http";
import { pipeline, Readable } from "node:stream";
import { createGzip } from "node:zlib";
import { DirectResponse } from "./direct-response.ts";
import { isFromThisComputer } from "./incoming-request.ts";

/** Smaller answers fit into one packet uncompressed. */
const MIN_BYTES = 1400;
/** Types of text. Event streams are excluded, as they must go out piece by piece. */
const COMPRESSIBLE = /^(?:text\/(?!event-stream)|application\/(?:json|javascript|manifest)|image\/svg)/i;

/** Returns a compressed answer, or the given one if compression is not wanted or gains nothing. */
export function compressedFor(request: IncomingMessage, response: Response): Response {
  if (!isElsewhere(request) || !/\bgzip\b/.test(String(request.headers["accept-encoding"]))) return response;
  const { status, headers } = response;
  const isWhole = status === 200 && request.method !== "HEAD" && !headers.has("content-encoding");
  if (!isWhole || !COMPRESSIBLE.test(headers.get("content-type") ?? "")) return response;
  const source = sourceOf(response);
  if (!source) return response;
  const changed = new Headers(headers);
  changed.delete("content-length");
  changed.set("content-encoding", "gzip");
  changed.append("vary", "accept-encoding");
  // No handler needed here: a failure of the source also reaches the reader of the pipeline's end.
  const payload = pipeline(source, createGzip(), () => {});
  return new DirectResponse(payload, { status, headers: changed });
}

/**
 * Whether the client is another computer. Behind a proxy, every connection comes from this one, but the client may be
 * anywhere.
 */
function isElsewhere({ socket, headers }: IncomingMessage): boolean {
  return !isFromThisComputer(socket) || headers["x-forwarded-for"] !== undefined;
}

function sourceOf(response: Response): Readable | undefined {
  const payload = response instanceof DirectResponse ? response.payload : undefined;
  if (payload instanceof Readable) return payload;
  if (payload !== undefined) {
    return Buffer.byteLength(payload) < MIN_BYTES ? undefined : Readable.from([Buffer.from(payload)]);
  }
  return response.body ? Readable.fromWeb(response.body) : undefined;
}
