// Reads an event stream. It ends with the stream, or when the stream has been silent for too long.
import { BoundedSseFrameBuffer, parseSsePayload } from "@tidewell/base/sse-frame-buffer.ts";
import { isGrowing, readFailure } from "./read-message.ts";
import type { Failure } from "./shapes.ts";
import { type JsonRecord, record, text } from "./values.ts";

export interface EngineEvent {
  type: string;
  /** Empty for events that belong to no conversation. */
  conversationId: string;
  written?: TextNews;
  failure?: Failure;
  /** Only where the event tells. */
  isAtWork?: boolean;
}

/** Of a text in a message. At its end `text` is all of it. */
export interface TextNews {
  step: "start" | "piece" | "end";
  messageId: string;
  partId: string;
  text: string;
}

/** The server gives a sign of life every 15 seconds. */
const SILENCE_LIMIT_MS = 45_000;

export async function* readEvents(response: Response, abort: () => void): AsyncGenerator<EngineEvent> {
  if (!response.body) return;
  const reader = response.body.getReader();
  const buffer = new BoundedSseFrameBuffer();
  for (;;) {
    const watchdog = setTimeout(abort, SILENCE_LIMIT_MS);
    const { value, done } = await reader.read().finally(() => clearTimeout(watchdog));
    if (done) return;
    const { frames, overflow } = buffer.push(value);
    for (const frame of frames) yield readEvent(parseSsePayload(frame));
    if (overflow) return;
  }
}

/** One of no type for what can't be read. */
function readEvent(event: unknown): EngineEvent {
  const { type, properties } = record(event);
  const told = record(properties);
  return { type: text(type), conversationId: text(told.sessionID), ...readNews(type, told) };
}

function readNews(type: unknown, told: JsonRecord): Partial<EngineEvent> {
  if (type === "session.error") return { failure: readFailure(record(told.error)) };
  if (type === "session.status") return { isAtWork: record(told.status).type !== "idle" };
  if (type === "message.part.delta" && told.field === "text") {
    const { messageID, partID, delta } = told;
    return {
      written: { step: "piece", messageId: text(messageID), partId: text(partID), text: text(delta) },
    };
  }
  const part = record(told.part);
  // What a person has written has no time.
  if (type !== "message.part.updated" || part.type !== "text" || !part.time || part.synthetic) return {};
  const step = isGrowing(part) ? "start" : "end";
  return { written: { step, messageId: text(part.messageID), partId: text(part.id), text: text(part.text) } };
}
