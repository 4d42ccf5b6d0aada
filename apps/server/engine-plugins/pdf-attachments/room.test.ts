/*
 * Checks with plain numbers how documents share a request's room. The expected values follow from
 * the room module's constants, such as 500 tokens for a beginning.
 */
import { expect, test } from "vitest";
import { fitInto, roomForDocuments, shareRoom } from "./room.ts";

// In the third case 8500 tokens are free beyond the beginnings. The excess of 4000 is rounded up
// to 4250: the oldest loses 2500, the next 1750.
test.each([
  ["all of them whole, if there is room", [[4000], [2000, 3000]], [[4000], [2000, 3000]]],
  ["those of one message the same, and short ones whole", [[40_000, 1000, 90_000]], [[4500, 1000, 4500]]],
  ["the newest message first", [[3000], [3000], [8000]], [[500], [1250], [8000]]],
  ["each its beginning, if one message takes all", [[9000, 100], [50_000]], [[500, 100], [9400]]],
  ["next to nothing, if there are hundreds", [Array(1000).fill(5000)], [Array(1000).fill(10)]],
])("of a room of 10,000 tokens the documents get %s", (_case, needs, shares) => {
  const given = shareRoom(needs, 10_000);
  expect(given.map((some) => some.map(Math.round))).toEqual(shares);
});

test("documents leave room for the conversation, and change their length only now and then", () => {
  const rooms = Array.from({ length: 100 }, (_, step) => roomForDocuments(128_000, step * 1000));
  for (const [step, room] of rooms.entries())
    expect(room + step * 1000 + 20_000).toBeLessThan(step < 90 ? 128_000 : 140_000);
  // The room starts at half of 128,000 and is halved until it fits, but not below a 32nd, 4000.
  expect(new Set(rooms)).toEqual(new Set([64_000, 32_000, 16_000, 8000, 4000]));
});

// Of 12,001 tokens two images take 3000, and the other 9001 hold 30,003 signs at 0.3 each.
test.each([
  ["a long text leaves some for images", 12_000, 100_000, { length: 30_003, images: 2 }],
  ["a short one leaves all", 12_000, 1, { length: 5, images: 5 }],
  ["where there is little, words come first", 1500, 1000, { length: 5000, images: 0 }],
])("of a document's room, %s", (_case, room, words, expected) => {
  expect(fitInto(room, "word ".repeat(words), 5)).toEqual(expected);
});
