/*
 * Asks twice at once with a fake message box, and checks that both callers get the same verdict
 * from at most one box. The text of the box shows which pages were named.
 */
import { expect, it, vi } from "vitest";
import { createUnsavedQuestion } from "./unsaved-question.ts";

const gone = () => Promise.reject(new Error("gone"));
/**
 * Of seven pages five are named, which leaves "and 2 more".
 */
const many = Array.from({ length: 7 }, (_, at) => `Page ${at}`);

it.each([
  ["nothing is unsaved", [], async () => 1, true, []],
  ["the person leaves", ["Mail\nto\u202eAda"], async () => 0, true, ["“Mail to Ada”"]],
  [
    "the person stays",
    many,
    async () => 1,
    false,
    [...many.slice(0, 5).map((page) => `“${page}”`), "and 2 more"],
  ],
  ["the question can't be shown", ["Mail"], gone, true, ["“Mail”"]],
])("the app ends as the person wants it, when %s", async (_, pages, answer, mayEnd, named) => {
  const messageBox = vi.fn<(box: { detail?: string }) => Promise<number>>(answer);
  const ask = createUnsavedQuestion({ messageBox }, async () => pages);
  // Pressed twice.
  expect(await Promise.all([ask(), ask()])).toEqual([mayEnd, mayEnd]);
  // Comparing the list of calls also proves their number.
  expect(messageBox.mock.calls.map(([{ detail }]) => detail)).toEqual(
    named.length > 0 ? [named.join("\n")] : [],
  );
});
