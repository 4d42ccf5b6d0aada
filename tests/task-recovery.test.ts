// Tasks that a restart of the whole server interrupts, with a real engine process.
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { type EmbeddedServerHandle, startEmbeddedServer } from "../apps/server/embedded.ts";
import { createDevEngineHome, DEV_ENGINE_BIN } from "../apps/server/engine/dev-engine.fixture.ts";

interface EngineCall {
  at: number;
  path: string;
  query: [string, string][];
  body: { parts?: { text: string }[] } | null;
}

test("two of six interrupted tasks go on after a restart, and none that the user had stopped", {
  timeout: 60_000,
}, async () => {
  const engineHome = await createDevEngineHome();
  const folder = await mkdtemp(join(tmpdir(), "task-recovery-"));
  vi.stubEnv("DEV_ENGINE_DIR", engineHome.path);
  vi.stubEnv("TIDEWELL_ENGINE_V2_PREVIEW", "off");
  let server: EmbeddedServerHandle | undefined;
  onTestFinished(async () => {
    await server?.stop();
    vi.unstubAllEnvs();
    await Promise.all([engineHome.remove(), rm(folder, { recursive: true, force: true })]);
  });

  const start = () =>
    startEmbeddedServer({
      workspaces: [folder],
      configPath: join(folder, "state", "server.json"),
      host: "127.0.0.1",
      port: 0,
      token: "client",
      hostToken: "host",
      approvalMode: "auto",
      logRequests: false,
      manageOpencode: true,
      opencodeBin: DEV_ENGINE_BIN,
      resumeInterruptedTasks: true,
    });
  const post = async ({ url, config }: EmbeddedServerHandle, path: string, body: unknown) => {
    const response = await fetch(`${url}/workspace/${config.workspaces[0]?.id}/opencode${path}`, {
      method: "POST",
      headers: { authorization: "Bearer client", "content-type": "application/json" },
      body: JSON.stringify(body),
    });
    expect(response.ok).toBe(true);
    return response;
  };
  const continuations = async () =>
    (await engineHome.log<EngineCall>("calls")).filter(({ body }) =>
      body?.parts?.[0]?.text.startsWith("Continue the interrupted task"),
    );

  server = await start();
  const sessions: string[] = [];
  for (let count = 0; count < 7; count++) {
    const { id } = JSON.parse(await (await post(server, "/session", {})).text());
    await post(server, `/session/${id}/prompt_async`, { parts: [{ type: "text", text: "/slow 60000" }] });
    sessions.push(id);
  }
  const stopped = sessions.pop();
  await post(server, `/session/${stopped}/abort`, {});
  await server.stop();

  server = await start();
  const resumed: EngineCall[] = [];
  while (resumed.length < 2) {
    const next = (await continuations())[resumed.length];
    if (next) {
      resumed.push(next);
      // The development engine is done at once, and that would make room for the others.
      await post(server, "/__dev/session", { id: next.path.split("/")[2], type: "busy" });
    } else await new Promise((resolve) => setTimeout(resolve, 10));
  }
  const [first, second] = resumed;
  expect((second?.at ?? 0) - (first?.at ?? 0)).toBeGreaterThanOrEqual(2000);
  for (const { path, query } of resumed) {
    expect(sessions).toContain(path.split("/")[2]);
    expect(query).toContainEqual(["directory", folder]);
  }
  // Time enough for another look at the sessions that wait.
  await new Promise((resolve) => setTimeout(resolve, 2100));
  expect(await continuations()).toHaveLength(2);
});
