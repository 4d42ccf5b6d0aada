/*
 * Runs `parseCliArgs` on short argument lists, among them unreadable numbers, empty values and
 * options that lack their value.
 */
import { expect, it } from "vitest";
import { parseCliArgs } from "./cli.ts";

it.each([
  [["--port", "abc"], {}],
  [["--port", ""], { port: 0 }],
  [["--port", "1", "--port", "abc"], { port: 1 }],
  [["--approval", "AUTO", "--approval-timeout", "5"], { approvalTimeoutMs: 5 }],
  [["--workspace", "a", "", "--unknown", "--workspace", "b", "--workspace"], { workspaces: ["a", "b"] }],
  [["--token", "one", "--token"], {}],
  [["--cors"], { corsOrigins: [] }],
  [["--cors", "a, ,b"], { corsOrigins: ["a", "b"] }],
  [["--log-format", "--verbose"], { logFormat: "--verbose" }],
  [
    ["-h", "--log-requests", "--no-log-requests", "--read-only"],
    { help: true, logRequests: false, readOnly: true },
  ],
])("reads %j", (argv, expected) => {
  // `toEqual` ignores undefined properties: "--port abc" yields `port: undefined`, which matches
  // `{}`. A row that names its own `workspaces` overrides the empty list.
  expect(parseCliArgs(argv)).toEqual({ workspaces: [], ...expected });
});
