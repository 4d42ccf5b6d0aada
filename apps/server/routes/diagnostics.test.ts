/*
 * Sends real HTTP requests to a test server and checks how the agent diagnostics route refuses
 * callers, limits bodies, spaces out and counts runs, and ends slow ones. The limits come from
 * environment variables that the route reads at each request, so a test can change them halfway
 * through. Tests that get as far as a report put a fake engine behind the server. To keep a run in
 * progress, a test sends the start of a body and leaves the server waiting for the rest.
 */
import { once } from "node:events";
import { request as openRequest } from "node:http";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { startTestServer, type TestServer, until } from "../../../tests/support/server.ts";
import { FakeEngine, sendJson } from "../engine/proxy/proxy.fixture.ts";

/**
 * The schema accepts this body as it stands, and one more key makes it invalid, as a case below
 * shows.
 */
const REQUEST = {
  organizationConnectionsProbe: { status: "skipped", code: "signed_out", totalCount: 0, truncated: false },
  organizationConnections: [],
};
const TIMEOUT = "agent_diagnostics_request_timeout";

// Limits set by one test would otherwise hold in the next.
afterEach(() => {
  vi.unstubAllEnvs();
});

/**
 * For example, limit("COOLDOWN_MS", 0) sets TIDEWELL_AGENT_DIAGNOSTICS_COOLDOWN_MS to "0".
 */
const limit = (name: string, value: number | string) =>
  vi.stubEnv(`TIDEWELL_AGENT_DIAGNOSTICS_${name}`, String(value));

const diagnose = (server: TestServer, body: unknown = REQUEST, as?: string, id = server.id) =>
  server.call("POST", `/workspace/${id}/diagnostics/agent-context`, { body, as });

/**
 * The fake engine answers with its default agent and an empty agent list. It closes when the test
 * ends, even if the test fails.
 */
async function startWithEngine() {
  const engine = await FakeEngine.start();
  onTestFinished(engine.close);
  engine.on.set("/config", (_request, response) => sendJson(response, { default_agent: "tidewell" }));
  engine.on.set("/agent", (_request, response) => sendJson(response, []));
  return { engine, server: await startTestServer({ opencodeBaseUrl: engine.url }) };
}

/** Sends only the beginning of a body. */
function beginRequest({ url, id }: TestServer, workspaceId = id, length = 10_000) {
  const path = `/workspace/${workspaceId}/diagnostics/agent-context`;
  // The header promises 10,000 bytes but one is sent, so the server waits for the rest and the run
  // keeps its place. A promised length above 262,144 is refused from the header alone.
  const headers = { authorization: "Bearer client-token", "content-length": length };
  const request = openRequest(url + path, { method: "POST", headers });
  // Destroying the request, or the server closing it, can raise an error event, which would be
  // thrown if nothing listened.
  request.on("error", () => {});
  onTestFinished(() => void request.destroy());
  request.write("{");
  return request;
}

it("answers with a report that nobody keeps, and not again right after it", async () => {
  const { server } = await startWithEngine();
  const { status, headers, body } = await diagnose(server);
  expect([status, body.workspace?.id, headers.get("cache-control")]).toEqual([200, server.id, "no-store"]);
  // No cooldown is set here, so the default of 3000 ms applies and the second attempt comes too
  // early.
  const again = await diagnose(server);
  expect([again.status, again.body.code]).toEqual([429, "agent_diagnostics_rate_limited"]);
  // Attempts are kept by caller and workspace, so a new token may run at once in the same
  // workspace.
  const { token } = (await server.call("POST", "/tokens", { as: "host", body: { scope: "owner" } })).body;
  expect((await diagnose(server, REQUEST, token)).status).toBe(200);
});

it("turns away whom it can't serve, without counting the attempt", async () => {
  const server = await startTestServer();
  const { token } = (await server.call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).body;
  const remote = { name: "r", path: "", preset: "remote", workspaceType: "remote" as const };
  server.config.workspaces.push({ ...remote, id: "ws_remote", remoteType: "opencode" });
  // The remote workspace comes twice on purpose: the cooldown is on, so the second request would
  // get a 429 if the first had been counted.
  const cases: [string | undefined, string, number, string][] = [
    ["nobody", server.id, 401, "unauthorized"],
    [token, server.id, 403, "forbidden"],
    [undefined, "ws_unknown", 404, "workspace_not_found"],
    [undefined, "ws_remote", 400, "agent_diagnostics_workspace_unsupported"],
    [undefined, "ws_remote", 400, "agent_diagnostics_workspace_unsupported"],
    [undefined, server.id, 400, "opencode_unconfigured"],
  ];
  for (const [as, id, status, code] of cases) {
    const answer = await diagnose(server, REQUEST, as, id);
    expect([answer.status, answer.body.code, answer.headers.get("connection")]).toEqual([
      status,
      code,
      "close",
    ]);
  }
});

