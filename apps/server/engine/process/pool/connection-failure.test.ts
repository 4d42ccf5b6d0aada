/*
 * Feeds errors of many shapes to the check for a dead engine: real errors, plain objects, a bare
 * text and nothing at all. Two helpers build chains of causes that test how far the check looks.
 */
import { expect, it } from "vitest";
import { isEngineConnectionFailure } from "./connection-failure.ts";

const looped: { message: string; cause?: unknown } = { message: "no marker" };
// The error is its own cause, so a search without a limit would never end.
looped.cause = looped;

/**
 * The depth includes the outermost error: `nested(6)` has its code behind five causes, the most
 * that are examined, and `nested(7)` behind six.
 */
const nested = (depth: number): unknown =>
  depth === 1 ? { code: "ECONNRESET" } : { message: "outer", cause: nested(depth - 1) };

it.each([
  ["a transport failure that lost its cause", new TypeError("fetch failed"), true],
  ["any other error of that text", new Error("fetch failed"), false],
  [
    "a refused connection as the cause",
    new TypeError("fetch failed", { cause: { code: "ECONNREFUSED" } }),
    true,
  ],
  ["a connection that the dead engine cut", { cause: new Error("other side closed") }, true],
  ["a text", "Socket Hang Up", true],
  [
    "an engine that takes the request and sends nothing",
    new TypeError("fetch failed", { cause: { code: "UND_ERR_HEADERS_TIMEOUT" } }),
    true,
  ],
  ["a time limit of the caller", new DOMException("The operation was aborted", "TimeoutError"), false],
  ["a cause on the sixth level", nested(6), true],
  ["a cause on the seventh level", nested(7), false],
  ["a chain without end", looped, false],
  ["nothing", undefined, false],
])("%s: %s -> %s", (_name, error, expected) => {
  expect(isEngineConnectionFailure(error)).toBe(expected);
});
