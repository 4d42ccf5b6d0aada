// Makes an answer that ends the connection, for a client that may go on sending.
import { Readable } from "node:stream";
import { sleep } from "@tidewell/base/deadline.ts";
import { DirectResponse } from "./direct-response.ts";

/**
 * Time for the client to read its answer. Closing the connection with unread bytes resets it, and a client that is
 * still sending would lose the answer.
 */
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
