/*
 * Compares `isJson` with `JSON.parse` on every short sequence of JSON fragments and some longer
 * texts, then checks its depth limit separately.
 */
import { expect, test } from "vitest";
import { isJson } from "./json-check.ts";

const PIECES = [
  "{",
  "}",
  "[",
  "]",
  ",",
  ":",
  '"a"',
  '"\\u00e9\\n"',
  '"\\x"',
  '"',
  "1",
  "-0.5e+3",
  "01",
  "true",
  " ",
];

/** Returns every text made of up to four of the pieces. */
function* texts(length: number, start = ""): Generator<string> {
  // Shorter texts come out too, starting with the empty one, which both sides must refuse.
  yield start;
  if (length > 0) for (const piece of PIECES) yield* texts(length - 1, start + piece);
}

test("takes and refuses what JSON.parse does", async () => {
  const differing: string[] = [];
  const more = [
    '\uFEFF{"a": [1, {"é": null}, "\u{1F9C0}"]}\r\n',
    '{"a":1,}',
    '["\t"]',
    "nul",
    '{"a":[{}],"b":{}}',
    "[1 2]",
  ];
  for (const text of [...texts(4), ...more]) {
    const bytes = new TextEncoder().encode(text);
    let isParsed = true;
    try {
      // The decoder drops a leading byte order mark, which `JSON.parse` itself would refuse.
      JSON.parse(new TextDecoder().decode(bytes));
    } catch {
      isParsed = false;
    }
    if ((await isJson(bytes)) !== isParsed) differing.push(text);
  }
  expect(differing).toEqual([]);
});

test("does not mind how deep a text goes, up to a limit", async () => {
  const nested = (depth: number) => Buffer.from("[".repeat(depth) + "]".repeat(depth));
  // The limit is 100,000 open brackets, so the second text fails although its brackets match.
  expect([await isJson(nested(90_000)), await isJson(nested(200_000))]).toEqual([true, false]);
});
