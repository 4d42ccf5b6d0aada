/*
 * Checks with scripted answers which questions Consent shows and how long a yes or a no holds.
 */
import { expect, test } from "vitest";
import { Consent } from "./consent.ts";

function answering(...answers: boolean[]) {
  const asked: string[] = [];
  // push returns the new length, so the first question gets answer 0. Questions beyond the script
  // get a yes.
  const consent = new Consent(async ({ wish }) => answers[asked.push(wish) - 1] ?? true);
  return { consent, asked };
}

test("an App that loads by itself is asked about once for each tool, and after a no not at all", async () => {
  const { consent, asked } = answering(true, false);
  const tools = ["load", "load", "delete", "delete", "send", "load"];
  const answers = await Promise.all(tools.map((tool) => consent.mayKeepUsing(tool, "")));
  expect(answers).toEqual([true, true, false, false, false, true]);
  // "send" is refused without a question.
  expect(asked).toEqual(["use load", "use delete"]);
  // After a click the person is still asked, and that yes holds only once.
  expect(await consent.mayDo("use delete", "")).toBe(true);
  expect(["load", "delete"].map((tool) => consent.isAllowed(tool))).toEqual([true, false]);
});
