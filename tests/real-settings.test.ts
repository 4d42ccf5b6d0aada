// Tests settings that the real engine refuses. They must not stop anybody's work, and the person must read the reason.
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { readRefusedSettings } from "@tidewell/types/refused-settings.ts";
import { expect, it } from "vitest";
import { startCloud } from "./support/cloud.ts";
import { startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

const provider = (entry: object) => ({ provider: { acme: entry } });
const model = (config: object) => provider({ models: { large: config } });
const server = { type: "local", command: ["node"], enabled: false };

/** Wrong settings for a folder's file, each with the name of the wrong key. */
const IN_A_FOLDER: [settings: object | string, key: string][] = [
  ["{ broken", "Its text"],
  [{ model: 5 }, "model"],
  [{ small_model: null }, "small_model"],
  [{ default_agent: ["a"] }, "default_agent"],
  [{ disabled_providers: "acme" }, "disabled_providers"],
  [{ share: "yes" }, "share"],
  [{ plugin: [5] }, "plugin.0"],
  [{ instructions: ["{file:./missing.md}"] }, "instructions.0"],
  [{ permission: { bash: "never" } }, "permission.bash"],
  [{ permission: { webfetch: { "*": "ask" } } }, "permission.webfetch"],
  [{ agent: { mine: { color: "green" } } }, "agent.mine.color"],
  [{ agent: { mine: { prompt: "{file:./missing.md}" } } }, "agent.mine.prompt"],
  [{ command: { mine: {} } }, "command.mine.template"],
  [{ mcp: { mine: { ...server, command: "node" } } }, "mcp.mine.command"],
  [{ mcp: { mine: { ...server, timeout: "5" } } }, "mcp.mine.timeout"],
  [{ mcp: { mine: { type: "remote" } } }, "mcp.mine.url"],
  [{ lsp: { mine: { command: "serve" } } }, "lsp.mine.command"],
  [{ formatter: 5 }, "formatter"],
  [{ compaction: { auto: "yes" } }, "compaction.auto"],
  [provider({ npm: 5 }), "provider.acme.npm"],
  [provider({ options: { timeout: "long" } }), "provider.acme.options.timeout"],
  [model({ cost: null }), "provider.acme.models.large.cost"],
  [model({ limit: { context: 5 } }), "provider.acme.models.large.limit.output"],
  [model({ status: "old" }), "provider.acme.models.large.status"],
];

/** Wrong settings for a model of an organisation, each with the name of the wrong key. */
const IN_A_MODEL: [config: object, key: string][] = [
  [{ cost: null }, "cost"],
  [{ headers: { a: 5 } }, "headers.a"],
  [{ modalities: { input: ["smell"] } }, "modalities.input.0"],
  [{ release_date: 2026 }, "release_date"],
];

const IN_AN_AGENT = ["color: green", "mode: often", "temperature: warm", "tools: 5"];

const ORGANISATION = "lpr_01hzx3v9k2m4n6p8q0r2s4t6v8";

it("works on without what the engine refuses, names it, and starts again without it", async () => {
  const { env } = await useRealEngine({ providers: [ORGANISATION], hasCatalogue: false });
  const home = await temporaryFolder();
  const [work, other] = [join(home, "work"), join(home, "other")];
  await mkdir(other);
  const options = {
    home,
    args: ["--workspace", work, "--workspace", other],
    env: { ...env, TIDEWELL_GLOBAL_ENGINE_CONFIG: "1", TIDEWELL_APPROVAL_MODE: "auto" },
  };
  const program = await startProgram(options);
  const [first, second] = program.ids.map((id) => `/workspace/${id}`);
  const read = async (path: string, from = program) => (await from.call("GET", path)).body;
  const works = async (from = program) => (await from.call("GET", `${first}/opencode/config`)).status === 200;

  for (const [settings, key] of IN_A_FOLDER) {
    const file = join(other, "opencode.json");
    await writeFile(file, typeof settings === "string" ? settings : JSON.stringify(settings));
    const { items } = await read(`${second}/left-out-settings`);
    expect(items).toMatchObject([{ file, values: [{ key }] }]);
  }
  const entry = { type: "local", command: ["node"], timeout: "5" };
  const added = await program.call("POST", `${second}/mcp`, { body: { name: "mine", config: entry } });
  expect([added.status, added.body.message]).toEqual([400, expect.stringContaining("timeout")]);
  await until(works);
  const patch = async (entry: object) => {
    const body = { provider: { acme: entry } };
    const answer = await program.call("PATCH", "/runtime-config/providers", { as: "host", body });
    return [answer.status, answer.body.reload ?? answer.body.message];
  };
  expect(await patch({ npm: 5 })).toEqual([400, expect.stringContaining("provider.acme.npm must be a text")]);
  expect(await patch({ name: "Acme" })).toEqual([200, "reloaded"]);
  await until(works);
  expect(await patch({ name: "Acme" })).toEqual([200, "skipped"]);

  const cloud = await startCloud();
  const models = IN_A_MODEL.map(([config, key]) => ({ id: key, name: key, config }));
  cloud.state.llmProviders[ORGANISATION].models.push(...models);
  const session = { baseUrl: cloud.origin, token: "dev-session", orgId: "org_dev" };
  await program.call("PUT", "/orvik-session", { as: "host", body: session });
  const sync = async () => {
    const { status } = (await program.call("POST", "/cloud-provider-sync/run", { as: "host", body: {} }))
      .body;
    return status;
  };
  await until(async () => (await sync()) === "noop");
  const { refusedSettings } = await read("/cloud-provider-sync/status");
  expect(refusedSettings).toMatchObject(
    IN_A_MODEL.map(([, key]) => ({ name: "Anthropic", key: `models.${key}.${key}` })),
  );
  const modelsOf = async (from = program) =>
    Object.keys((await read(`${first}/opencode/config`, from)).provider[ORGANISATION]?.models ?? {});
  expect(await modelsOf()).toEqual(["claude-x", "cost"]);

  // A sync without changes must not reload the engine, even if the engine itself has changed its file.
  const engine = async () => JSON.parse(await readFile(join(home, "engine-instances.json"), "utf8")).entries;
  const before = await engine();
  for (let pass = 0; pass < 3; pass++) expect(await sync()).toBe("noop");
  expect([await works(), await engine()]).toEqual([true, before]);

  program.kill("SIGTERM");
  await program.exit;
  const agents = await Promise.all(
    IN_AN_AGENT.map(async (head, index) => {
      const folder = join(home, `agent-${index}`);
      await mkdir(join(folder, ".opencode/agent"), { recursive: true });
      await writeFile(join(folder, ".opencode/agent/mine.md"), `---\n${head}\n---\nHello`);
      return folder;
    }),
  );
  // A single agent with a name that the engine reserves would make all other agents unusable.
  const unusable = [
    join(work, ".opencode/agent/constructor.md"),
    join(home, "config/opencode/agent/constructor.md"),
  ];
  for (const file of unusable) {
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, "Hello");
  }
  const global = join(home, "config/opencode/opencode.jsonc");
  await writeFile(global, (await readFile(global, "utf8")).replace("{", '{ "share": 5,'));
  const args = [work, ...agents].flatMap((folder) => ["--workspace", folder]);
  const restarted = await startProgram({ ...options, args });
  for (const [index, folder] of agents.entries()) {
    const refusal = await read(`/workspace/${restarted.ids[index + 1]}/opencode/config`, restarted);
    expect(readRefusedSettings(refusal)).toMatchObject({
      file: join(folder, ".opencode/agent/mine.md"),
      place: IN_AN_AGENT[index]?.split(":")[0],
    });
  }
  expect([await works(restarted), await modelsOf(restarted)]).toEqual([true, ["claude-x", "cost"]]);
  expect(await read(`${first}/opencode/agent`, restarted)).toContainEqual(
    expect.objectContaining({ name: "tidewell" }),
  );
  // No other setting in the file was wrong.
  const { items } = await read(`${first}/left-out-settings`, restarted);
  expect(items).toMatchObject([
    { file: global, values: [{ key: "share" }] },
    ...unusable.map((file) => ({ file, values: [{ key: "agent.constructor" }] })),
  ]);
});
