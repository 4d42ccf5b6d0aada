/*
 * Drives the probe against a cloud that is started afresh before each test, so real requests run
 * from `initialize` to the closing DELETE. A test first tells the cloud through `cloud.control`
 * how to answer or fail, then runs `probe` and compares the outcome it returns. `cloud.calls`
 * holds what reached the endpoint, which shows what was sent and also what was not. Where the
 * cloud can't produce a case, such as a body without end, the test hands in its own `fetchImpl`.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { type DevCloud, startCloud } from "../../../../tests/support/cloud.ts";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { until } from "../../../../tests/support/until.ts";
import { cloudEntry } from "../../organisation/cloud/cloud.fixture.ts";
import { probeTidewellCloudCatalog } from "./cloud-catalog.ts";
import type { CloudCatalogProbeInput } from "./contracts.ts";
import { probeInput } from "./probe.fixture.ts";

const PATH = "/mcp/agent";
/**
 * Also the order in which `toolIds` is expected, whatever order the catalog has.
 */
const TOOLS = ["search_capabilities", "execute_capability"];
let cloud: DevCloud;

beforeEach(async () => {
  cloud = await startCloud();
});

/**
 * Reads `cloud` only when called, since `beforeEach` assigns a new one for each test.
 */
const probe = (overrides: Partial<CloudCatalogProbeInput> = {}) =>
  probeTidewellCloudCatalog(probeInput(cloud.origin, overrides));
/**
 * Names a call by its RPC method, or by its HTTP method if it carries none, as the closing DELETE
 * does.
 */
const requests = () => cloud.calls.map(({ method, rpc }) => rpc ?? method);
/**
 * An answer with the id `$id` passes the probe's check of ids, while the row with id 7 further
 * down ends in `request_id_mismatch`.
 */
const answer = (result: unknown) => ({ status: 200, body: { jsonrpc: "2.0", id: "$id", result } });
const tools = (...names: string[]) => answer({ tools: names.map((name) => ({ name })) });

it.each(["json", "sse"])("finds the tools with four requests, answered as %s", async (stream) => {
  cloud.control("set", { stream });
  const config = cloudEntry(cloud.origin);
  const headers = { ...config.headers, "X-Configured": "private" };
  // The probe only reports on these variables. The lower-case proxy name counts as configured,
  // while a blank value counts as not set, hence `extraCaConfigured: false` below.
  const env = { https_proxy: "http://proxy.example", NODE_EXTRA_CA_CERTS: " " };
  const found = await probe({ config: { ...config, headers }, env });
  // The spreads only group the fields by line. The reference is `dev-3` because `tools/list` is
  // the third request, and the DELETE after it doesn't replace the reference.
  expect(found).toMatchObject({
    ...{ performed: true, status: "observed", stage: "complete", code: "catalog_observed" },
    ...{ httpStatus: 200, toolIds: TOOLS, totalToolCount: 2, requiredToolsPresent: true },
    ...{ sessionEstablished: true, cleanupAttempted: true, cleanupSucceeded: true, referenceId: "dev-3" },
    ...{ proxyConfigured: true, extraCaConfigured: false, transport: "node-fetch", trustSource: "loopback" },
    ...{ engineRegistrationStatus: "connected", engineEvidenceAgeMs: 5 },
  });
  // The durations differ from run to run, so they are cut off before the comparison.
  expect(found.steps.map((step) => step.replace(/ \d+ms$/, ""))).toEqual([
    "initialize ok 200",
    "initialized_notification ok 202",
    "tools_list ok 200",
    "session_cleanup ok",
  ]);
  expect(requests()).toEqual(["initialize", "notifications/initialized", "tools/list", "DELETE"]);
  // The session id comes with the answer to `initialize`, so the first request can't have it yet.
  // The requests after it, including the DELETE, must carry it.
  expect(cloud.calls[0]?.headers).not.toHaveProperty("mcp-session-id");
  for (const { headers } of cloud.calls) expect(headers).not.toHaveProperty("x-configured");
  for (const { headers } of cloud.calls.slice(1)) {
    expect(headers).toMatchObject({ "mcp-session-id": "dev-session", "mcp-protocol-version": "2025-06-18" });
  }
  // The outcome may say that a proxy is configured, but neither name its host nor show the
  // endpoint's address.
  expect(JSON.stringify(found)).not.toMatch(/tw_mcp|127\.0\.0\.1|proxy\.example/);
});

