import { expect, it } from "vitest";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import { noteInstance } from "../calls/instances.ts";
import {
  clearEngineInstanceReaperForConfig,
  EngineInstanceReaper,
  setEngineInstanceReaperForConfig,
} from "../process/instance-reaper.ts";
import { clearEnginePoolForConfig } from "../process/pool/for-config.ts";
import { createPool, sendJson } from "../proxy/proxy.fixture.ts";
import { probeWorkspaceActivity } from "./activity.ts";
import {
  disposeIdleEngineInstance,
  engineInstanceHasActiveSessions,
  touchEngineWorkspaceInstance,
} from "./idle-instances.ts";
import { startMcpTestServer } from "./mcp/mcp-engine.fixture.ts";

it("asks and disposes of an instance only on the engine that serves", async () => {
  const { config, engine, state, sessions, workspace } = await startMcpTestServer();
  const answer = (path: string, body: unknown, status = 200) =>
    engine.on.set(path, (_request, response) => sendJson(response, body, status));
  const pool = createPool(config, engine);
  const instance = { directory: "/some where", workspaceId: workspace.id, engineBaseUrl: engine.url };
  const elsewhere = { ...instance, engineBaseUrl: "http://127.0.0.1:1" };

  sessions.set("s", { type: "busy" });
  expect(await engineInstanceHasActiveSessions(config, instance)).toBe(true);
  expect(await engineInstanceHasActiveSessions(config, elsewhere)).toBe(false);
  // A question would load the workspace's folder, where nothing can run before that.
  expect((await probeWorkspaceActivity(config, workspace)).verdict).toBe("idle");
  expect(engine.seen("/permission")).toEqual([]);
  noteInstance(engine.url, resolveOpencodeDirectory(workspace));
  // The engine counts once, though the workspace and the pool both name it.
  expect((await probeWorkspaceActivity(config, workspace)).busySessions).toBe(1);

  const reaper = new EngineInstanceReaper({
    engineBaseUrl: () => engine.url,
    activeDirectory: () => null,
    directoryBusy: async () => false,
    dispose: async () => {},
  });
  setEngineInstanceReaperForConfig(config, reaper);
  touchEngineWorkspaceInstance(config, workspace, engine.url);
  // Work on an old engine is no use of the instance on the one that serves.
  touchEngineWorkspaceInstance(config, workspace, elsewhere.engineBaseUrl);
  expect(reaper.snapshot().map(({ engineBaseUrl }) => engineBaseUrl)).toEqual([engine.url]);
  clearEngineInstanceReaperForConfig(config);

  await disposeIdleEngineInstance(config, state, instance);
  expect(engine.seen("/instance/dispose").map(({ query }) => query.get("directory"))).toEqual([
    "/some where",
  ]);
  await expect(disposeIdleEngineInstance(config, state, elsewhere)).rejects.toThrow("unavailable");
  answer("/session/status", [], 200);
  await expect(engineInstanceHasActiveSessions(config, instance)).rejects.toThrow("cannot be read");
  answer("/instance/dispose", {}, 500);
  await expect(disposeIdleEngineInstance(config, state, instance)).rejects.toThrow("status 500");

  clearEnginePoolForConfig(config);
  await pool.disposeAll();
});
