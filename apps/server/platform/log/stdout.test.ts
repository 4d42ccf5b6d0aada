/*
 * Checks that both outputs drop text while too much waits for a reader, and print again once it is
 * read.
 */
import { afterEach, expect, test, vi } from "vitest";
import { limitWaitingErrors, writeStdoutLogLine } from "./stdout.ts";

afterEach(() => void vi.restoreAllMocks());

test.each(["stdout", "stderr"] as const)("what nobody reads from %s is dropped, not kept", (name) => {
  const stream = process[name];
  // 2 MiB waiting is over the limit of 1 MiB, so "lost" must not reach write.
  const waiting = vi.spyOn(stream, "writableLength", "get").mockReturnValue(2 ** 21);
  const written = vi.spyOn(stream, "write").mockReturnValue(true);
  // Wraps the spy, so it has to come after it.
  if (name === "stderr") limitWaitingErrors();
  const print = (line: string) => (name === "stdout" ? writeStdoutLogLine(line) : stream.write(line));
  print("lost");
  waiting.mockReturnValue(0);
  print("kept");
  expect(written.mock.calls).toEqual([[expect.stringMatching(/^kept/)]]);
});
