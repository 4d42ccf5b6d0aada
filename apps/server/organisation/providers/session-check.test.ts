/*
 * Checks how failed requests become verdicts, using fake transports so that no network is needed.
 */
import { expect, it } from "vitest";
import { checkSession } from "./session-check.ts";

const SESSION = { baseUrl: "https://cloud.example", token: "t", orgId: "o" };

it.each([
  ["an untrusted certificate", "DEPTH_ZERO_SELF_SIGNED_CERT", "certificate_untrusted"],
  ["a cloud that is away", "ECONNREFUSED", "unanswered"],
])("tells %s from other trouble", async (_, code, verdict) => {
  // `fetch` reports a plain TypeError and puts the real code on its cause, so the check has to
  // look there.
  const cause = Object.assign(new Error("no connection"), { code });
  const fetchImpl = async () => Promise.reject(new TypeError("fetch failed", { cause }));
  expect(await checkSession(SESSION, new AbortController().signal, fetchImpl)).toBe(verdict);
});

it.each([
  ["the cloud's own refusal", "application/json", "membership_ended"],
  ["a proxy's page that blocks the cloud", "text/html; charset=utf-8", "unanswered"],
])("takes %s for what it is", async (_, type, verdict) => {
  // Status and body are the same in both cases, so only the content type can decide the verdict.
  const fetchImpl = async () => new Response("{}", { status: 403, headers: { "Content-Type": type } });
  expect(await checkSession(SESSION, new AbortController().signal, fetchImpl)).toBe(verdict);
});
