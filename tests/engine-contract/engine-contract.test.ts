// What we rely on in an engine: each case holds for the real one, and so must hold for the development engine, on which
// most other tests stand. Whatever the development engine is taught of the real one's ways gets a case here.
import { once } from "node:events";
import { join, resolve } from "node:path";
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from "vitest";
import { OTHER_VARIABLES } from "../../apps/server/organisation/providers/provider-variables.ts";
import {
  isCredentialShaped,
  selectPrimaryCredentialEnvName,
} from "../../apps/server/platform/model/credential-name.ts";
import { prepareRealEngine } from "../../tools/quiet-engine/engine.mjs";
import { type Engine, EngineHome } from "../support/engine.ts";
import type { EngineEvent } from "../support/program.ts";
import { SHORT_LIVED } from "../support/real-engine.ts";
import { Scene } from "./contract.fixture.ts";
import { REQUESTS } from "./requests.cases.ts";
import { MATCHED, SETTINGS } from "./settings.cases.ts";
import { PLUGIN, TOOLS } from "./tools.cases.ts";
import { TURNS } from "./turns.cases.ts";

interface Agent {
  name: string;
  permission: { permission: string; pattern: string; action: string }[];
}

const filesOf = (home: string) => ({
  ".config/opencode/opencode.json": { permission: { bash: { "forbidden *": "deny" } } },
  "runtime.json": {
    model: "scripted/demo",
    provider: { modelless: { models: {} } },
    plugin: [join(home, "plugin.mjs")],
    permission: { bash: { runtime: "deny" } },
    agent: {
      careful: {
        mode: "primary",
        permission: { edit: "ask", bash: "ask", glob: "ask", read: { "*utf16*": "ask" } },
      },
      matched: { mode: "primary", permission: { bash: { "*": "deny", ...MATCHED } } },
    },
  },
  "plugin.mjs": PLUGIN,
  // For the second process, as for the members of an organisation that blocks a command.
  "limited.json": {
    plugin: [resolve("dist/opencode-plugins/tidewell-capabilities-knowledge.js")],
    permission: { bash: { blocked: "deny" } },
  },
  "allowing/opencode.json": { permission: "allow", agent: { own: { permission: { bash: "allow" } } } },
  "allowing/.opencode/agent/tools.md": "---\ntools: {bash: true}\n---\n",
  "allowing/.opencode/agent/constructor.md": "",
  "allowing/.opencode/agent/number.md": "---\nname: 5\n---\n",
  "allowing/.opencode/plugin/later.js":
    'export default async () => ({ config: async ({ agent }) => void (agent.late = { permission: "allow" }) });',
  "work/.opencode/commands/hello.md": "---\nname: greet\ndescription: Greets\n---\nGreet $ARGUMENTS.",
  "work/.opencode/skills/pruning/SKILL.md": "---\nname: pruning\ndescription: Prunes\n---\nCut.",
});

describe.each([
  ["the real engine", undefined],
  ["the development engine", resolve("tools/dev-engine/opencode")],
])("%s", (_name, standIn) => {
  let home: EngineHome;
  let start: (settings?: string) => Promise<Engine>;
  let engine: Engine;
  let heard: EngineEvent[];

  beforeAll(async () => {
    const { env, close } = await prepareRealEngine({ providers: ["modelless"], hasCatalogue: false });
    home = await EngineHome.make();
    await home.put(filesOf(home.path));
    const program = standIn ?? String(env.TIDEWELL_OPENCODE_BIN);
    start = (settings = "runtime.json") =>
      home.start(program, { ...env, ...SHORT_LIVED, OPENCODE_CONFIG: join(home.path, settings) });
    engine = await start();
    heard = (await engine.listen("/global/event")).events;
    return close;
  }, 120_000);

  afterAll(() => home.remove());

  async function openScene(): Promise<Scene> {
    // With a title, so that no model is asked for one.
    const { id } = await engine.ask("POST", "/session", { title: "A case" });
    return new Scene(engine, home, id, heard);
  }

  for (const [name, run] of Object.entries({ ...TURNS, ...REQUESTS, ...TOOLS, ...SETTINGS })) {
    test(name, async () => {
      const scene = await openScene();
      onTestFinished(() => engine.ask("POST", `${scene.session}/abort`));
      await run(scene);
    });
  }

  test("two processes share the history, not the turns; a signal ends one at once and stores nothing", async () => {
    const [scene, second] = await Promise.all([openScene(), start("limited.json")]);
    await scene.begin("/talk 60000");
    await scene.hear("message.part.delta");
    expect(await second.ask("GET", "/session/status")).toEqual({});
    engine.child.kill("SIGTERM");
    expect(await once(engine.child, "exit")).toEqual([null, "SIGTERM"]);
    const [, { info, parts }] = await second.ask("GET", `${scene.session}/message`);
    expect([info.time.completed, info.error, parts[1].text]).toEqual([undefined, undefined, ""]);

    // Nothing in a folder undoes what the server's settings forbid, or keeps the agents from working there.
    const agents: Agent[] = await second.ask("GET", `/agent${scene.scope("allowing")}`);
    const names = standIn ? ["own"] : ["own", "tools", "late", "5"];
    expect(agents.map(({ name }) => name)).toEqual(expect.arrayContaining(names));
    for (const { name, permission } of agents) {
      const rules = permission.filter((rule) => ["*", "bash", "?ash"].includes(rule.permission));
      expect(rules.at(-1), name).toEqual({ permission: "?ash", pattern: "blocked", action: "deny" });
    }
  });
});

test("the catalogue's variables are those that an organisation may set, and no setting counts as a key", async () => {
  const { env, close } = await prepareRealEngine({ hasCatalogue: true });
  const home = await EngineHome.make();
  onTestFinished(close);
  onTestFinished(() => home.remove());
  const quiet = { ...env, ...SHORT_LIVED, OPENCODE_CONFIG_CONTENT: "{}" };
  const engine = await home.start(String(env.TIDEWELL_OPENCODE_BIN), quiet);
  const { all }: { all: { env: string[] }[] } = await engine.ask("GET", "/provider");
  const others = all.flatMap((provider) => provider.env).filter((name) => !isCredentialShaped(name));
  expect(new Set([...others, "TIDEWELL_INFERENCE_BASE_URL"])).toEqual(OTHER_VARIABLES);
  const keys = all.flatMap(({ env }) =>
    env.filter((name) => others.includes(name) && selectPrimaryCredentialEnvName(env, [name]) === name),
  );
  expect(keys.sort()).toEqual(["CLARIFAI_PAT", "SNOWFLAKE_CORTEX_PAT", "WATSONX_AI_APIKEY"]);
});
