/*
 * Checks that output which parses to a JSON object also becomes structured content, while an array
 * or plain words stay text alone.
 */
import { expect, test } from "vitest";
import { runOf } from "./tool-run.ts";

test.each([
  ['{"total":3}', { structuredContent: { total: 3 } }],
  ["[1]", {}],
  ["Three", {}],
])("an App gets the answer %s as its server gave it", (output, structured) => {
  expect(runOf({ input: { a: 1 }, output })).toEqual({
    input: { a: 1 },
    result: { content: [{ type: "text", text: output }], ...structured },
  });
});
