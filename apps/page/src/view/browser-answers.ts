// Turns the browser's answers to the agent into words for people. The answers themselves are made for a model.
import type { ToolPart } from "../server/shapes.ts";
import { isRecord, type JsonRecord, text } from "../server/values.ts";

const TOOLS = "tidewell_browser_";
/** Arguments that say what a step was about. Tabs and elements have only numbers there. */
const ASKED = ["url", "to", "key", "text"];
const REASONS = new Map([
  ["denied", "You didn't allow it."],
  ["stale_observation", "The page had changed, so nothing was done."],
  ["paused", "You had taken over the browser."],
  ["browser_disabled", "You keep the agent out of the browser."],
  ["needs_attention", "You are asked where you can see the page, and its tab was not on screen."],
]);

/** Returns the browser's answer, or undefined for a step of any other tool. */
export function browserAnswer({ tool, output }: Pick<ToolPart, "tool" | "output">): JsonRecord | undefined {
  if (!tool.startsWith(TOOLS)) return undefined;
  try {
    const answer: unknown = JSON.parse(output);
    return isRecord(answer) ? answer : {};
  } catch {
    // There is no answer yet, or the browser could not be asked.
    return {};
  }
}

/**
 * Returns what the agent has asked of a tool. A text that it types may be a password: it is left out until the browser
 * has said otherwise.
 */
export function shownInput(part: ToolPart): ToolPart["input"] {
  const { ok, isSecret } = browserAnswer(part) ?? {};
  const isShown = part.tool !== `${TOOLS}type` || (ok === true && isSecret !== true);
  return isShown ? part.input : { ...part.input, text: undefined };
}

export function browserSubject(input: ToolPart["input"], answer: JsonRecord): string {
  const asked = ASKED.map((name) => text(input[name])).find(Boolean);
  return asked ?? text(answer.clicked ?? answer.title);
}

/** Returns why a step has failed, or an empty text if nothing is better than the answer itself. */
export function whyNotInBrowser(part: ToolPart): string {
  const { code, error, mayHaveChangedState } = browserAnswer(part) ?? {};
  const reason = REASONS.get(text(code)) ?? text(error);
  return mayHaveChangedState === true ? `${reason} Some of it may have been done.` : reason;
}
