/*
 * Checks the consent route on its own, with a mock in place of the call to the organisation. Each
 * request starts out valid, with the host token and an allowed body, and the cases replace one
 * part at a time. The mock shows whether a request got through, and supplies the failures for the
 * last test.
 */
import { ApiError } from "@tidewell/base/errors.ts";
import { expect, it, vi } from "vitest";
import { registerProviderOAuthRoute } from "./provider-oauth.ts";
import { serveRoutes } from "./routes.fixture.ts";

const start = vi.fn(async () => ({ authorizationUrl: "https://consent.example" }));
const { call, config } = serveRoutes({ corsOrigins: ["https://page.example"] }, (routes) =>
  registerProviderOAuthRoute(routes, start),
);
/**
 * The charset is there on purpose: the route must compare only the media type before the
 * semicolon.
 */
const json = { "Content-Type": "application/json; charset=utf-8" };
/**
 * The default body stands in only for undefined, so a case can still send null.
 */
const request = (headers: Record<string, string>, body: unknown = { orgId: "o" }) =>
  call("POST", "/cloud-provider-sync/providers/ipr_1/oauth/start", {
    headers: { "X-TideWell-Host-Token": config.hostToken, ...headers },
    body,
  });

it.each([
  [{}, undefined],
  [{ Origin: "http://127.0.0.1" }, undefined],
  [{ Origin: "https://page.example" }, undefined],
  [{ Origin: "https://foreign.example" }, "invalid_origin"],
  [{ "Content-Type": "text/plain" }, "invalid_content_type"],
  [{ "X-TideWell-Host-Token": "client-token" }, "unauthorized"],
])("lets a request with %j begin a consent, or says %s", async (headers, code) => {
  // All cases share the mock, so calls from earlier ones would spoil the count below.
  start.mockClear();
  const { status, body } = await request({ ...json, ...headers });
  expect(body).toMatchObject(code ? { code } : { authorizationUrl: "https://consent.example" });
  expect(start).toHaveBeenCalledTimes(status === 200 ? 1 : 0);
});

it.each([null, {}, { orgId: "o", url: "x" }, { orgId: "o", credentialSetId: 1 }])(
  "refuses %j",
  async (body) => {
    expect(await request(json, body)).toMatchObject({ status: 400, body: { code: "invalid_payload" } });
  },
);

it("tells that the organisation has refused, and keeps what is said about the request", async () => {
  for (const [failure, status] of [
    [new Error("orvik_request_failed_404"), 502],
    [new ApiError(401, "no_session", "Sign in first"), 401],
  ] as const) {
    // Applies to the next call only, so each failure meets exactly one request.
    start.mockRejectedValueOnce(failure);
    expect((await request(json)).status).toBe(status);
  }
});
