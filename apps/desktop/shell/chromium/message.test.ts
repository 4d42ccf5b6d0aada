/*
 * Checks that the quick and the general way of reading a picture's message agree.
 */
import { expect, it } from "vitest";
import { parseMessage } from "./message.ts";

it("takes pictures out as bytes, wherever they stand in their message", () => {
  // In base64 this is 133,336 characters, so decoding takes three pieces, the last one padded.
  const picture = Buffer.alloc(100_001, "picture ");
  const data = picture.toString("base64");
  const method = "Page.screencastFrame";
  // Only the first order matches the prefix `PICTURE`; the second goes through `parseText`.
  for (const message of [
    { method, params: { data, sessionId: 1 }, sessionId: "a" },
    { method, sessionId: "a", params: { sessionId: 1, data } },
  ]) {
    const parsed = parseMessage(Buffer.from(JSON.stringify(message)));
    expect(parsed).toEqual({ method, params: { data: picture, sessionId: 1 }, sessionId: "a" });
  }
});
