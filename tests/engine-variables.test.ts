// The user's variables in the environment of an engine, as the desktop app gives them to it.
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { startEmbeddedServer } from "../apps/server/embedded.ts";
import { DEV_ENGINE_BIN } from "../apps/server/engine/process/dev-engine.fixture.ts";
import { EnvService } from "../apps/server/platform/store/env-store.ts";
import { startCloud } from "./support/cloud.ts";
import { readEngines } from "./support/program.ts";
import { call, SERVER_OPTIONS, temporaryFolder } from "./support/server.ts";

async function startServer() {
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
    // A function and not a fixed set, so that an engine started later gets the variables as they
    // are stored by then.
    engineVariables: () => EnvService.readForInjection(),
  });
  // The variables stay in place until the server has stopped, and `finally` resets them even if
  // stopping fails.
  onTestFinished(() => server.stop().finally(() => vi.unstubAllEnvs()));
  const sessions = `${server.url}/workspace/${server.config.workspaces[0]?.id}/opencode/session`;
  const { id } = (await call(sessions, "POST", { body: {} })).body;
  return {
    server,
    home,
    // The agent runs `echo [$NAME]` and its answer shows what the process really holds. Thanks to
    // the brackets a missing variable is visible as `[]`. All questions use the same session,
    // although the engine under it is replaced.
    seenByAgent: async (name: string) => {
      const parts = [{ type: "text", text: `/run echo [$${name}]` }];
      const answer = await call(`${sessions}/${id}/message`, "POST", { body: { parts } });
      return JSON.stringify(answer.body.parts);
    },
  };
}

it("no turn begins in a process with a key that has been changed or removed", async () => {
  const { server, home, seenByAgent } = await startServer();
  await call(`${server.url}/env`, "PUT", { as: "host", body: { key: "SOME_API_KEY", value: "one" } });
  // There is no wait between the change and the message. The server itself has to hold the turn
  // back until a process with the new value is there.
  expect(await seenByAgent("SOME_API_KEY")).toContain("answered: [one]");
  await call(`${server.url}/env/SOME_API_KEY`, "DELETE", { as: "host" });
  expect(await seenByAgent("SOME_API_KEY")).toContain("answered: []");
  // One process from before the key, one with the value "one" and one after the removal. More
  // would mean needless restarts, fewer would mean a turn in a stale process.
  expect(await readEngines(home)).toHaveLength(3);
});

it("no turn begins with an older value of a variable that the organisation has set beside its key", async () => {
  const { server, seenByAgent } = await startServer();
  const cloud = await startCloud();
  const provider = cloud.state.llmProviders.lpr_01hzx3v9k2m4n6p8q0r2s4t6v8;
  const [key, region] = [provider.providerConfig.env[0], "LPR_4T6V8_REGION"];
  // The provider now has two variables: the key that it had before and a region beside it, with a
  // value of its own.
  provider.providerConfig.env = [key, region];
  provider.apiKeys[region] = "north";
  const session = { baseUrl: cloud.origin, token: "dev-session", orgId: "org_dev" };
  await call(`${server.url}/orvik-session`, "PUT", { as: "host", body: session });
  const run = () => call(`${server.url}/cloud-provider-sync/run`, "POST", { as: "host", body: {} });
  await run();
  expect(await seenByAgent(region)).toContain("answered: [north]");
  // Just the value changes, while the names of the variables stay the same. Comparing names
  // wouldn't be enough to notice that the engine is out of date.
  provider.apiKeys[region] = "south";
  await run();
  expect(await seenByAgent(region)).toContain("answered: [south]");
});
