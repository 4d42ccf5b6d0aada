// Reads an event stream. It ends with the stream, or when the stream has been silent for too long.
import { record, text } from "./values.ts";

export interface EngineEvent {
  type: string;
  /** Empty for events that belong to no conversation. */
  conversationId: string;
}

/** The server gives a sign of life every 15 seconds. */
const SILENCE_LIMIT_MS = 45_000;

export async function* readEvents(response: Response, abort: () => void): AsyncGenerator<EngineEvent> {
  if (!response.body) return;
  const reader = response.body.pipeThrough(new TextDecoderStream()).getReader();
  let rest = "";
  for (;;) {
    const watchdog = setTimeout(abort, SILENCE_LIMIT_MS);
    const { value, done } = await reader.read().finally(() => clearTimeout(watchdog));
    if (done) return;
    const frames = `${rest}${value}`.split(/\r?\n\r?\n/);
    rest = frames.pop() ?? "";
    for (const frame of frames) yield* parseFrame(frame);
  }
}

function* parseFrame(frame: string): Generator<EngineEvent> {
  const data = frame
    .split(/\r?\n/)
    .filter((line) => line.startsWith("data:"))
    .map((line) => line.slice(5).trimStart())
    .join("\n");
  let event: unknown;
  try {
    event = JSON.parse(data);
  } catch {
    return;
  }
  const { type, properties } = record(event);
  yield { type: text(type), conversationId: text(record(properties).sessionID) };
}
