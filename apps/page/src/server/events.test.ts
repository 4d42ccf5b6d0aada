import { expect, test } from "vitest";
import { readEvents } from "./events.ts";

test("events are read whatever the pieces in which they arrive, and odd ones are passed over", async () => {
  const stream = [
    'data: {"type":"server.heartbeat"}\n\n',
    ": a comment\n\ndata: not JSON\n\ndata: [1]\n\n",
    'data: {"type":"permission.asked","properties":{"sessionID":"ses_ü"}}\r\n\r\n',
    'data: {"type":"cut off"',
  ].join("");
  const bytes = new TextEncoder().encode(stream);
  for (const size of [1, 7, bytes.length]) {
    const pieces = new ReadableStream({
      start(controller) {
        for (let at = 0; at < bytes.length; at += size) controller.enqueue(bytes.slice(at, at + size));
        controller.close();
      },
    });
    const events = [];
    for await (const event of readEvents(new Response(pieces), () => {})) events.push(event);
    expect(events.filter(({ type }) => type)).toEqual([
      { type: "server.heartbeat", conversationId: "" },
      { type: "permission.asked", conversationId: "ses_ü" },
    ]);
  }
});
