import { expect, it } from "vitest";
import { sanitizeDiagnosticString, sanitizeDiagnosticValue } from "./diagnostic-text.ts";

it.each([
  ["unable to verify the first certificate", undefined],
  ["GET https://host/mcp answered 500: Unexpected token: }", undefined],
  ["tool tidewell-cloud_* of 2025-06-18 failed", undefined],
  ["The bearer token expired. Provide a bearer token.", undefined],
  ["sent Bearer token-1.a and bearer tokens.b", "sent Bearer [REDACTED] and bearer [REDACTED]"],
  ["sent Authorization: Basic dTpw, got 401", "sent Authorization: Basic [REDACTED], got 401"],
  ["Set-Cookie: a=1; b=2\nnext", "Set-Cookie: [REDACTED]\nnext"],
  ["token eyJhbGciOi.eyJzdWIi.c2ln expired", "token [REDACTED] expired"],
  ["http://host/?access_token=abc&x=1", "http://host/?access_token=[REDACTED]&x=1"],
  ["GET https://me:pass@host/mcp failed", "GET https://[REDACTED]@host/mcp failed"],
  ['{"client_secret": "abc"}', '{"client_secret": "[REDACTED]"}'],
])("blanks credentials and nothing else: %s", (text, expected = text) => {
  expect(sanitizeDiagnosticString(text)).toBe(expected);
});

it("cleans a whole value, names of credentials at any depth included", () => {
  const value = JSON.parse(`{
    "AUTHORIZATION": ["a"], "status": 401, "ok": false, "none": null,
    "steps": [{"Set-Cookie": "a=1", "message": "sent Bearer abc", "__proto__": {"token": {"a": 1}}}]
  }`);
  expect(JSON.stringify(sanitizeDiagnosticValue(value))).toBe(
    '{"AUTHORIZATION":"[REDACTED]","status":401,"ok":false,"none":null,"steps":[{"Set-Cookie":"[REDACTED]",' +
      '"message":"sent Bearer [REDACTED]","__proto__":{"token":"[REDACTED]"}}]}',
  );
});

it("survives a value of any depth", () => {
  let value: unknown = "Bearer abc";
  for (let level = 0; level < 100_000; level++) value = [value];
  expect(JSON.stringify(sanitizeDiagnosticValue(value))).not.toContain("abc");
});
