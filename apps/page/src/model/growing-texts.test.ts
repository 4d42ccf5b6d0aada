/*
 * Replays events and reads in various orders and checks the text that a person would see at the
 * end. Each step changes either the growing texts or the messages, and `fill` then puts the one
 * into the other. The result is carried into the next step, so a later read is merged with what
 * was already shown.
 */
import { expect, test } from "vitest";
import type { TextNews } from "../server/events.ts";
import type { Message, Part } from "../server/shapes.ts";
import { GrowingTexts } from "./growing-texts.ts";
import { mergeMessages } from "./transcript.ts";

const EMPTY: Part = { kind: "text", id: "part", text: "", isGrowing: true };
const WHOLE: Part = { kind: "text", id: "part", text: "One two three" };

/** An event, the parts that a read brings, or a new connection. */
type Step = [TextNews["step"], string] | Part[] | "anew";

// In "without a gap", the new connection has missed the start, so " three" is dropped rather than
// put after "One". What was shown before stays until a read brings the whole text.
test.each<[string, Step[], string]>([
  ["before its part has been read", [[], ["start", ""], ["piece", "One"]], "One"],
  ["through a read that knows nothing of it", [["start", ""], ["piece", "One"], [EMPTY], []], "One"],
  ["whole, though a read is late", [["start", ""], ["end", "One two"], [EMPTY]], "One two"],
  ["once, though its events are late", [[WHOLE], ["start", ""], ["piece", "One"]], "One two three"],
  ["not from its middle", [[EMPTY], ["piece", " two"]], ""],
  ["without a gap", [["start", ""], ["piece", "One"], [EMPTY], "anew", [EMPTY], ["piece", " three"]], "One"],
  ["whole after a gap", [["start", ""], ["piece", "One"], [EMPTY], "anew", [WHOLE]], "One two three"],
])("a text is shown %s", (_, steps, expected) => {
  let growing = new GrowingTexts();
  let messages: readonly Message[] = [];
  for (const step of steps) {
    // Only the texts from events are lost here. The messages stay, as they do on the page.
    if (step === "anew") growing = new GrowingTexts();
    else if (isEvent(step))
      growing.take({ step: step[0], text: step[1], messageId: "a", partId: "part" }, true);
    else {
      // `isUnfinished` matters for reads without the part: in a finished message, `fill` would
      // take the missing part for settled and drop its text.
      const read: Message = { id: "a", role: "assistant", parts: step, isUnfinished: true };
      ({ messages } = mergeMessages({ messages, hasEarlier: false }, [read], true));
    }
    messages = growing.fill(messages);
  }
  expect(messages[0]?.parts).toMatchObject([{ text: expected }]);
});

/**
 * An empty read has no first element, so its type is "undefined" and it counts as a read.
 */
function isEvent(step: Exclude<Step, "anew">): step is [TextNews["step"], string] {
  return typeof step[0] === "string";
}

test("of a text that broke off nothing stays when the engine has begun anew", () => {
  const growing = new GrowingTexts();
  const read = (parts: Part[]): Message[] => [{ id: "a", role: "assistant", parts, isUnfinished: true }];
  const take = (partId: string, step: TextNews["step"], text: string) =>
    growing.take({ step, text, messageId: "a", partId }, true);
  take("first", "start", "");
  take("first", "piece", "Once");
  // This start removes "Once", which has not ended and belongs to the same message. Without that,
  // `fill` would append both texts, and the check for a single part would fail.
  take("second", "start", "");
  take("second", "piece", "Once upon");
  expect(growing.fill(read([]))[0]?.parts).toMatchObject([{ text: "Once upon" }]);
});
