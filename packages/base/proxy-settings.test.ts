/*
 * Runs proxyFor on tables of addresses and environments. The first table varies the variables that
 * name a proxy, the second keeps HTTPS_PROXY set and varies the exceptions. Each row passes its
 * own environment in place of process.env.
 */
import { expect, test } from "vitest";
import { proxyFor } from "./proxy-settings.ts";

const PROXY = "http://proxy.example:3128";

// An https address falls back to HTTP_PROXY, but an http one doesn't use HTTPS_PROXY. The host
// 127.0.0.1.example only begins like a loopback address, so it gets the proxy.
test.each([
  ["https://a.example/", { HTTPS_PROXY: PROXY }, PROXY],
  ["https://a.example/", { HTTP_PROXY: PROXY }, PROXY],
  ["http://a.example/", { HTTPS_PROXY: PROXY }, undefined],
  ["https://a.example/", { https_proxy: "proxy.example:3128" }, PROXY],
  ["https://a.example/", { https_proxy: "http://" }, undefined],
  ["https://localhost:8791/", { https_proxy: PROXY }, undefined],
  ["http://[::1]:8791/", { http_proxy: PROXY }, undefined],
  ["http://[::]:8791/", { http_proxy: PROXY }, undefined],
  ["http://127.0.1.1:8791/", { http_proxy: PROXY }, undefined],
  ["http://127.0.0.1.example/", { http_proxy: PROXY }, PROXY],
])("for %s with %j", (url, env, proxy) => {
  expect(proxyFor(new URL(url), env)?.origin).toBe(proxy);
});

// Port 443 matches an https address that shows no port, but 8443 doesn't. A prefix of 80 exceeds
// the 32 bits of IPv4, so that range covers nothing.
test.each([
  ["*", "a.example", true],
  ["b.example, a.example", "a.example", true],
  ["example", "a.example", true],
  [".a.example", "x.a.example", true],
  ["*.a.example", "x.a.example", true],
  ["a.example", "nota.example", false],
  ["a.example:8443", "a.example:8443", true],
  ["a.example:443", "a.example", true],
  ["a.example:8443", "a.example", false],
  ["10.0.0.0/8", "10.1.2.3", true],
  ["10.0.0.0/8", "11.1.2.3", false],
  ["10.0.0.0/80", "10.1.2.3", false],
  ["fd00::/8", "[fd12::1]", true],
  ["FD12:0::1", "[fd12::1]", true],
  ["10.1.2.3", "10.1.2.3:8787", true],
  [" , .", "a.example", false],
])("exceptions %j and %s", (exceptions, host, isExcepted) => {
  const env = { HTTPS_PROXY: PROXY, NO_PROXY: exceptions };
  expect(proxyFor(new URL(`https://${host}/`), env) === undefined).toBe(isExcepted);
});
