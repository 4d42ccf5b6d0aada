/*
 * Responses built in memory pass through `limitAnswers`, and `readMessages` or `readResponse` then
 * reads them. The pieces given to `answer` become the chunks of the body, so a test decides where
 * the data is cut and whether the stream ends. Limits act while the body is read, so a refusal
 * shows up in the reading and not in the fetch.
 */
import { expect, test } from "vitest";
import { limitAnswers, type McpMessage, readMessages, readResponse } from "./index.ts";

const STREAM = { "content-type": "text/event-stream" };
const JSON_BODY = { "content-type": "application/json" };

/** Makes an answer that arrives in these pieces. It then stays open, unless null closes it. */
function answer(pieces: Iterable<string | Uint8Array | null>, headers = STREAM): Response {
  const source = pieces[Symbol.iterator]();
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      const { value, done } = source.next();
      // Running out of pieces leaves this pull pending, so a reader must finish from what it
      // already has.
      if (done) return new Promise(() => {});
      if (value === null) controller.close();
      else controller.enqueue(typeof value === "string" ? new TextEncoder().encode(value) : value);
      return undefined;
    },
  });
  return new Response(body, { headers });
}

async function textsOf(response: Response, takesUnfinished = false): Promise<string[]> {
  const messages: McpMessage[] = [];
  for await (const message of readMessages(response, { takesUnfinished })) messages.push(message);
  return messages.map(({ text }) => text);
}

test("any cut gives the same messages, also through a character or the end of a line", async () => {
  const bytes = new TextEncoder().encode(
    "\uFEFF: note\r\nevent: message\r\ndata: käse\r\ndata:€\r\n\r\nid: 1\ndata: 🧀\n\ndata: x\r\r",
  );
  // Size 1 splits the four bytes of 🧀 and every CRLF; the largest size delivers everything in one
  // chunk.
  for (let size = 1; size <= bytes.length; size++) {
    const pieces: (Uint8Array | null)[] = [];
    for (let at = 0; at < bytes.length; at += size) pieces.push(bytes.subarray(at, at + size));
    expect(await textsOf(answer([...pieces, null]))).toEqual(["käse\n€", "🧀", "x"]);
  }
  const unfinished = () => answer(["data: a\n\ndata: b", null]);
  expect([await textsOf(unfinished()), await textsOf(unfinished(), true)]).toEqual([["a"], ["a", "b"]]);
});

const nested = (levels: number) =>
  `{"jsonrpc":"2.0","id":1,"result":${"[".repeat(levels)}${"]".repeat(levels)}}`;
const endless = function* (piece: string) {
  for (;;) yield piece;
};

// The deep values hold about 10,000 brackets, far below the limit of 500,000 values, so they pass
// the counter and fail only after parsing. The endless ones must fail while they are read: "0,"
// adds 1000 values per chunk, and chunk 501 is refused.
test.each<[string, () => Response]>([
  ["too deep", () => answer([nested(10_000), null], JSON_BODY)],
  ["too deep over several lines", () => answer([`data:${nested(10_000).replaceAll("[", "[\ndata:")}\n\n`])],
  ["too many values", () => answer(endless("0,".repeat(1000)), JSON_BODY)],
  ["opened for ever", () => answer(endless("[".repeat(1000)), JSON_BODY)],
  ["too many lines", () => answer(endless("data:\n".repeat(1000)))],
  ["too many carriage returns", () => answer(endless("\r".repeat(1000)))],
  ["too many events", () => answer(endless("data:{}\n\n".repeat(1000)))],
  ["too many bytes", () => answer(endless("x".repeat(100_000)))],
])("an answer that is %s fails, and others get their turn meanwhile", async (what, given) => {
  let turns = 0;
  const timer = setInterval(() => {
    turns += 1;
  });
  const budget = { bytesLeft: 16 * 1024 * 1024 };
  const fetch = limitAnswers(async () => given(), budget);
  await expect(fetch("").then((response) => readResponse(response, 1))).rejects.toThrow("too large");
  clearInterval(timer);
  if (what.startsWith("too many")) expect(turns).toBeGreaterThan(0);
  // Proves that another limit struck first: 501 chunks of "0," take 1,002,000 bytes of the
  // 16,777,216.
  if (what !== "too many bytes") expect(budget.bytesLeft).toBeGreaterThan(8 * 1024 * 1024);
});

test("one budget serves several answers, or each has its own", async () => {
  const given = async () => answer(["12345", null], JSON_BODY);
  const each = limitAnswers(given, 5);
  // The first answer leaves 4 of 9 bytes, and the second would bring that to -1. Reaching exactly
  // 0 is allowed, as `each` shows.
  const together = limitAnswers(given, { bytesLeft: 9 });
  for (const fetch of [each, each, together]) expect(await textsOf(await fetch(""))).toEqual(["12345"]);
  await expect(textsOf(await together(""))).rejects.toThrow("too large");
});

test("brackets and commas in texts are only texts", async () => {
  // These are 600,000 brackets and commas, above the limit if they counted. The cut at 99,999
  // falls between a backslash and the quote that it escapes, so the counter has to carry its state
  // into the next chunk.
  const text = '[{,"\\'.repeat(200_000);
  const body = JSON.stringify({ jsonrpc: "2.0", id: 1, result: { text } });
  const fetch = limitAnswers(
    async () => answer([body.slice(0, 99_999), body.slice(99_999), null], JSON_BODY),
    1e9,
  );
  expect(await readResponse(await fetch(""), 1)).toMatchObject({ result: { text } });
});