it("shows of a catalog only whether it holds what the agent needs", async () => {
  const rule = { path: PATH, rpc: "tools/list" };
  // The foreign name counts towards the total of 3 but isn't shown, and the two needed tools stand
  // in reverse order to prove that the result keeps its own.
  cloud.control("fail", { ...rule, ...tools("ghp_0123456789", "execute_capability", "search_capabilities") });
  const found = await probe();
  expect(found).toMatchObject({ status: "observed", toolIds: TOOLS, totalToolCount: 3 });
  expect(JSON.stringify(found)).not.toContain("ghp_");

  // One of two needed tools is not reported as a partial find: `toolIds` stays empty, and only the
  // count of 1 tells that the catalog had an entry.
  cloud.control("fail", { ...rule, ...tools("search_capabilities") });
  expect(await probe()).toMatchObject({
    ...{ status: "failed", stage: "catalog_validation", code: "required_tools_missing", httpStatus: 200 },
    ...{ toolIds: [], totalToolCount: 1, requiredToolsPresent: false, retryable: false },
  });
});

describe("an endpoint that breaks the handshake", () => {
  const json = { "content-type": "application/json" };
  // Takes the body as raw text, so that a row can send broken JSON or a hand-made event stream.
  const text = (body: string, type = "application/json") => ({
    status: 200,
    headers: { "content-type": type },
    body,
  });
  const opened = (headers: object, protocolVersion = "2025-06-18") => ({
    ...answer({ protocolVersion }),
    headers: { ...json, ...headers },
  });
  const event = 'data: {"jsonrpc":"2.0","id":"$id","result":{}}\n\n';
  // A row gives the request to spoil, the spoiled answer, the expected stage and code, and further
  // fields if they matter. Several rows break two rules at once and so fix the order of the
  // checks: 65,536 spaces are too large before they are invalid JSON, an `error` without an id is
  // a `jsonrpc_error` and no mismatch, and a `nextCursor` beside an empty list is refused before
  // the missing tools are noticed.
  it.each<[string, object, string, string, object?]>([
    ["initialize", { status: 403 }, "initialize_http", "forbidden"],
    ["initialize", opened({}, "2024-11-05"), "initialize_protocol", "unsupported_protocol_version"],
    [
      "initialize",
      opened({ "mcp-session-id": "two words" }),
      "initialize_protocol",
      "invalid_session_header",
    ],
    ["notifications/initialized", { status: 503 }, "initialized_notification", "gateway_unavailable"],
    ["tools/list", { status: 404 }, "tools_list_http", "mcp_route_not_found", { httpStatus: 404 }],
    ["tools/list", { status: 429 }, "tools_list_http", "rate_limited", { retryable: true }],
    ["tools/list", { status: 451 }, "tools_list_http", "http_error", { httpStatus: 451 }],
    ["tools/list", { status: 200, body: "a page" }, "tools_list_protocol", "invalid_content_type"],
    ["tools/list", text("{"), "tools_list_protocol", "invalid_json"],
    ["tools/list", text(event + event, "text/event-stream"), "tools_list_protocol", "invalid_json"],
    [
      "tools/list",
      text(`event: other\n${event}`, "text/event-stream"),
      "tools_list_protocol",
      "invalid_json",
    ],
    ["tools/list", text('{"jsonrpc":"1.0"}'), "tools_list_protocol", "invalid_jsonrpc_envelope"],
    [
      "tools/list",
      text('{"jsonrpc":"2.0","id":7,"result":{}}'),
      "tools_list_protocol",
      "request_id_mismatch",
    ],
    ["tools/list", text('{"jsonrpc":"2.0","error":null}'), "tools_list_protocol", "jsonrpc_error"],
    ["tools/list", text(" ".repeat(65_536)), "tools_list_protocol", "response_too_large"],
    ["tools/list", answer({ tools: [], nextCursor: "2" }), "catalog_validation", "pagination_unsupported"],
    ["tools/list", tools(...TOOLS, "search_capabilities"), "catalog_validation", "invalid_catalog"],
    ["tools/list", tools(...TOOLS, "two\nlines"), "catalog_validation", "invalid_catalog"],
    ["tools/list", { reset: true }, "connect", "connection_reset", { httpStatus: null }],
  ])("is told apart: %s %j", async (rpc, rule, stage, code, rest = {}) => {
    cloud.control("fail", { path: PATH, rpc, ...rule });
    const failed = await probe();
    // `rest` comes last and adds what only some rows state. After a reset, `httpStatus` must be
    // null, so the 200 from `initialize` may not linger.
    expect(failed).toMatchObject({ status: "failed", stage, code, toolIds: [], ...rest });
    // An opened session is closed, whatever failed after it.
    expect(failed.cleanupSucceeded).toBe(rpc === "initialize" ? null : true);
    expect(failed.steps.join()).toContain(` failed ${code} `);
  });
});

