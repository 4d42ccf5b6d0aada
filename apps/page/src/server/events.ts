// Reads an event stream, until it ends or has been silent for too long.
import { BoundedSseFrameBuffer, parseSsePayload } from "@tidewell/base/sse-frame-buffer.ts";
import { isGrowing, readFailure } from "./read-message.ts";
import { type Activity, type Conversation, type Failure, readActivity, readConversation } from "./shapes.ts";
import { type JsonRecord, number, record, text } from "./values.ts";

export interface EngineEvent {
  type: string;
  /** Empty for an event that belongs to no conversation. */
  conversationId: string;
  /** A message of the person that the engine has stored, with the time by the engine's clock in ms. */
  stored?: { id: string; created: number };
  /** Id of a message that has changed or got another part. */
  changedId?: string;
  message?: MessageNews;
  written?: TextNews;
  failure?: Failure;
  /** Holds this conversation if the agent works there, else none. Undefined if the event doesn't tell. */
  activity?: Activity;
  /** A conversation that has changed, as it is now. */
  conversation?: Conversation | undefined;
}

/** What an event says of a message: what it is now, or one of its parts. With neither, something was removed. */
export interface MessageNews {
  messageId: string;
  info?: JsonRecord;
  part?: JsonRecord;
}

/** News of a text in a message. With "end", `text` is the whole text. */
export interface TextNews {
  step: "start" | "piece" | "end";
  messageId: string;
  partId: string;
  text: string;
}

/** The server gives a sign of life every 15 seconds. */
const SILENCE_LIMIT_MS = 45_000;

/** Yields together what has arrived together, so that it is drawn together. */
export async function* readEvents(response: Response, abort: () => void): AsyncGenerator<EngineEvent[]> {
  if (!response.body) return;
  const reader = response.body.getReader();
  const buffer = new BoundedSseFrameBuffer();
  for (;;) {
    const watchdog = setTimeout(abort, SILENCE_LIMIT_MS);
    const { value, done } = await reader.read().finally(() => clearTimeout(watchdog));
    if (done) return;
    const { frames, overflow } = buffer.push(value);
    yield frames.map((frame) => readEvent(parseSsePayload(frame)));
    if (overflow) return;
  }
}

/** Reads an event. Returns one with an empty type for what can't be read. */
function readEvent(event: unknown): EngineEvent {
  const { type, properties } = record(event);
  const told = record(properties);
  return { type: text(type), conversationId: text(told.sessionID), ...readNews(type, told) };
}

function readNews(type: unknown, told: JsonRecord): Partial<EngineEvent> {
  if (type === "session.error") return { failure: readFailure(record(told.error)) };
  if (type === "session.status") return { activity: readActivity({ [text(told.sessionID)]: told.status }) };
  if (type === "session.updated") return { conversation: readConversation(told.info)[0] };
  if (type === "message.part.delta" && told.field === "text") {
    const { messageID, partID, delta } = told;
    return {
      written: { step: "piece", messageId: text(messageID), partId: text(partID), text: text(delta) },
    };
  }
  if (type === "message.updated") {
    const info = record(told.info);
    const { id, role, time } = info;
    const message = { messageId: text(id), info };
    // Ignore changes of a prompt: the engine keeps noting there what the answer has done, which nobody reads.
    return role === "user"
      ? { message, stored: { id: text(id), created: number(record(time).created) } }
      : { message, changedId: text(id) };
  }
  if (type === "message.removed" || type === "message.part.removed") {
    const messageId = text(told.messageID);
    return { message: { messageId }, changedId: messageId };
  }
  if (type !== "message.part.updated") return {};
  const part = record(told.part);
  const messageId = text(part.messageID);
  const news = { message: { messageId, part }, changedId: messageId };
  // A text without a time is the person's own.
  if (part.type !== "text" || !part.time || part.synthetic) return news;
  const step = isGrowing(part) ? "start" : "end";
  return { ...news, written: { step, messageId, partId: text(part.id), text: text(part.text) } };
}
