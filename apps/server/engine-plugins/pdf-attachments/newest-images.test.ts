/*
 * Sends made-up images through the plugin's message transform and checks which are left. The
 * transform changes the messages in place, so the helper reads the names from the same objects
 * afterwards. Names count up from the oldest image, so the first one left shows how many went.
 */
import { expect, test } from "vitest";
import { clientWithModel, startPlugin } from "../engine.fixture.ts";
import plugin from "./index.ts";

const image = (name: string, size = 1) => ({
  ...{ id: name, type: "file", mime: "image/png", filename: name },
  url: "x".repeat(size),
});
const read = (name: string) => ({
  type: "tool",
  state: { status: "completed", output: "Read.", attachments: [image(name)] },
});
const many = (count: number, from = 0) =>
  Array.from({ length: count }, (_, index) => image(`${from + index}`));

/** Greatest length of a request to a model that takes more than providers do. */
const LONG = 1_000_000;

/** Returns the names of the images that a model would get of messages with these parts. */
async function namesLeft(maxTokens: number, ...given: object[][]) {
  const messages = given.map((parts) => ({ info: {}, parts }));
  const engine = await startPlugin(plugin, "", {}, clientWithModel(maxTokens));
  await engine.trigger("experimental.chat.messages.transform", {}, { messages });
  const names = messages.flatMap(({ parts }) => [...JSON.stringify(parts).matchAll(/"filename":"(\d+)"/g)]);
  return { names: names.map(([, name]) => Number(name)), messages };
}

test("a request has no more images than providers take, and the newest ones", async () => {
  expect((await namesLeft(LONG, many(80))).names).toHaveLength(80);
  // A single message is itself the newest, so it loses just the excess, 150 - 80 = 70, without
  // rounding.
  expect((await namesLeft(LONG, many(150))).names[0]).toBe(70);
  // One of 81 images is too many. Rounding up to 20 stops at the newest message, so both older
  // ones go.
  const { names, messages } = await namesLeft(LONG, [read("0"), image("1")], many(79, 2));
  expect(names[0]).toBe(2);
  const { parts } = messages[0] ?? {};
  expect(parts).toMatchObject([
    { state: { output: expect.stringMatching(/^Read\.\n\nLeft out.*: 0\./), attachments: [] } },
    { type: "text", synthetic: true, text: expect.stringContaining("newer images: 1.") },
  ]);
});

test("a request has no more images than the model has room for", async () => {
  // Half of 60,000 tokens, at 1500 an image, leaves room for 20 of 35.
  expect((await namesLeft(60_000, many(10), many(5, 10), many(20, 15))).names).toEqual(
    Array.from({ length: 20 }, (_, index) => index + 15),
  );
});

test("a request has no more megabytes of images than providers take", async () => {
  // Three make 21 million characters; a fourth would exceed 24 million. The message without images
  // doesn't count as the newest.
  const photographs = ["0", "1", "2", "3"].map((name) => image(name, 7_000_000));
  expect((await namesLeft(LONG, photographs, [{ type: "text" }])).names).toEqual([1, 2, 3]);
});

test("many older images are left out at once, so that the beginning of requests then stays the same for a while", async () => {
  const firstAfter = async (steps: number) => {
    // With one image per message, removal goes in lots of 20: 81 to 100 images lose 20, and 101
    // lose 40.
    const later = many(steps, 70).map((one) => [one]);
    return (await namesLeft(LONG, many(70), ...later)).names[0];
  };
  expect(await Promise.all([10, 11, 30, 31].map(firstAfter))).toEqual([0, 20, 20, 40]);
});
