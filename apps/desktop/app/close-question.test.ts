/*
 * Runs the question against a fake message box and a fake agent, and compares the verdict with how
 * often each was called.
 */
import { expect, it, vi } from "vitest";
import { createCloseQuestion } from "./close-question.ts";

const gone = () => Promise.reject(new Error("gone"));

// The answers are button indexes: 0 stops the agent and closes, 1 cancels.
it.each([
  ["an idle agent", async () => false, async () => 1, true, 0, 0],
  ["one at work, with a yes", async () => true, async () => 0, true, 1, 1],
  ["one at work, with a no", async () => true, async () => 1, false, 1, 0],
  ["an engine that doesn't answer", gone, async () => 0, true, 1, 1],
  ["a question that can't be shown", async () => true, gone, true, 1, 0],
])(
  "the window closes as the person wants it: %s",
  async (_, isAgentAtWork, answer, mayClose, asked, stopped) => {
    const messageBox = vi.fn(answer);
    // Stopping fails in each row, yet a yes must still let the window close.
    const stopAgent = vi.fn<() => Promise<void>>(gone);
    const ask = createCloseQuestion({ messageBox }, { isAgentAtWork, stopAgent });
    // Pressed twice.
    expect(await Promise.all([ask(), ask()])).toEqual([mayClose, mayClose]);
    // Both calls share one run, so the person sees one box at most.
    expect(messageBox).toHaveBeenCalledTimes(asked);
    const message = isAgentAtWork === gone ? "The agent may still be working" : "The agent is still working";
    if (asked) expect(messageBox).toHaveBeenCalledWith(expect.objectContaining({ message }));
    expect(stopAgent).toHaveBeenCalledTimes(stopped);
  },
);
