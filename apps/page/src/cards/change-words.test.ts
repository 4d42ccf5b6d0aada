/*
 * Checks server summaries against the words shown for them, and that a file path containing "MCP "
 * passes through untouched.
 */
import { expect, it } from "vitest";
import { nameChange } from "./change-words.ts";

it.each([
  ["Upsert command weekly", "Save the command weekly"],
  ["Removed MCP notes", "Removed the MCP server notes"],
  ["Logout TideWell-managed MCP notes", "Sign out of the MCP server notes"],
  ["Write notes/MCP plan.md", "Write notes/MCP plan.md"],
])("%s", (summary, words) => {
  expect(nameChange(summary)).toBe(words);
});
