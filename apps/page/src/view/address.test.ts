/*
 * Checks that shownAddress turns a Cyrillic letter in the host into ASCII, escapes an invisible
 * sign in the query, and refuses about:blank.
 */
import { expect, test } from "vitest";
import { shownAddress } from "./address.ts";

test("an address is shown in the signs that it is made of", () => {
  expect(shownAddress("https://аpple.example/ä?b=\u202e#c")).toEqual({
    host: "xn--pple-43d.example",
    rest: "/%C3%A4?b=%E2%80%AE#c",
    isSecure: true,
  });
  expect(shownAddress("http://a.test:81/")).toEqual({ host: "a.test:81", rest: "", isSecure: false });
  expect(shownAddress("about:blank")).toBeUndefined();
});
