/*
 * Checks which failures count as the result of a cancelled request, and that others are passed to
 * the desktop's hook. A failure is expected only if the signal is aborted and the error, or one of
 * its nearest causes, is the abort reason or looks like a cancellation. The hook is a global, so
 * it is cleared after each test.
 */
import { afterEach, expect, test, vi } from "vitest";
import { captureServerException, isExpectedRequestCancellation } from "./telemetry.ts";

afterEach(() => {
  globalThis.__tidewellDesktopTelemetry = undefined;
});

/**
 * Wraps the error in the given number of outer errors. With 5 it is the sixth link and still
 * found, as five causes are searched besides the failure; with 6 it is missed.
 */
function causedBy(error: unknown, links: number): unknown {
  return links === 0 ? error : new Error("wrapped", { cause: causedBy(error, links - 1) });
}

const coded = (code: string) => Object.assign(new Error("failed"), { code });
const abortError = new DOMException("stopped", "AbortError");
const reason = new Error("the client left");
const cycle = new Error("cycle");
cycle.cause = cycle;

test.each([
  ["the abort reason itself", reason, true],
  ["an AbortError", abortError, true],
  ["a connection reset", coded("ECONNRESET"), true],
  ["a stream closed early", coded("ERR_STREAM_PREMATURE_CLOSE"), true],
  ["a socket failure as cause", new TypeError("x", { cause: coded("UND_ERR_SOCKET") }), true],
  ["a cut-off body", new TypeError("Terminated"), true],
  ["an abort six links deep", causedBy(abortError, 5), true],
  ["an abort seven links deep", causedBy(abortError, 6), false],
  ["a cycle of causes", cycle, false],
  ["another failure", new TypeError("fetch failed"), false],
  ["a message that only speaks of it", new Error("transaction aborted"), false],
  ["nothing", undefined, false],
])("after the request was cancelled, %s", (_name, error, expected) => {
  expect(isExpectedRequestCancellation(error, AbortSignal.abort(reason))).toBe(expected);
  // The same error counts as a failure while the request is still running.
  expect(isExpectedRequestCancellation(error, new AbortController().signal)).toBe(false);
});

test("failures reach the desktop's hook when there is one, cancellations never", () => {
  const context = { method: "GET", route: "/status", requestSignal: AbortSignal.abort(reason) };
  const failure = new Error("fetch failed");
  expect(captureServerException(failure, context)).toBe(false);

  const captureException = vi.fn(() => true);
  globalThis.__tidewellDesktopTelemetry = { captureException };
  expect(captureServerException(reason, context)).toBe(false);
  expect(captureServerException(failure, context)).toBe(true);
  // The signal is taken out of the context before the hook is called.
  expect(captureException.mock.calls).toEqual([
    [failure, { surface: "server", method: "GET", route: "/status" }],
  ]);
});
