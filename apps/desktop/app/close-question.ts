// Asks before the person closes the window while the agent works: closing ends the app, and all that it does.
import { sharedRun } from "@tidewell/base/concurrency.ts";
import { withDeadline } from "@tidewell/base/deadline.ts";
import type { Desk } from "../shell/index.ts";
import type { RuntimeManager } from "./components.ts";

/** Limit for each answer of the engine. One that gives none may well be at work. */
const ANSWER_MS = 3_000;

/**
 * Returns a function that tells whether the window may close. If it is called again meanwhile, the person isn't asked
 * twice.
 */
export function createCloseQuestion(
  desk: Pick<Desk, "messageBox">,
  runtime: Pick<RuntimeManager, "isAgentAtWork" | "stopAgent">,
): () => Promise<boolean> {
  return sharedRun(async () => {
    const isAtWork = await withDeadline(ANSWER_MS, () => runtime.isAgentAtWork()).catch(() => undefined);
    if (isAtWork === false) return true;
    const question = desk.messageBox({
      type: "warning",
      title: "Close the window?",
      message: isAtWork ? "The agent is still working" : "The agent may still be working",
      detail: "If you close the window, it stops in the middle of its work.",
      buttons: ["Stop it and close", "Cancel"],
      defaultId: 1,
    });
    // If the question can't be shown, the person must still get out, but nobody has told the agent to stop for good.
    const answer = await question.catch(() => undefined);
    if (answer === 0) await withDeadline(ANSWER_MS, () => runtime.stopAgent()).catch(() => {});
    return answer === 0 || answer === undefined;
  });
}
