/*
 * Checks that the ampersand of an entity isn't escaped a second time.
 */
import { expect, it } from "vitest";
import { escapeXml } from "./prompt-text.ts";

it("escapes each sign once", () => {
  expect(escapeXml(`<a b="c">'&amp;`)).toBe("&lt;a b=&quot;c&quot;&gt;&apos;&amp;amp;");
});
