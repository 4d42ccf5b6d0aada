/*
 * Sends words on their whole way: `inertWords` wraps them, `fill` puts them into a template in the
 * engine's place, and `wordsAsSent` restores them in the finished text.
 */
import { expect, test } from "vitest";
import { inertWords, withInertWords, wordsAsSent } from "./sent-words.ts";

/** As the engine fills them in: the last place gets what is left. */
function fill(template: string, words: string): string {
  // Inert words hold no blanks and are joined by one, so this split finds exactly them.
  const given = words.split(" ");
  const last = Math.max(0, ...[...template.matchAll(/\$(\d)/g)].map(([, number]) => Number(number)));
  return template
    .replace(/\$(\d)/g, (_place, number) =>
      given.slice(Number(number) - 1, Number(number) === last ? undefined : Number(number)).join(" "),
    )
    .replaceAll("$ARGUMENTS", () => words);
}

// The 500 words exceed the limit of 20, so the last inert word carries the remainder.
test.each([
  ["$ARGUMENTS", "  a\n\n b  ", "  a\n\n b  "],
  ["<$1>", 'it\'s  "so"\n', '<it\'s  "so"\n>'],
  ["$2, $1.", `"New York" 'at  noon' or later`, `'at  noon' or later, "New York".`],
  ["$1 $2$1", "a  b", "a  ba"],
  ["$ARGUMENTS", "word\t".repeat(500), "word\t".repeat(500)],
  ["$1$2", " ", ""],
  ["$ARGUMENTS", "{tidewell-0:YQ}", "{tidewell-0:YQ}"],
])("%j with %j", (template, words, text) => {
  const inert = inertWords(words);
  expect(inert).not.toMatch(/[`@$"'\n]/);
  expect(wordsAsSent(fill(template, inert))).toBe(text);
});

test("a command without words goes to the engine as the client wrote it", () => {
  const bodies = ['{"arguments":""}', "[]", "{", "{}"];
  // `toBe` asks for the same object, not just equal bytes.
  for (const body of bodies.map((text) => Buffer.from(text))) expect(withInertWords(body)).toBe(body);
  expect(withInertWords(undefined)).toBeUndefined();
});
