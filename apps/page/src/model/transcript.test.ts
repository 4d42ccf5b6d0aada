/*
 * Checks how a transcript is merged, cut and cleaned up for display, without an engine or a page.
 * Most conversations are written as strings in which each letter is the id of one message:
 * `message` builds the messages, and `ids` turns a result back into such a string, so that order,
 * loss and doubling show in one comparison. Where the page depends on unchanged objects, `toBe`
 * compares identity instead of content.
 */
import { expect, test } from "vitest";
import { STOPPED } from "../server/read-message.ts";
import type { Message } from "../server/shapes.ts";
import {
  countChanging,
  findOpenEnd,
  forPeople,
  mergeMessages,
  withMessage,
  withoutFirstParts,
  withSending,
} from "./transcript.ts";

/**
 * Part ids come from the message id and the index, so two calls with the same id give parts that
 * `mergeMessages` can match, though the objects differ.
 */
const message = (id: string, ...texts: string[]): Message => ({
  id,
  role: "assistant",
  parts: texts.map((text, index) => ({ kind: "text", id: `${id}-${index}`, text })),
});
const ids = (messages: readonly Message[]) => messages.map(({ id }) => id).join("");

test("new messages join the known ones, and only what changed is a new object", () => {
  const known = { messages: [message("a"), message("b", "1"), message("c", "1", "2")], hasEarlier: true };
  const fresh = [message("b", "1"), message("c", "1", "2 and more"), message("d")];
  const merged = mergeMessages(known, fresh, false);
  expect(ids(merged.messages)).toBe("abcd");
  expect(merged.hasEarlier).toBe(true);
  expect(merged.messages[1]).toBe(known.messages[1]);
  expect(merged.messages[2]).not.toBe(known.messages[2]);
  expect(merged.messages[2]?.parts[0]).toBe(known.messages[2]?.parts[0]);
});

test.each([
  ["fewer than asked for are all there are", "abc", "bc", true, "bc", false],
  ["too many came to join on", "abc", "xyz", false, "xyz", true],
  ["earlier ones were asked for", "cd", "abcd", false, "abcd", true],
  ["one was taken back and another written", "abcd", "bce", false, "abce", false],
])("%s", (_, known, fresh, isAll, expected, hasEarlier) => {
  const toMessages = (text: string) => [...text].map((id) => message(id));
  // `hasEarlier` starts as false, so a true in the last column comes from a missing seam: for `cd`
  // and `abcd`, the first fresh id `a` isn't known. For `abcd` and `bce` the seam is at index 1,
  // so `a` stays and `d` goes.
  const merged = mergeMessages({ messages: toMessages(known), hasEarlier: false }, toMessages(fresh), isAll);
  expect(ids(merged.messages)).toBe(expected);
  expect(merged.hasEarlier).toBe(hasEarlier);
});

test("a message that is read after later ones stands at its time", () => {
  const at = (id: string, created: number): Message => ({ ...message(id), created });
  const known = [at("a", 1), at("b", 3)];
  // `d` has the same time as `b` and goes behind it; `e` is older than both and comes first.
  expect([at("c", 2), at("d", 3), at("e", 0)].map((one) => ids(withMessage(known, one.id, one)))).toEqual([
    "acb",
    "abd",
    "eab",
  ]);
});

test("the first parts are cut across messages", () => {
  const messages = [message("a", "1", "2"), message("b", "3", "4", "5"), message("c", "6")];
  const texts = (count: number) =>
    withoutFirstParts(messages, count)
      .flatMap(({ parts }) => parts)
      .map((part) => (part.kind === "text" ? part.text : ""))
      .join("");
  // With 4, `a` uses up two and `b` loses its first two, which leaves 5 and 6. With 5, `b` is used
  // up exactly and left out whole.
  expect([0, 1, 2, 4, 5, 6].map(texts)).toEqual(["123456", "23456", "3456", "56", "6", ""]);
});

test("an answer is read on until it has its end, however much the person has sent since", () => {
  const sent = [..."123456789"].map((id): Message => ({ ...message(id), role: "user" }));
  const running: Message = { ...message("b"), isUnfinished: true };
  const messages = [message("a"), running, ...sent];
  expect(countChanging(messages)).toBe(1 + sent.length);
  expect(findOpenEnd(messages)).toBe(running);
  expect(findOpenEnd([message("a"), ...sent])).toBe(sent.at(-1));
  expect(findOpenEnd([running, ...sent, message("c")])).toBeUndefined();
});

test.each([
  ["the prompt that the engine repeats is shown once", "P_OSpA", "PSA"],
  ["what the person sends meanwhile stays", "P_OSQpA", "PSQA"],
  ["so does a prompt that the person repeats", "P_OSeApA", "PSApA"],
  ["also after a summary that no overflow has brought", "PAeSpA", "PASpA"],
  ["an empty answer behind a whole one isn't, while the server removes it", "PAxQA", "PAQA"],
  ["a stop before the first word is", "PxQTx", "PxQTx"],
])("of what the engine stores, %s", (_, stored, shown) => {
  // An underscore has no entry and stays an assistant message without parts: the answer that is
  // given up at `O`. `p` has the words of `P` under another id, so the result tells which of the
  // two was shown.
  const kinds: Record<string, Partial<Message>> = {
    P: { ...message("P", "Go on"), role: "user" },
    p: { ...message("p", "Go on"), role: "user" },
    Q: { ...message("Q", "Stop"), role: "user" },
    e: { role: "user" },
    O: { role: "user", isOverflow: true },
    S: { isSummary: true },
    A: message("A", "Done"),
    T: {
      parts: [
        { kind: "tool", id: "T", tool: "bash", status: "completed", input: {}, output: "", changes: [] },
      ],
    },
    x: { failure: { name: STOPPED, message: "" } },
  };
  expect(ids(forPeople([...stored].map((id) => ({ ...message(id), ...kinds[id] }))))).toBe(shown);
});

test("a message on its way is whole and in its place, however much of it the engine has told", () => {
  const files = [{ type: "image/png", name: "plan.png", url: "file:///plan.png" }];
  const sending = [{ id: "b", conversationId: "one", text: "Look", files }];
  const told: Message[] = [message("a"), { id: "b", role: "user", parts: [] }, message("c", "I see")];
  const shown = (messages: readonly Message[]) =>
    withSending(messages, sending, told).map(({ id, parts }) => `${id} ${parts.length}`);
  // `b` has been told without parts, so it doesn't count as there, and the sent one is added at
  // the end.
  expect(shown(told.filter(({ parts }) => parts.length > 0))).toEqual(["c 1", "b 2"]);
  told[1] = { ...message("b", "Look"), role: "user" };
  // Now `b` keeps its place, but the sent version with text and file is shown instead of the told
  // one.
  expect(shown(told)).toEqual(["a 0", "b 2", "c 1"]);
});
