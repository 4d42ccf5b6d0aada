/*
 * Checks the way from a query value to the finished policy text. Each case goes through the parser
 * and then the builder, and the result is compared with the fully closed policy or with that
 * policy after one directive is replaced.
 */
import { expect, test } from "vitest";
import { buildMcpAppSandboxCsp, parseMcpAppSandboxCsp } from "./sandbox.ts";

const CLOSED =
  "default-src 'none'; script-src 'self' 'unsafe-inline'; style-src 'self' 'unsafe-inline'; connect-src 'none'; " +
  "img-src 'self' data: blob:; font-src 'self' data:; media-src 'self' blob:; frame-src 'self'; base-uri 'self'; " +
  "worker-src 'self' blob:; object-src 'none'; form-action 'none'";
const A = "https://a.example";

/**
 * Text goes in unchanged, so that broken JSON can be tried too. Other values are encoded first.
 */
const policyFor = (csp: unknown) =>
  buildMcpAppSandboxCsp(parseMcpAppSandboxCsp(typeof csp === "string" ? csp : JSON.stringify(csp)));

test("whatever is no sound origin leaves the policy closed", () => {
  const bad = [
    `${A}/`,
    `${A}/p`,
    "https://u@a.example",
    "https://A.example",
    `${A}:443`,
    ` ${A}`,
    "wss://a.example",
  ];
  const injected = [`${A};script-src`, "https://a'b.example", `${A}\n`, 7, null];
  // The last value is valid JSON with a good origin, padded with spaces to one character over the
  // limit of 8192. Only its length rules it out.
  const values = [
    ...["", "{", "null", "7", [A], { connectDomains: A }, { connectDomains: [...bad, ...injected] }],
    JSON.stringify({ connectDomains: [A] }).padEnd(8193),
  ];
  for (const value of values) expect([value, policyFor(value)]).toEqual([value, CLOSED]);
  expect(buildMcpAppSandboxCsp(parseMcpAppSandboxCsp(null))).toBe(CLOSED);
});

test("each list opens its own directives, and no more than sixteen origins of it", () => {
  // "no" is dropped before the list is cut, so it takes none of the sixteen places: origins 0 to
  // 15 stay.
  const many = Array.from({ length: 20 }, (_, index) => `https://${index}.example`);
  expect(policyFor({ connectDomains: ["no", ...many] })).toBe(
    CLOSED.replace("connect-src 'none'", `connect-src ${many.slice(0, 16).join(" ")}`),
  );
  expect(policyFor({ frameDomains: [A] })).toBe(CLOSED.replace("frame-src 'self'", `frame-src 'self' ${A}`));
  // Here the origins replace 'self', while `frame-src` keeps it. Duplicates stay.
  expect(policyFor({ baseUriDomains: [A, A] })).toBe(CLOSED.replace("base-uri 'self'", `base-uri ${A} ${A}`));
  const opened = policyFor({ resourceDomains: ["http://b.example"] }).split("; ");
  expect(
    opened.filter((each) => each.endsWith(" http://b.example")).map((each) => each.split(" ")[0]),
  ).toEqual(["script-src", "style-src", "img-src", "font-src", "media-src", "worker-src"]);
});
