/*
 * Checks how leases are bound, expire, make room for others and permit a refresh, using a clock
 * that moves only when a test sets it. `bind` launches the same page each time, and its arguments
 * vary the server, the place and the tool. Leases are kept per config object, so a test that
 * counts them passes one config to all its calls.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testConfig } from "../../platform/model/config.fixture.ts";
import type { McpAppLaunchContext } from "./host.ts";
import {
  bindLaunch,
  LAUNCH_TTL_MS,
  liveLaunches,
  MAX_LIVE_LAUNCHES,
  mcpAppResourceDigest,
  releaseMcpAppLaunch,
} from "./leases.ts";

const csp = { connectDomains: [], resourceDomains: [], frameDomains: [], baseUriDomains: [] };
const page = {
  serverName: "apps",
  toolName: "show",
  resourceUri: "ui://a",
  html: "",
  csp,
  prefersBorder: true,
};
const reads = { name: "show", annotations: { readOnlyHint: true } };

beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterEach(() => void vi.useRealTimers());

/**
 * The defaults describe a launch that may be refreshed: a dashboard view, not read-only, of a tool
 * that only reads.
 */
function bind(serverConfig = testConfig(), context: Partial<McpAppLaunchContext> = {}, tool: object = reads) {
  const input = { serverConfig, workspaceId: "ws", workspaceRoot: "/ws" };
  const whole = { sessionId: null, readOnly: false, ...context };
  return bindLaunch({ ...input, context: whole }, page, "fingerprint", { name: "show", ...tool });
}

test("a lease lives half an hour, for its own server and workspace only", () => {
  const config = testConfig();
  const { launchId = "", refresh } = bind(config);
  expect(refresh).toEqual({
    resourceDigest: mcpAppResourceDigest(page),
    expiresAt: Date.now() + LAUNCH_TTL_MS,
  });
  // A copy with equal content has no leases, as the state belongs to the config object itself.
  expect(liveLaunches({ ...config }).size).toBe(0);
  expect(releaseMcpAppLaunch(config, "other", launchId)).toBe(false);
  vi.setSystemTime(Date.now() + LAUNCH_TTL_MS - 1);
  // The lease is still live one millisecond before `expiresAt` and gone exactly at it. Its
  // presence here also shows that the release for the other workspace removed nothing.
  expect(liveLaunches(config).has(launchId)).toBe(true);
  vi.setSystemTime(Date.now() + 1);
  expect(liveLaunches(config).has(launchId)).toBe(false);
});

test("the oldest lease makes room for a new one", () => {
  const config = testConfig();
  const ids = Array.from({ length: MAX_LIVE_LAUNCHES + 1 }, () => bind(config).launchId);
  // The 257th launch removes the first, and the map keeps the others in the order of their launch.
  expect([...liveLaunches(config).keys()]).toEqual(ids.slice(1));
});

test("only a dashboard's page of a tool that reads may be refreshed", () => {
  // Each case breaks one condition: it has a conversation, lacks the read-only hint, is also
  // marked destructive, or is visible to the model only.
  const cases: [Partial<McpAppLaunchContext>, object][] = [
    [{ sessionId: "s" }, reads],
    [{}, {}],
    [{}, { annotations: { readOnlyHint: true, destructiveHint: true } }],
    [{}, { ...reads, _meta: { ui: { visibility: ["model"] } } }],
  ];
  for (const [context, tool] of cases) {
    const { launchId, refresh } = bind(testConfig(), context, tool);
    // The page still gets a lease and may act; only the refresh is withheld.
    expect([launchId, refresh]).toEqual([expect.any(String), undefined]);
  }
});

test("the digest tells documents apart, not their spelling", () => {
  const digest = (connectDomains: string[], prefersBorder = true) =>
    mcpAppResourceDigest({ html: "", csp: { ...csp, connectDomains }, prefersBorder });
  expect(digest(["https://b", "https://a"])).toBe(digest(["https://a", "https://b"]));
  // Three different digests show that both the origins and the border count.
  expect(new Set([digest([]), digest(["https://a"]), digest([], false)]).size).toBe(3);
});
