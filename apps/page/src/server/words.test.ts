import { expect, test } from "vitest";
import { readable, serverText } from "./words.ts";

test.each([
  ["Overloaded. Try later.", "Overloaded. Try later."],
  ["<!DOCTYPE html><html><title>502 Bad Gateway</title><body>…", 'The provider answered: "502 Bad Gateway".'],
  ["Bad Gateway: <html><body><h1>Sorry</h1>", 'Bad Gateway: The provider answered: "Sorry".'],
  ['400 {"error":{"message":"No credit is left"}}', "No credit is left"],
  ['In {"a":1} nothing is said', 'In {"a":1} nothing is said'],
  ["x".repeat(5000), `${"x".repeat(600)}…`],
])("a provider's words are for people: %.40s", (message, told) => {
  expect(readable(message)).toBe(told);
});

test("the server's texts for programs are replaced, and what says more is kept", () => {
  expect(serverText("read_only", "Server is read-only")).toMatch(/nothing can be changed/);
  expect(serverText("", "Session not found: ses_1a")).toMatch(/not there any more/);
  const details = { link: "/work/.opencode" };
  expect(serverText("invalid_path", "Path traversal is not allowed", details)).toContain(
    "/work/.opencode is",
  );
  expect(serverText("disk_full", "The disk is full.")).toBe("The disk is full.");
});
