import { expect, it, vi } from "vitest";
import { readFailure } from "../server/read-message.ts";
import { failureText, helpFor, retryText } from "./failure-words.ts";

it.each([
  [
    "ProviderModelNotFoundError",
    "Model not found: lpr_01hz/claude-x",
    /^This model is gone.* choose another/,
  ],
  ["APIError", "401 invalid x-api-key", /^The provider of this model refuses its key/],
  ["APIError", "You have reached your AI Gateway usage limit.", /^Your limit/],
  ["ContextOverflowError", "prompt is too long: 250000 tokens > 200000 maximum", /Begin a new one/],
  ["APIError", "This model's maximum context length is 128000 tokens.", /Begin a new one/],
  ["UnknownError", '{"error":{"message":"Overloaded"}}', /Wait a minute/],
  ["APIError", "429 You exceeded your current quota, please check your plan.", /your plan\.$/],
  ["APIError", "Invalid 'tools': array too long. Expected maximum length 128", /Switch off an MCP server/],
  ["UnknownError", "ENOSPC: no space left on device, write", /^The disk is full/],
  ["APIError", "getaddrinfo ENOTFOUND api.example", /^The model's provider can't be reached/],
  ["APIError", "Connection reset by server", /^The model's provider can't be reached/],
  ["UnknownError", "SSE read timed out", /^The model's provider can't be reached/],
  ["UnknownError", "The disk is full", /^The disk is full$/],
  [
    "UnknownError",
    "effect/sql/SqlError: Failed to execute statement\n    at x",
    /whether the disk .* is full/,
  ],
  ...[
    ["BuildMessage at /a b/tool/x.ts:3: Unexpected <<", "x.ts:3, then try again. The reason: Unexpected <<"],
    ["Error: No key\n    at load (/a b/tool/x.js:1:7)", "x.js:1, then try again. The reason: No key"],
    [
      "ResolveMessage: Cannot find module 'y.ts' from '/a b/tool/x.ts'",
      "x.ts, then try again. The reason: Cann",
    ],
  ].map(([told, words]): [string, string, RegExp] => [
    "UnknownError",
    `${told}\n    at ToolRegistry.state (/$bunfs/root/chunk.js:2:4)`,
    new RegExp(`Mend or remove /a b/tool/${words}`),
  ]),
  ["OddError", "", /^The agent could not answer \(OddError\)/],
  ["MessageOutputLengthError", "", /in parts/],
])("%s: %s", (name, message, words) => {
  expect(failureText({ name, message })).toMatch(words);
});

it.each([
  ["APIError", "402 Insufficient credits", "model"],
  ["APIError", "fetch failed", "again"],
  ["OddError", "", "again"],
  ["SessionError", "ImageDecodeError", undefined],
  ["MessageAbortedError", "", undefined],
])("after %s %s the way on is %s", (name, message, help) => {
  expect(helpFor({ name, message })).toBe(help);
});

it.each([
  { statusCode: 401, message: "User not found." },
  { statusCode: 400, message: "API key not valid. Please pass a valid API key." },
])("whoever has a wrong key learns so, and where to mend it: $message", (data) => {
  const failure = readFailure({ name: "APIError", data });
  expect([failureText(failure), helpFor(failure)]).toEqual([
    expect.stringMatching(/refuses its key/),
    "model",
  ]);
});

it("tells who has to wait long for the model until when", () => {
  vi.useFakeTimers({ now: new Date(2026, 0, 5, 12, 0) });
  const retry = { attempt: 1, reason: "Rate limit reached" };
  const why = "The model's provider has too much to do just now.";
  expect(retryText({ ...retry, next: Date.now() + 4000 })).toBe(`${why} Trying again (attempt 2).`);
  const words = retryText({ ...retry, next: Date.now() + 10_800_000 });
  expect(words).toMatch(/ The agent goes on at 0?3:00.*another model/);
  vi.useRealTimers();
});
