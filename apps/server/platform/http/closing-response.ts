// An answer with which the connection ends, for a client that may go on sending.
import { Readable } from "node:stream";
import { sleep } from "@tidewell/base/deadline.ts";
import { DirectResponse } from "./direct-response.ts";

/** Bytes that nobody reads reset the connection, and a client that is still sending would lose its answer. */
const TIME_TO_READ_MS = 25;

export function closingJsonResponse(data: unknown, status: number): Response {
  const text = JSON.stringify(data);
  async function* answer() {
    yield text;
    await sleep(TIME_TO_READ_MS);
  }
  return new DirectResponse(Readable.from(answer(), { objectMode: false }), {
    status,
    headers: {
      "Content-Type": "application/json",
      "Content-Length": String(Buffer.byteLength(text)),
      Connection: "close",
    },
  });
}
