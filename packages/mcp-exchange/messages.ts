// Reads the messages in a server's answer, which is either one body or a stream of events.
import { isRecord } from "@tidewell/base/values.ts";
import { createParser } from "eventsource-parser";
import { assertShallow } from "./answer-limits.ts";

export interface McpMessage {
  text: string;
  /** Type of the event. */
  event?: string;
  /** Id of the event. The stream can be resumed after it, `retryMs` after the stream's end. */
  id?: string;
  retryMs?: number;
}

export interface ReadingOptions {
  /** Throws for bytes that are no UTF-8. */
  fatal?: boolean;
  /** Accepts an event whose final empty line is missing at the end of the stream. */
  takesUnfinished?: boolean;
}

/** Yields the messages. Leaving the loop closes the stream, which the other side may never do. */
export async function* readMessages(
  answer: Response,
  { fatal = false, takesUnfinished = false }: ReadingOptions = {},
): AsyncGenerator<McpMessage> {
  const decoder = new TextDecoder("utf-8", { fatal });
  if (!isStream(answer)) {
    let text = "";
    for await (const chunk of answer.body ?? []) text += decoder.decode(chunk, { stream: true });
    yield { text: text + decoder.decode() };
    return;
  }
  const events: McpMessage[] = [];
  let retryMs: number | undefined;
  const parser = createParser({
    onEvent: ({ data: text, event, id }) => events.push({ text, event, id, retryMs }),
    onRetry(ms) {
      retryMs = ms;
    },
  });
  let endedWithReturn = false;
  for await (const chunk of answer.body ?? []) {
    const text = decoder.decode(chunk, { stream: true });
    // Replace carriage returns. The parser would wait for the character after one, which an open stream may never send.
    const rest = endedWithReturn ? text.replace(/^\n/, "") : text;
    if (text !== "") endedWithReturn = text.endsWith("\r");
    parser.feed(rest.replace(/\r\n?/g, "\n"));
    yield* events.splice(0);
  }
  decoder.decode();
  if (takesUnfinished) parser.feed("\n\n");
  yield* events;
}

export function isStream({ headers }: Response): boolean {
  return headers.get("content-type")?.toLowerCase().includes("text/event-stream") ?? false;
}

/** Returns the response to the request with this id, and ignores all other messages. */
export async function readResponse(
  answer: Response,
  id: number | string,
): Promise<Record<string, unknown> | undefined> {
  for await (const { text } of readMessages(answer)) {
    const message = parseMessage(text);
    if (isResponse(message, id)) return message;
  }
  return undefined;
}

/** Returns undefined for a text that is not JSON. */
export function parseMessage(text: string): unknown {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return undefined;
  }
  assertShallow(value);
  return value;
}

export function isResponse(message: unknown, id: number | string): message is Record<string, unknown> {
  if (!isRecord(message) || message.jsonrpc !== "2.0" || message.id !== id) return false;
  return "result" in message || "error" in message;
}