it("tries again after one refusal of the credential, but only once", async () => {
  // Without `times` the rule spoils one request, so the second `initialize` gets through.
  const refusal = { path: PATH, rpc: "initialize", status: 401 };
  cloud.control("fail", refusal);
  const recovered = await probe();
  expect(recovered.status).toBe("observed");
  expect(recovered.steps[1]).toMatch(/^initialize recovered after transient 401 \d+ms$/);

  // Forgets the calls of the recovered probe, so that the list at the end shows the second probe
  // alone: two attempts, and no DELETE because no session was opened.
  cloud.calls.length = 0;
  cloud.control("fail", { ...refusal, times: 2 });
  expect(await probe()).toMatchObject({
    ...{ stage: "initialize_http", code: "unauthorized", httpStatus: 401, toolsListPerformed: false },
    ...{ sessionEstablished: false, cleanupAttempted: false, cleanupSucceeded: null },
  });
  expect(requests()).toEqual(["initialize", "initialize"]);
});

it("gives the credential to nobody whose certificate does not verify", async () => {
  const secure = await startCloud({ tls: { dir: await temporaryFolder() } });
  expect(await probe({ config: cloudEntry(`${secure.tlsOrigin}`) })).toMatchObject({
    ...{ performed: true, stage: "tls", code: "tls_error", networkCode: "DEPTH_ZERO_SELF_SIGNED_CERT" },
    toolsListPerformed: false,
  });
  // The TLS handshake fails before any HTTP request is written, so the header with the credential
  // never leaves. The probe still counts as performed.
  expect(secure.calls).toEqual([]);
});

it("follows no redirect", async () => {
  // The target lies on the same cloud, so a redirect that was followed would show up as a second
  // call.
  const headers = { location: `${cloud.origin}/elsewhere` };
  cloud.control("fail", { path: PATH, rpc: "initialize", status: 307, headers });
  expect(await probe()).toMatchObject({ code: "redirect_rejected", httpStatus: 307 });
  expect(cloud.calls).toHaveLength(1);
});

it("shows no reference that reads like a credential, and keeps the one before", async () => {
  const headers = { "x-request-id": "token:9" };
  // The third answer's reference is refused, so the one from the second answer, `dev-2`, remains.
  cloud.control("fail", { path: PATH, rpc: "tools/list", ...tools(...TOOLS), headers });
  expect((await probe()).referenceId).toBe("dev-2");
  // Here the endpoint sends back the very text that the entry is made with. As this is the first
  // answer, there is no earlier reference to fall back on, and null remains.
  const echo = { path: PATH, rpc: "initialize", status: 500, headers: { "x-request-id": "opaque" } };
  cloud.control("fail", echo);
  expect((await probe({ config: cloudEntry(cloud.origin, "opaque") })).referenceId).toBeNull();
});

