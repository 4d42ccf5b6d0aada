import { beforeEach, expect, it } from "vitest";
import { sendJson } from "../proxy/proxy.fixture.ts";
import {
  describeRuntimeActivity,
  engineHasActiveSessions,
  probeWorkspaceActivity,
  requireWorkspaceRunModeIdle,
} from "./activity.ts";
import { type McpTestServer, startMcpTestServer } from "./mcp/mcp-engine.fixture.ts";

let server: McpTestServer;
beforeEach(async () => {
  server = await startMcpTestServer();
  answer("/permission", []);
  answer("/question", []);
});

const answer = (path: string, body: unknown, status = 200) =>
  server.engine.on.set(path, (_request, response) => sendJson(response, body, status));
const probe = () => probeWorkspaceActivity(server.config, server.workspace);

const IDLE = { verdict: "idle", busySessions: 0, waitingRequests: 0, unknownReason: null };

it("counts sessions at work and requests that wait for the user", async () => {
  server.sessions.set("idle", { type: "idle" });
  expect(await probe()).toEqual(IDLE);
  server.sessions.set("busy", { type: "busy" }).set("retry", { type: "retry" });
  answer("/question", [{ id: "que" }]);
  answer("/permission", {}, 503);
  expect(await probe()).toEqual({
    verdict: "busy",
    busySessions: 2,
    waitingRequests: 1,
    unknownReason: "unreachable",
  });
  await expect(requireWorkspaceRunModeIdle(server.config, server.workspace)).rejects.toMatchObject({
    code: "workspace_run_mode_busy",
  });
  expect(await describeRuntimeActivity(server.config)).toMatchObject({
    ok: true,
    verdict: "busy",
    connectedClients: 0,
    workspaces: 1,
  });
});

it.each([
  ["/session/status", [], 200, "unreadable"],
  ["/session/status", { a: "busy" }, 200, "unreadable"],
  ["/permission", {}, 200, "unreadable"],
  ["/question", [], 503, "unreachable"],
])("takes nothing for idle that it cannot read: %s %j %i", async (path, body, status, unknownReason) => {
  answer(path, body, status);
  expect(await probe()).toMatchObject({ verdict: "unknown", unknownReason });
  await expect(requireWorkspaceRunModeIdle(server.config, server.workspace)).rejects.toMatchObject({
    status: 409,
    code: "workspace_run_mode_activity_unknown",
  });
  expect(await engineHasActiveSessions(server.config, server.workspace)).toBe(path === "/session/status");
});

it("finds a workspace without an engine idle, and a silent engine busy", async () => {
  await server.engine.close();
  expect(await engineHasActiveSessions(server.config, server.workspace)).toBe(true);
  delete server.config.opencodeBaseUrl;
  expect(await probe()).toEqual(IDLE);
});
