// The user's variables in the environment of an engine, as the desktop app gives them to it.
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { startEmbeddedServer } from "../apps/server/embedded.ts";
import { DEV_ENGINE_BIN } from "../apps/server/engine/process/dev-engine.fixture.ts";
import { EnvService } from "../apps/server/platform/store/env-store.ts";
import { readEngines } from "./support/program.ts";
import { call, SERVER_OPTIONS, temporaryFolder } from "./support/server.ts";

it("no turn begins in a process with a key that has been changed or removed", async () => {
  const home = await temporaryFolder();
  await writeFile(join(home, "start.json"), "[]");
  vi.stubEnv("DEV_ENGINE_DIR", home);
  vi.stubEnv("TIDEWELL_ENV_STORE", join(home, "env.json"));
  const server = await startEmbeddedServer({
    ...SERVER_OPTIONS,
    configPath: join(home, "server.json"),
    workspaces: [await temporaryFolder()],
    manageOpencode: true,
    opencodeBin: DEV_ENGINE_BIN,
    engineVariables: () => EnvService.readForInjection(),
  });
  onTestFinished(() => server.stop().finally(() => vi.unstubAllEnvs()));
  const sessions = `${server.url}/workspace/${server.config.workspaces[0]?.id}/opencode/session`;
  const { id } = (await call(sessions, "POST", { body: {} })).body;
  const seenByAgent = async () => {
    const parts = [{ type: "text", text: "/run echo [$SOME_API_KEY]" }];
    return JSON.stringify((await call(`${sessions}/${id}/message`, "POST", { body: { parts } })).body.parts);
  };

  await call(`${server.url}/env`, "PUT", { as: "host", body: { key: "SOME_API_KEY", value: "one" } });
  expect(await seenByAgent()).toContain("answered: [one]");
  await call(`${server.url}/env/SOME_API_KEY`, "DELETE", { as: "host" });
  expect(await seenByAgent()).toContain("answered: []");
  expect(await readEngines(home)).toHaveLength(3);
});