it("ends in time, wherever the endpoint hangs", async () => {
  // Fakes only the two functions that time limits use. The rest stays real, or the requests to the
  // cloud would not move on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  let answers = 0;
  const fetchImpl: typeof fetch = async (...request) => {
    const response = await fetch(...request);
    // Counts an answer once its headers are in, even if its body is still on the way.
    answers += 1;
    return response;
  };
  /** Lets the time pass once the endpoint has answered so many requests, and has got the next one. */
  const endAfter = async (answered: number, sent = answered + 1) => {
    answers = 0;
    cloud.calls.length = 0;
    const ending = probe({ fetchImpl });
    // Time may pass only when the exchange has reached the intended point, otherwise the limit
    // would strike at an earlier stage.
    await until(() => answers === answered && cloud.calls.length === sent);
    // Well beyond the probe's limit, which is 12 seconds at most.
    await vi.advanceTimersByTimeAsync(60_000);
    return ending;
  };
  const rule = { path: PATH, rpc: "tools/list" };
  const timedOut = { status: "failed", code: "timeout", retryable: true, networkCode: null };
  cloud.control("hold", rule);
  expect(await endAfter(2)).toMatchObject({ ...timedOut, stage: "tools_list_request", httpStatus: null });
  cloud.control("fail", { ...rule, stallAfter: 1 });
  // The third answer stalls in its body, so it counts as answered and no fourth request follows: 3
  // answered, 3 sent. Its status is known, unlike in the case before.
  expect(await endAfter(3, 3)).toMatchObject({ ...timedOut, stage: "tools_list_protocol", httpStatus: 200 });
  cloud.control("hold", { path: PATH, method: "DELETE" });
  // Three answers are in and the DELETE hangs as the fourth request. The catalog has been read by
  // then, so a failed cleanup doesn't turn the result into a failure.
  expect(await endAfter(3)).toMatchObject({
    status: "observed",
    cleanupAttempted: true,
    cleanupSucceeded: false,
  });
});

it("ends with its caller, even over a transport that ignores the signal", async () => {
  const caller = new AbortController();
  // With a high-water mark of 0, `pull` runs only when the probe reads the body. By default it
  // would run at once and abort before the probe starts, which would then send nothing. As `pull`
  // delivers no data, the read never ends by itself.
  const body = new ReadableStream({ pull: () => caller.abort() }, { highWaterMark: 0 });
  const headers = { "content-type": "application/json" };
  const hanging = await probe({
    signal: caller.signal,
    fetchImpl: async () => new Response(body, { headers }),
  });
  expect(hanging).toMatchObject({
    status: "failed",
    code: "timeout",
    httpStatus: 200,
    transport: "test-seam",
  });
});

it("reads no answer without end", async () => {
  const chunk = new Uint8Array(10_000);
  // Delivers 10,000 bytes for each read and never closes, so the seventh read passes 65,536 bytes.
  // The probe has to count while it reads, as waiting for the end would hang.
  const body = new ReadableStream({ pull: (stream) => stream.enqueue(chunk) });
  const headers = { "content-type": "text/event-stream" };
  const endless = await probe({ fetchImpl: async () => new Response(body, { headers }) });
  expect(endless.code).toBe("response_too_large");
});

it("has at most sixteen probes on their way", async () => {
  cloud.control("hold", { path: PATH, rpc: "tools/list", times: 0 });
  const running = Array.from({ length: 16 }, () => probe());
  // Once all sixteen are held at `tools/list`, no further request can arrive, so the number of
  // calls taken next stays put unless the seventeenth probe sends something.
  await until(() => requests().filter((rpc) => rpc === "tools/list").length === 16);
  const before = cloud.calls.length;
  expect(await probe()).toMatchObject({ performed: false, code: "probe_busy", retryable: true });
  expect(cloud.calls).toHaveLength(before);
  cloud.control("release");
  for (const { status } of await Promise.all(running)) expect(status).toBe("observed");
  // Succeeds only if the finished probes have given back their places.
  expect((await probe()).status).toBe("observed");
});
