/*
 * Runs failures as engines and providers word them through the functions that explain them, and
 * checks the words, the button on offer and the text shown during a retry. Most rows are plain
 * name and message pairs; one table starts from the raw error and passes it through `readFailure`
 * first. The patterns check telling fragments, so the rest of a sentence can change without
 * breaking a row.
 */
import { expect, it, vi } from "vitest";
import { readFailure } from "../server/read-message.ts";
import { failureText, helpFor, retryText } from "./failure-words.ts";

// The first matching sign wins, so several rows guard the order of the signs. "Request too large
// ... Upgrade at /settings/billing" also matches the sign for an empty account, and gets the right
// words only because the one for size is tried earlier. In the rows with `ToolRegistry`, the path
// contains a blank and the engine's own `/$bunfs/` path must be passed over: "Error: No key" with
// `/a b/tool/x.js:1:7` yields the file `/a b/tool/x.js:1` and the reason "No key".
it.each([
  [
    "ProviderModelNotFoundError",
    "Model not found: lpr_01hz/claude-x",
    /^This model is gone.* choose another/,
  ],
  ["APIError", "401 invalid x-api-key", /^The provider of this model refuses its key/],
  ["APIError", "You have reached your AI Gateway usage limit.", /^Your limit/],
  ...[
    "prompt is too long: 250000 tokens > 200000 maximum",
    "This model's maximum context length is 8192 tokens.",
    "the request exceeds the available context size, try increasing it",
    "Request too large for x on tokens per min (TPM): Limit 30000, Requested 55515. See /account/rate-limits",
    "Request too large for x on tokens per minute (TPM): Limit 6000. Upgrade at /settings/billing",
    "Request body too large for x model. Max size: 8000 tokens.",
  ].map((told): [string, string, RegExp] => ["APIError", told, /too little text at once.* new conversation/]),
  ...[
    "Rate limit reached for x: Limit 30000, Used 29000. Try again in 12s. Upgrade at /settings/billing",
    "You exceeded your current quota, please check your plan and billing details.",
  ].map((told): [string, string, RegExp] => ["APIError", told, /takes nothing more for now. Wait a while/]),
  ["APIError", "413 Request Entity Too Large", /^413 Request Entity Too Large$/],
  ["APIError", "This request requires more credits, or fewer max_tokens.", /is empty/],
  ["APIError", "library/x:4b does not support tools", /^This model can't use tools/],
  ["APIError", "`tool calling` is not supported with this model", /^This model can't use tools/],
  ["UnknownError", '{"error":{"message":"Overloaded"}}', /Wait a minute/],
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
  // Name and message are joined before the signs are tried, so either can decide. If no sign fits,
  // a message with a blank in it is shown as it is, and a bare name ends up in brackets.
  expect(failureText({ name, message })).toMatch(words);
});

// `OddError` matches no sign and falls back to "again". The picture that can't be decoded matches
// one whose help is "other", which `helpFor` turns into undefined. The last row matches no sign
// either, so its undefined has to come from the named failures, which are looked up first.
it.each([
  ["APIError", "402 Insufficient credits", "model"],
  ["APIError", "fetch failed", "again"],
  ["OddError", "", "again"],
  ["SessionError", "ImageDecodeError", undefined],
  ["MessageAbortedError", "", undefined],
])("after %s %s the way on is %s", (name, message, help) => {
  expect(helpFor({ name, message })).toBe(help);
});

// "User not found." says nothing about a key, so the first row depends on `readFailure` carrying
// the status 401 into the failure. In the second, the status 400 tells nothing and the message
// decides.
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

it("names the time until which the agent waits for its model, if that is long", () => {
  // From noon, a wait of three hours ends on the same day. Past midnight, `clockTime` would add
  // the date, and the time would no longer follow "at" directly.
  vi.useFakeTimers({ now: new Date(2026, 0, 5, 12, 0) });
  const retry = { attempt: 1, reason: "Rate limit reached" };
  const why = "The model's provider takes nothing more for now.";
  // 4 seconds are below the limit of 90, so no time is named. The attempt shown is the coming one,
  // 1 + 1.
  expect(retryText({ ...retry, next: Date.now() + 4000 })).toBe(`${why} Trying again (attempt 2).`);
  const words = retryText({ ...retry, next: Date.now() + 10_800_000 });
  expect(words).toMatch(/ The agent goes on at 0?3:00.*another model/);
  vi.useRealTimers();
});
