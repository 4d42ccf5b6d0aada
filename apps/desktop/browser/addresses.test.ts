import { describe, expect, it } from "vitest";
import { isWebLink, typedAddress } from "./addresses.ts";
import { safeFileName } from "./downloads.ts";

describe("what a person types", () => {
  it.each([
    ["example.org/a b", undefined],
    [" example.org/a ", "https://example.org/a"],
    ["http://example.org", "http://example.org/"],
    ["localhost:3000/x", "http://localhost:3000/x"],
    ["127.0.0.1:80", "http://127.0.0.1/"],
    ["[::1]:3000", "http://[::1]:3000/"],
    ["app.localhost", "http://app.localhost/"],
    ["192.168.1.1", "https://192.168.1.1/"],
    ["bücher.example", "https://xn--bcher-kva.example/"],
    ["about:blank", "about:blank"],
    ["weather tomorrow", undefined],
    ["weather", undefined],
    ["", undefined],
    ["file:///etc/passwd", undefined],
    ["javascript:alert(1)", undefined],
    ["chrome://settings", undefined],
    ["mailto:ada@example.org", undefined],
  ])("%j is %s", (text, url) => {
    if (url) expect(typedAddress(text)).toBe(url);
    else expect(() => typedAddress(text)).toThrow(/address/);
  });
});

it("takes only plain links of the web from the page", () => {
  expect(isWebLink("https://example.org/a?b#c")).toBe(true);
  for (const link of [
    "https://ada:pass@example.org/",
    "https://a.test/\n",
    "file:///a",
    `https://a.test/${"a".repeat(33_000)}`,
    5,
  ])
    expect(isWebLink(link)).toBe(false);
});

describe("a downloaded file's name", () => {
  it.each([
    ["note.txt", "note.txt"],
    ["../../.bashrc", "bashrc"],
    ["a\\b\\c.txt", "c.txt"],
    ["invoice\u202efdp.exe", "invoicefdp.exe"],
    ["a:b?.txt ", "a_b_.txt"],
    ["...", "download"],
    [`${"ä".repeat(300)}.pdf`, `${"ä".repeat(98)}.pdf`],
  ])("%j becomes %j", (suggested, name) => expect(safeFileName(suggested)).toBe(name));
});
