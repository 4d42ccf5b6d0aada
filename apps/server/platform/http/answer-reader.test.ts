/*
 * Feeds whole answers as text to an `AnswerReader` and checks what its sink was told. The helper
 * `read` cuts the text into pieces, pushes them in order and closes the reader if the answer is
 * still incomplete, as a lost connection would. Valid answers must give the same result however
 * they are cut. Invalid ones must fail with EPROTO while being pushed, and those cut short with
 * ECONNRESET on closing.
 */
import { expect, test } from "vitest";
import { AnswerReader } from "./answer-reader.ts";

/** What comes of an answer that arrives in pieces of `size` bytes, before its connection closes. */
function read(text: string, size = text.length) {
  const seen = { status: 0, headers: [] as [string, string][], body: "", ends: 0 };
  const reader = new AnswerReader({
    onHead: (status, headers) => Object.assign(seen, { status, headers: [...headers] }),
    onData: (chunk) => {
      seen.body += chunk.toString("latin1");
    },
    onEnd: () => {
      seen.ends += 1;
    },
  });
  // The bytes stay the caller's, who puts the next ones in the same place.
  const place = Buffer.alloc(size);
  // In latin1 each character is one byte, so `text.length` counts bytes. `write` returns how many
  // it wrote, which keeps old bytes out of a shorter last piece: "hello" in pieces of 2 gives 2, 2
  // and 1.
  for (let at = 0; at < text.length; at += size) {
    reader.push(place.subarray(0, place.write(text.slice(at, at + size), "latin1")));
  }
  const { keepsAlive } = reader;
  // A body without a stated length is completed by this call; in other unfinished states it
  // throws.
  if (!reader.complete) reader.close();
  return { ...seen, keepsAlive };
}

const OK = "HTTP/1.1 200 OK\r\n";

test.each([
  ["a length", `${OK}Content-Length: 5\r\n\r\nhello`, 200, "hello", true],
  ["the length 0", "HTTP/1.1 404 Not Found\r\ncontent-length:0\r\n\r\n", 404, "", true],
  [
    "chunks",
    `${OK}Transfer-Encoding: chunked\r\n\r\n3;x=1\r\nhel\r\n02 \r\nlo\r\n0\r\nX-T: 1\r\n\r\n`,
    200,
    "hello",
    true,
  ],
  ["no body by its status", "HTTP/1.1 204\r\nContent-Length: 5\r\n\r\n", 204, "", true],
  ["the end of the connection", `${OK}\r\nhello`, 200, "hello", false],
  [
    "interim answers before",
    `HTTP/1.1 103 x\r\nLink: a\r\n\r\n${OK}Content-Length: 2\r\n\r\nab`,
    200,
    "ab",
    true,
  ],
  ["connection: close", `${OK}Connection: x, Close\r\nContent-Length: 2\r\n\r\nab`, 200, "ab", false],
  ["HTTP/1.0", "HTTP/1.0 200 OK\r\nContent-Length: 2\r\n\r\nab", 200, "ab", false],
])("an answer with %s is read, however it is cut", (_name, text, status, body, keepsAlive) => {
  // Size 1 splits every line break and chunk size, and the last size delivers all in one push.
  // `ends: 1` makes sure that the end is told exactly once.
  for (let size = 1; size <= text.length; size += 1) {
    expect(read(text, size)).toMatchObject({ status, body, keepsAlive, ends: 1 });
  }
});

test("repeated headers are kept", () => {
  const { headers } = read(
    `${OK}X-A: 1\r\nSet-Cookie: a\r\nx-a:2\xa0 \r\nSet-Cookie: b\r\nContent-Length: 0\r\n\r\n`,
  );
  // Equal names are joined with ", " whatever their case, but cookies stay separate and come last.
  // The \xa0 stays, since only spaces and tabs are blanks here.
  expect(headers).toEqual([
    ["x-a", "1, 2\xa0"],
    ["content-length", "0"],
    ["set-cookie", "a"],
    ["set-cookie", "b"],
  ]);
});

// The "c" arrives after the two announced bytes: it is dropped, and the connection is given up.
test("a connection with more than the answer carries no other", () => {
  expect(read(`${OK}Content-Length: 2\r\n\r\nabc`)).toMatchObject({ body: "ab", keepsAlive: false });
});

// In turn: a body one byte short, chunks without the final one of size 0, and a head that doesn't
// end.
test.each([
  `${OK}Content-Length: 3\r\n\r\nab`,
  `${OK}Transfer-Encoding: chunked\r\n\r\n2\r\nab\r\n`,
  `${OK}Content-Le`,
])("what is cut off fails like a lost connection: %j", (text) => {
  expect(() => read(text)).toThrow(expect.objectContaining({ code: "ECONNRESET" }));
});

// Two lengths are joined to "2, 3", which is no number. The 70,000 letters go past the limit of
// 65,536 bytes for a head without an end.
test.each([
  "HELLO\r\n\r\n",
  `${OK}Content-Length: 2\r\nContent-Length: 3\r\n\r\nab`,
  `${OK}Content-Length: -2\r\n\r\nab`,
  `${OK}Content-Length: 2\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n`,
  `${OK}Transfer-Encoding: gzip, chunked\r\n\r\n0\r\n\r\n`,
  `${OK}Transfer-Encoding: chunked\r\n\r\nxy\r\n`,
  `${OK}Transfer-Encoding: chunked\r\n\r\n1\r\nabc\r\n`,
  `${OK}Content-Length : 2\r\n\r\nab`,
  `${OK}a: b\r\n c: d\r\n\r\n`,
  `${OK}a: b\nc: d\r\n\r\n`,
  OK + "a".repeat(70_000),
])("what is no answer is refused: %.60j", (text) => {
  expect(() => read(text)).toThrow(expect.objectContaining({ code: "EPROTO" }));
});
