/*
 * Checks which addresses count as a gateway base and which responses count as a usage-limit
 * answer. The responses are built in memory, and each refused one departs from a recognised answer
 * in a single respect, so a failure points to one condition.
 */
import { GATEWAY_QUOTA_MESSAGE, GATEWAY_USAGE_LIMIT_ERROR_CODE } from "@tidewell/types";
import { describe, expect, it, vi } from "vitest";
import { gatewayBase, isGatewayQuotaResponse } from "./quota.ts";

const BASE = "https://gateway.example/api/v1/providers/ipr_abc";

// Trailing slashes are dropped from the first row's result. `ipr_ABC` and `ipr_` already fail the
// id pattern, while `ipr_other` is well formed but doesn't match the end of the path.
it.each<[string, unknown, string | undefined]>([
  ["ipr_abc", `${BASE}//`, BASE],
  ["ipr_ABC", "https://gateway.example/api/v1/providers/ipr_ABC", undefined],
  ["ipr_", "https://gateway.example/api/v1/providers/ipr_", undefined],
  ["ipr_other", BASE, undefined],
  ["ipr_abc", `${BASE}?a=1`, undefined],
  ["ipr_abc", BASE.replace("//", "//user@"), undefined],
  ["ipr_abc", BASE.replace("https", "ftp"), undefined],
  ["ipr_abc", "not a URL", undefined],
  ["ipr_abc", undefined, undefined],
])("the gateway base of %s at %s is %s", (id, baseURL, base) => {
  expect(gatewayBase(id, baseURL)?.href).toBe(base);
});

describe("a usage-limit answer", () => {
  const error = {
    code: GATEWAY_USAGE_LIMIT_ERROR_CODE,
    source: "tidewell_gateway",
    type: "usage_limit_error",
    message: GATEWAY_QUOTA_MESSAGE,
  };
  const text = JSON.stringify({ error });

  function judge(body: string | ReadableStream | null, { status = 429, path = "/chat", finalUrl = "" } = {}) {
    const response = new Response(body, { status });
    // `url` is a read-only getter on `Response`, so an own property must shadow it to imitate the
    // final address of a fetch.
    Object.defineProperty(response, "url", { value: finalUrl });
    const result = isGatewayQuotaResponse(new URL(BASE), new URL(BASE + path), response);
    return result.then((recognised) => ({ recognised, response }));
  }

  it("is recognised, and stays unread for the caller", async () => {
    // The spaces fill the body exactly to the limit of 16,384, and `JSON.parse` accepts them after
    // the value.
    const { recognised, response } = await judge(text.padEnd(16_384), { finalUrl: `${BASE}/chat` });
    expect(recognised).toBe(true);
    expect((await response.text()).trim()).toBe(text);
  });

  it.each<[string, Parameters<typeof judge>]>([
    ["one byte too long", [text.padEnd(16_385)]],
    ["without a body", [null]],
    ["of another status", [text, { status: 500 }]],
    ["to a request for the base itself", [text, { path: "" }]],
    ["from another origin", [text, { finalUrl: "https://elsewhere.example/" }]],
    ["of another source", [text.replace("tidewell_gateway", "provider")]],
    ["that is no JSON", ["limit"]],
  ])("is not one %s", async (_name, input) => {
    expect((await judge(...input)).recognised).toBe(false);
  });

  it("is not waited for without end", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    try {
      // The stream delivers the complete text but never closes, so only the deadline can end the
      // read.
      const endless = new ReadableStream({
        start: (stream) => stream.enqueue(new TextEncoder().encode(text)),
      });
      const judged = judge(endless);
      // `judge` gets as far as `withDeadline` without awaiting anything, so the timer is pending
      // when the clock moves. An await before that point would set the timer too late, and the
      // test would hang.
      vi.advanceTimersByTime(5000);
      expect((await judged).recognised).toBe(false);
    } finally {
      // Restores the real timers even after a failed expectation, so that later tests don't
      // inherit the fake ones.
      vi.useRealTimers();
    }
  });
});
