/*
 * Runs the search on the real pages of the manual, so a changed heading or wording there can fail
 * a test here.
 */
import { readdirSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";
import { searchManual } from "./search-manual.ts";

const folder = fileURLToPath(new URL("../../../../docs/manual/", import.meta.url));
const manual = Object.fromEntries(
  readdirSync(folder).map((name) => [name, readFileSync(folder + name, "utf8")]),
);

test.each([
  ["Can you make pictures or images?", "Make an image"],
  ["Can you write a mail with an attachment?", "Upload files to Google Drive, attach files to a Gmail draft"],
  ["how do I stop the agent", "Send a message, stop the agent"],
  ["connecting to my organisation", "Connect to an organisation"],
  ["PDF", "PDF files"],
])("%s", (query, title) => {
  // The pattern is anchored to the start of the answer, so the section must rank first, not just
  // be among those returned.
  expect(searchManual(manual, query)).toMatch(new RegExp(`^## ${title}\n`));
});

test("says what there is when nothing fits", () => {
  // Only "brew" and "coffee" remain without the common words, so no word in the manual may begin
  // with either.
  const answer = searchManual(manual, "can you brew coffee for me");
  expect(answer).toContain("says nothing about");
  expect(answer).toContain("- Skills");
});
