/*
 * Checks the repair of a merged configuration on one example with reserved names at several
 * depths.
 */
import { expect, it } from "vitest";
import { keepNamesUsable } from "./agent-names.ts";

it("leaves out what the engine would confuse with its own, and makes a text of every other name", () => {
  const own = '"constructor": {}, "__proto__": {}, "toString": {"models": {"valueOf": {}}}';
  // Parsed from text, as "__proto__" in an object literal would set the prototype instead of
  // making a key.
  const config = JSON.parse(`{
    "agent": {"mine": {}, "5": {"name": 5}, ${own}}, "mode": {${own}}, "command": {"constructor": {}},
    "provider": {"acme": {"models": {"large": {}, ${own}}}, ${own}}
  }`);
  keepNamesUsable(config);
  // Keys that look like whole numbers come first in an object, so "5" stands before "mine".
  expect(JSON.stringify(config)).toBe(
    '{"agent":{"5":{"name":"5"},"mine":{}},"mode":{},"command":{"constructor":{}},"provider":{"acme":{"models":{"large":{}}}}}',
  );
});