it("takes no more than a small JSON object, and counts whatever else comes", async () => {
  const { engine, server } = await startWithEngine();
  // A blank value becomes the number 0, which switches the cooldown off, so that the cases can
  // follow each other at once.
  limit("COOLDOWN_MS", "");
  // A stream is sent without a content length, so its 300,000 bytes are only found to be too many
  // while they are read.
  const stream = () => new Blob(["x".repeat(300_000)]).stream();
  // The byte 0xff between two quotes isn't valid UTF-8, so decoding fails before parsing. The
  // string of 262,142 characters and its two quotes make exactly 262,144 bytes: it passes the size
  // limit and is valid JSON, but it isn't the object that the schema wants.
  const cases: [string | Buffer | ReadableStream, number, string][] = [
    ["{", 400, "invalid_json"],
    ["", 400, "invalid_json"],
    [Buffer.from([0x22, 0xff, 0x22]), 400, "invalid_json"],
    [JSON.stringify({ ...REQUEST, extra: 1 }), 400, "invalid_agent_diagnostics_request"],
    [JSON.stringify("x".repeat(256 * 1024 - 2)), 400, "invalid_agent_diagnostics_request"],
    // So long that most of the body is still on its way when the answer comes.
    ["x".repeat(20_000_000), 413, "agent_diagnostics_request_too_large"],
    [stream(), 413, "agent_diagnostics_request_too_large"],
  ];
  for (const [body, status, code] of cases) {
    const response = await fetch(`${server.url}/workspace/${server.id}/diagnostics/agent-context`, {
      method: "POST",
      headers: { authorization: "Bearer client-token" },
      body,
      duplex: "half",
    });
    const answer = JSON.parse(await response.text());
    expect([response.status, answer.code, response.headers.get("connection")]).toEqual([
      status,
      code,
      "close",
    ]);
  }
  // Only one byte is sent, so this 413 can only come from the content-length header.
  const [refused] = await once(beginRequest(server, server.id, 300_000), "response");
  expect(refused.statusCode).toBe(413);
  // A value that isn't a number falls back to 3000 ms. Attempts are recorded even while the
  // cooldown is off, so the ones above now block this one.
  limit("COOLDOWN_MS", "unreadable");
  expect((await diagnose(server)).body.code).toBe("agent_diagnostics_rate_limited");
  // None of these requests got as far as the engine.
  expect(engine.seen("/config")).toEqual([]);
});

it("ends a body that drips in, and lets nobody start a second run meanwhile", async () => {
  const { server } = await startWithEngine();
  limit("COOLDOWN_MS", 0);
  // 150 lies within the accepted range of 50 to 10,000, so it is used as it is.
  limit("BODY_TIMEOUT_MS", 150);
  const request = beginRequest(server);
  const answered = once(request, "response");
  // Both listeners are attached before anything is awaited, as an event that fires earlier would
  // be missed.
  const closed = once(request, "close");
  // A byte comes every 10 ms, so the connection is never idle for long. The request must still
  // end, because the limit covers the whole body.
  const drip = setInterval(() => request.write(" "), 10);
  onTestFinished(() => clearInterval(drip));
  // Until the dripping request has taken its place, this broken body is simply answered with
  // invalid_json, so the test asks again until the answer changes.
  const second = await until(async () => {
    const { body } = await diagnose(server, "{");
    return body.code !== "invalid_json" && body;
  });
  expect(second.code).toBe("agent_diagnostics_in_progress");
  const [response] = await answered;
  const text = Buffer.concat(await response.toArray()).toString();
  expect([response.headers.connection, JSON.parse(text).code]).toEqual(["close", TIMEOUT]);
  // The server closes the connection, as this side would have gone on.
  await closed;
  // The timed-out request has given its place back, so the same caller can run again.
  expect((await diagnose(server)).status).toBe(200);
});

it("serves sixteen at a time", async () => {
  const server = await startTestServer();
  limit("COOLDOWN_MS", 0);
  // The route cuts this down to its maximum of 10,000 ms, which is the time the waiting requests
  // can hold their places.
  limit("BODY_TIMEOUT_MS", 60_000);
  const [workspace] = server.config.workspaces;
  // Sixteen of the ids get a waiting request, and ws_0 is left for the one that must be refused.
  // Each pair of caller and workspace has its own place, so one client can fill them all.
  const ids = Array.from({ length: 17 }, (_, index) => `ws_${index}`);
  if (workspace) server.config.workspaces.push(...ids.map((id) => ({ ...workspace, id })));
  const waiting = ids.slice(1).map((id) => beginRequest(server, id));
  const refused = await until(async () => {
    const { body } = await diagnose(server, "{", undefined, "ws_0");
    return body.code !== "invalid_json" && body;
  });
  expect(refused.code).toBe("agent_diagnostics_busy");
  for (const request of waiting) request.destroy();
  // The server notices the broken connections a little later, so the test asks until a place is
  // free again.
  await until(async () => (await diagnose(server, "{")).body.code === "invalid_json");
});

it("gives up a run whose time is over", async () => {
  const { engine, server } = await startWithEngine();
  // This handler never answers, so the run can only end by its limit of 50 ms.
  engine.on.set("/config", () => {});
  limit("TIMEOUT_MS", 50);
  const { status, body } = await diagnose(server);
  expect([status, body.code]).toEqual([504, "agent_diagnostics_timeout"]);
});
