import { expect, it } from "vitest";
import { checkSession } from "./session-check.ts";

const SESSION = { baseUrl: "https://cloud.example", token: "t", orgId: "o" };

it.each([
  ["an untrusted certificate", "DEPTH_ZERO_SELF_SIGNED_CERT", "certificate_untrusted"],
  ["a cloud that is away", "ECONNREFUSED", "unanswered"],
])("tells %s from other trouble", async (_, code, verdict) => {
  const cause = Object.assign(new Error("no connection"), { code });
  const fetchImpl = async () => Promise.reject(new TypeError("fetch failed", { cause }));
  expect(await checkSession(SESSION, new AbortController().signal, fetchImpl)).toBe(verdict);
});
