/*
 * Exercises the activity and reload routes through a test server with real requests. The activity
 * test compares what different callers get, while the reload test puts a fake engine behind the
 * server and takes it through success, failure and absence. The steps of the reload test build on
 * each other, as they share one server and one engine.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { startTestServer } from "../../../tests/support/server.ts";
import { FakeEngine, sendJson } from "../engine/proxy/proxy.fixture.ts";

beforeEach(() => {
  vi.stubEnv("TIDEWELL_ENGINE_V2_PREVIEW", "off");
});
afterEach(() => {
  vi.unstubAllEnvs();
});

it("tells the host alone whether work is going on", async () => {
  const { call } = await startTestServer();
  for (const as of ["nobody", "client"] as const) {
    expect(await call("GET", "/runtime/activity", { as })).toMatchObject({
      status: 401,
      body: { code: "unauthorized", message: "Invalid host token" },
    });
  }
  const { headers, body } = await call("GET", "/runtime/activity", { as: "host" });
  expect(headers.get("cache-control")).toBe("no-store");
  // toEqual compares the whole body, so a member added to the answer fails this test until it is
  // listed here.
  expect(body).toEqual({
    ok: true,
    verdict: "idle",
    busySessions: 0,
    waitingRequests: 0,
    connectedClients: 0,
    workspaces: 1,
    checkedAt: expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/),
  });
});

it("reloads the engine for collaborators, and passes on why it could not", async () => {
  const { call, config, id, folder } = await startTestServer();
  const engine = await FakeEngine.start();
  const viewer = await call("POST", "/tokens", { as: "host", body: { scope: "viewer" } });
  const reload = (as = "client") => call("POST", `/workspace/${id}/engine/reload`, { as });
  // Send a first request, which updates the folder and reloads the engine by itself.
  await call("GET", `/workspace/${id}/events`);
  // Set only after the first request, so that the reload which that request causes doesn't reach
  // the fake engine and add to the calls counted below.
  config.opencodeBaseUrl = engine.url;
  expect((await reload(viewer.body.token)).status).toBe(403);
  expect(await reload()).toMatchObject({ status: 200, body: { ok: true } });
  // One entry proves two things: the viewer's refused request never got to the engine, and the
  // collaborator's named the workspace's folder.
  expect(engine.seen("/instance/dispose").map(({ query }) => query.get("directory"))).toEqual([folder]);
  engine.on.set("/instance/dispose", (_request, response) => sendJson(response, {}, 500));
  expect(await reload()).toMatchObject({ status: 502, body: { code: "opencode_reload_failed" } });
  await engine.close();
  expect(await reload()).toMatchObject({ status: 503, body: { code: "opencode_engine_unreachable" } });
});
