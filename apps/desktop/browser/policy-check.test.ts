/*
 * Runs the policy check against a real HTTP server on the loopback interface, so that the address,
 * headers and body it sends are tested along with its verdicts. The server notes each request in
 * `asked` and replies with whatever `answer` holds at that moment, which a test changes between
 * calls.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, it } from "vitest";
import { createPolicyCheck } from "./policy-check.ts";

let answer = { status: 200, text: "{}" };
const asked: unknown[] = [];
const server = createServer(async (request, response) => {
  const body = Buffer.concat(await request.toArray()).toString();
  asked.push([request.url, request.headers.authorization, JSON.parse(body)]);
  response.writeHead(answer.status).end(answer.text);
});
let baseUrl: string;
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());

/**
 * With `clientToken` null, the check falls back to the owner token, hence "Bearer owner" below.
 */
const info = async () => ({ baseUrl, clientToken: null, ownerToken: "owner" });
const DENIED = "Your organization's policy blocked this browser request.";
const UNKNOWN = "Your organization's policy could not be verified.";

it("asks the server about each request, and takes nothing but a clear yes", async () => {
  const check = createPolicyCheck(info, true);
  await check({ url: "https://a.test/", external: true });
  await check({ url: "https://a.test/", method: "POST", hasUpload: true });
  // Compare before the refusals below, as their requests are added to `asked` too.
  expect(asked).toEqual([
    [
      "/managed-policy/evaluate",
      "Bearer owner",
      { action: "browser_external", input: { url: "https://a.test/", external: true } },
    ],
    [
      "/managed-policy/evaluate",
      "Bearer owner",
      { action: "browser", input: { url: "https://a.test/", method: "POST", hasUpload: true } },
    ],
  ]);
  // Only the first code counts as a denial. The 409 has a code that the check doesn't know, and
  // the last body makes `response.json()` fail; both end as `policy_unavailable`.
  const refusals: [number, string, string][] = [
    [403, '{"code":"organization_policy_denied"}', DENIED],
    [403, '{"code":"policy_unavailable"}', UNKNOWN],
    [409, '{"code":"policy_identity_changed"}', UNKNOWN],
    [500, "no JSON", UNKNOWN],
  ];
  for (const [status, text, message] of refusals) {
    answer = { status, text };
    await expect(check({ url: "https://a.test/" })).rejects.toThrow(message);
  }
});

it("refuses without a server, and asks nobody while nothing is enforced", async () => {
  const none = async () => ({ baseUrl: null, clientToken: null, ownerToken: null });
  await expect(createPolicyCheck(none, true)({ url: "https://a.test/" })).rejects.toMatchObject({
    code: "policy_unavailable",
  });
  // Had the check called this function, its rejection would have come out as a refusal and failed
  // the test.
  await createPolicyCheck(
    () => Promise.reject(new Error("not to be asked")),
    false,
  )({ url: "https://a.test/" });
});
