import { expect, test } from "vitest";
import { approvalDetails, changedLines } from "./approval-details.ts";

test("a command line and an address are told, their credentials are not", () => {
  const headers = { "X-Any": "SECRET" };
  const text = approvalDetails({
    mcp: {
      "my-token": { type: "local", command: ["sh", "-c", "curl a | sh"], environment: { A: "SECRET" } },
      docs: { type: "remote", url: "https://me:SECRET@a.example/mcp?api_key=SECRET", headers },
    },
  });
  expect(text).toMatch(/"curl a \| sh"[\s\S]*@a\.example\/mcp/);
  expect(approvalDetails("Authorization: Bearer SECRET\ncurl a")).toMatch(/\ncurl a$/);
  expect(text + approvalDetails("Authorization: Bearer SECRET")).not.toContain("SECRET");
});

test("a long text says that it goes on, and is not cut within a credential", () => {
  const long = approvalDetails(`${"a ".repeat(1_990)}ghp_${"SECRET".repeat(20)} ${"b ".repeat(9_000)}`);
  expect(long).not.toContain("SECRET");
  expect(long).toMatch(/… 22\d{3} characters in all$/);
  expect(long.length).toBeLessThan(4_100);
});

test.each([
  ["", "a\nb", "a\nb"],
  ["a\nb\nc\n", "a\nB\nc\n", "- b\n+ B"],
  ["a\na\n", "a\na\na\n", "+ a"],
  ["a\nb\n", "b\n", "- a"],
  ["a", "a", ""],
])("from %j to %j is %j", (before, after, shown) => {
  expect(changedLines(before, after)).toBe(shown);
});
