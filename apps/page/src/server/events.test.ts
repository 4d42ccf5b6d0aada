/*
 * Feeds encoded text through `readEvents` in pieces, and checks the events that come out and the
 * time taken.
 */
import { expect, test } from "vitest";
import { processorTime } from "../../../../tests/support/processor-time.ts";
import { type EngineEvent, readEvents } from "./events.ts";

/**
 * Cuts the stream by bytes, so a piece may end inside a character, and joins the yielded lists
 * into one.
 */
async function eventsIn(stream: string, pieceSize: number): Promise<EngineEvent[]> {
  const bytes = new TextEncoder().encode(stream);
  const pieces = new ReadableStream({
    start(controller) {
      for (let at = 0; at < bytes.length; at += pieceSize) {
        controller.enqueue(bytes.slice(at, at + pieceSize));
      }
      controller.close();
    },
  });
  const events: EngineEvent[] = [];
  for await (const some of readEvents(new Response(pieces), () => {})) events.push(...some);
  return events;
}

test("events are read whatever the pieces in which they arrive, and odd ones are passed over", async () => {
  const stream = [
    'data: {"type":"server.heartbeat"}\n\n',
    ": a comment\n\ndata: not JSON\n\ndata: [1]\n\n",
    'data: {"type":"permission.asked","properties":{"sessionID":"ses_ü"}}\r\n\r\n',
    'data: {"type":"cut off"',
  ].join("");
  // Size 1 parts the two bytes of "ü" and the line ends; the last size delivers everything at
  // once.
  for (const size of [1, 7, stream.length * 2]) {
    const events = await eventsIn(stream, size);
    // Unreadable data yields an event with an empty type, which is dropped here.
    expect(events.filter(({ type }) => type)).toEqual([
      { type: "server.heartbeat", conversationId: "" },
      { type: "permission.asked", conversationId: "ses_ü" },
    ]);
  }
});

test("a picture in an event is not searched again with each piece that arrives", async () => {
  // In pieces of 5,000 bytes, this makes about 600. Searching from the start each time would pass
  // over some 900 million characters.
  const event = { type: "message.part.updated", properties: { part: { url: "x".repeat(3_000_000) } } };
  const time = await processorTime(async () => {
    expect(await eventsIn(`data: ${JSON.stringify(event)}\n\n`, 5_000)).toHaveLength(1);
  });
  expect(time).toBeLessThan(2_000);
});
