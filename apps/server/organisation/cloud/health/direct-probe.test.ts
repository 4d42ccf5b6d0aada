/*
 * Runs the probe of the cloud's endpoint against a development cloud that is started before each
 * test and told through `control` how to answer. The tests look at both sides: the returned result
 * with its trace and failure, and the calls that the cloud has recorded. Most go straight to the
 * endpoint through `probe`, while one goes through the sharing wrapper and counts requests. The
 * last needs no request and checks how nested errors are flattened.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { type DevCloud, startCloud } from "../../../../../tests/support/cloud.ts";
import { testConfig } from "../../../platform/model/config.fixture.ts";
import { cloudEntry } from "../cloud.fixture.ts";
import { describeTransportError } from "../transport-error.ts";
import {
  readDirectCloudTools,
  readDirectCloudToolsSingleFlight,
  successfulDirectCloudToolsProbe,
  toolsFromDirectCloudTools,
} from "./direct-probe.ts";

const PATH = "/mcp/agent";
const TOOLS = ["search_capabilities", "execute_capability"];
/**
 * Nothing was learned about the tools, so none may be reported as missing.
 */
const UNREACHED = { checked: false, missing: [] };
let cloud: DevCloud;

beforeEach(async () => {
  cloud = await startCloud();
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test, so the
  // shortened timeout doesn't leak into the next one.
  return () => vi.unstubAllEnvs();
});

/**
 * Has to be a function, because `cloud` is assigned only when `beforeEach` has run.
 */
const probe = () => readDirectCloudTools(cloudEntry(cloud.origin));
const requests = () => cloud.calls.map(({ rpc }) => rpc);

it.each(["json", "sse", "noisy"])("finds the tools in an answer of the kind %s", async (stream) => {
  cloud.control("set", { stream });
  const found = await probe();
  expect(found).toMatchObject({ checked: true, present: TOOLS, missing: [] });
  expect(found.trace).toMatchObject({
    endpoint: cloud.origin + PATH,
    protocolVersion: "2025-06-18",
    serverInfo: { name: "dev-cloud", version: "1.0.0" },
    steps: [{ step: "initialize", httpStatus: 200 }, { step: "initialized_notice" }, { step: "tools_list" }],
  });
  expect(successfulDirectCloudToolsProbe(found)).toBe(true);
  // The skipped call in the middle is the `notifications/initialized` notice.
  const [opened, , listed] = cloud.calls;
  // No version has been agreed on when the first request goes out, so only later ones can carry
  // the header.
  expect(opened?.headers).not.toHaveProperty("mcp-protocol-version");
  expect(listed?.headers["mcp-protocol-version"]).toBe("2025-06-18");
});

describe("an endpoint that does not serve", () => {
  const answer = (result: unknown) => ({ status: 200, body: { jsonrpc: "2.0", id: "$id", result } });
  // Each case holds the request that fails, the way it fails, the expected failure and, if it
  // differs from "checked, with all tools missing", the rest of the result.
  const cases: [string, object, object, object?][] = [
    ["initialize", { status: 401 }, { code: "invalid_mcp_token" }],
    ["initialize", { status: 403 }, { code: "wrong_mcp_resource" }],
    ["initialize", { status: 404 }, { code: "cloud_tools_missing", retryable: false }],
    ["tools/list", { status: 502 }, { code: "cloud_tools_missing", retryable: true }],
    ["tools/list", answer({ tools: "none" }), { code: "cloud_tools_missing" }],
    ["tools/list", { status: 200, body: "a page" }, { code: "cloud_tools_missing" }],
    [
      "tools/list",
      answer({ tools: [{ name: TOOLS[0] }] }),
      { code: "cloud_tools_missing" },
      { missing: [TOOLS[1]] },
    ],
    ["initialize", { reset: true }, { code: "probe_unreachable" }, UNREACHED],
    ["tools/list", { status: 200, stallAfter: 1 }, { code: "probe_unreachable" }, UNREACHED],
  ];
  it.each(cases)(
    "is told apart: %s %j",
    async (rpc, rule, failure, rest = { checked: true, missing: TOOLS }) => {
      // Keeps the stalled answer from holding up the test for the normal timeout.
      vi.stubEnv("TIDEWELL_CLOUD_MCP_PROBE_TIMEOUT_MS", "300");
      cloud.control("fail", { path: PATH, rpc, ...rule });
      const found = await probe();
      expect(found).toMatchObject({ ...rest, failure });
      expect(successfulDirectCloudToolsProbe(found)).toBe(false);
      // With only half of the tools, the agent can't do anything.
      expect(toolsFromDirectCloudTools(found).present).toEqual([]);
      // The rule set above is used up by the first probe, so this one succeeds, which also shows
      // that no failure is carried over.
      expect((await probe()).failure).toBeUndefined();
    },
  );
});

it("never quotes the credential, even when the endpoint does", async () => {
  const message = "Bearer tw_mcp_at_member: tw_mcp_at_member is not welcome";
  cloud.control("fail", { path: PATH, status: 403, body: { message } });
  expect(JSON.stringify(await probe())).not.toContain("tw_mcp_at_member");
});

it("asks once for all who ask the same at a time", async () => {
  const serverConfig = testConfig();
  // All calls share one `serverConfig`, so only the workspace and the revision can make their keys
  // differ.
  const ask = (id: string, desiredRevision = "1") =>
    readDirectCloudToolsSingleFlight({
      serverConfig,
      workspace: { id },
      directory: "/w",
      desiredConfig: cloudEntry(cloud.origin),
      desiredRevision,
    });
  await Promise.all(Array.from({ length: 6 }, () => ask("w")));
  expect(requests()).toEqual(["initialize", "notifications/initialized", "tools/list"]);
  await Promise.all([ask("w"), ask("other"), ask("w", "2")]);
  // The first round made 3 requests. The second has three different keys, and the finished flight
  // of "w" is not reused, so 3 × 3 more make 12.
  expect(requests()).toHaveLength(12);
});

it("tells the causes of a transport failure, the nearest first", () => {
  const root = Object.assign(new Error("unable to verify"), { code: "UNABLE_TO_VERIFY_LEAF_SIGNATURE" });
  const failure = new TypeError("fetch failed", { cause: new Error("tls", { cause: root }) });
  expect(describeTransportError(failure)).toEqual({
    message: "fetch failed",
    name: "TypeError",
    causes: [{ message: "tls" }, { message: "unable to verify", code: "UNABLE_TO_VERIFY_LEAF_SIGNATURE" }],
  });
  expect(describeTransportError(undefined)).toEqual({ message: "unknown transport error" });
});
