/*
 * Feeds hand-built engine messages through `readMessage` and compares the ids of the parts that
 * people would see, along with the failure inferred from them.
 */
import { announcePath } from "@tidewell/types/attached-path.ts";
import { expect, test } from "vitest";
import { readMessage, SILENT, STOPPED } from "./read-message.ts";

const BEGIN = { type: "step-start" };
const words = (text: string) => ({ type: "text", id: text, text, time: { start: 1, end: 2 } });
/**
 * Empty text with a start but no end counts as still growing, so it is left out once a later
 * `step-start` follows.
 */
const BROKEN_OFF = { type: "text", id: "broken", text: "", time: { start: 1 } };
const TOOL = { type: "tool", id: "tool", tool: "bash", state: { status: "completed" } };

test.each([
  ["that has words", "stop", [BEGIN, words("Hello")], ["Hello"], undefined],
  ["without a word", "stop", [BEGIN], [], SILENT],
  ["of nothing but blanks", "stop", [BEGIN, words("\n")], ["\n"], SILENT],
  ["that only calls a tool", "tool-calls", [BEGIN, TOOL], ["tool"], undefined],
  ["that was stopped between two tries", undefined, [], [], STOPPED],
  [
    "whose stream broke twice",
    "stop",
    [BEGIN, BROKEN_OFF, BEGIN, BROKEN_OFF, BEGIN, words("Whole")],
    ["Whole"],
    undefined,
  ],
])("an answer %s", (_, finish, parts, shown, failure) => {
  // `completed` must not be zero, or the answer would be returned as unfinished before `finish`
  // and the parts are judged.
  const info = { id: "a", role: "assistant", time: { created: 1, completed: 2 }, finish };
  const [message] = readMessage({ info, parts });
  expect([message?.parts.map(({ id }) => id), message?.failure?.name]).toEqual([shown, failure]);
});

test("a message names a file that was gone before it was sent", () => {
  const note = (text: string) => ({ type: "text", id: "p", synthetic: true, text });
  const failure =
    "Read tool failed to read /work/a.txt with the following error: File not found: /work/a.txt";
  // The order matters: a failure notice is matched against the path announced by the part just
  // before it. The other two notes show nothing.
  const parts = [words("See"), note(announcePath("/work/a.txt")), note(failure), note("More")];
  const [message] = readMessage({ info: { id: "u", role: "user" }, parts });
  expect(message?.parts.slice(1)).toEqual([{ kind: "file", id: "p", name: "a.txt", isMissing: true }]);
});
