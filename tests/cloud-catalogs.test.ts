// What the organisation's cloud offers the agent, through a whole server.
import { expect, it, onTestFinished, vi } from "vitest";
import { DEV_ENGINE_V2_BIN } from "../apps/server/engine/v2/dev-engine.fixture.ts";
import {
  APP_HOST_AUTHORIZATION,
  cloudEntry,
  storeCloudEntry,
} from "../apps/server/organisation/cloud/cloud.fixture.ts";
import { offeredTools } from "./support/agent.ts";
import { startCloud } from "./support/cloud.ts";
import { startProgram } from "./support/program.ts";
import { startTestServer, until } from "./support/server.ts";

// Each step builds on the state that the step before left in the cloud and in the stored entry:
// sign-in, a changed catalogue, a revoked token, a restored token, then sign-out. One session is
// used throughout, so a change must reach a conversation that is already open.
it("the second-generation engine has the organisation's skills at the next prompt, and loses them with the account", async () => {
  // The engine reads the skills in the background when it starts.
  onTestFinished(() => void vi.unstubAllEnvs());
  // The variables are set before the server starts, so that it finds them however early it reads
  // its environment.
  vi.stubEnv("TIDEWELL_ENGINE_V2_PREVIEW", "chat");
  vi.stubEnv("TIDEWELL_OPENCODE2_BIN", DEV_ENGINE_V2_BIN);
  const cloud = await startCloud();
  const { config, id, call } = await startTestServer();
  const engine = (method: string, path: string, body?: unknown) =>
    call(method, `/workspace/${id}/opencode2/api/${path}`, { body });
  // The engine may not answer yet when the server does. Creating the session before a first 200
  // could leave no data.id to read.
  await until(async () => (await engine("GET", "session/active")).status === 200);
  const session = (await engine("POST", "session", {})).body.data.id;
  // The prompt goes first because it is what brings the engine up to date with the cloud; the list
  // is read after it. Sorting makes the comparisons independent of the order in which the engine
  // lists skills.
  const skillsAfterPrompt = async () => {
    const { status, body } = await engine("POST", `session/${session}/prompt`, { text: "hello" });
    expect(status, JSON.stringify(body)).toBe(200);
    return (await engine("GET", "skill")).body.data.map((skill: { name: string }) => skill.name).sort();
  };

  // Nothing polls here: the skills must be there once the prompt after the sign-in has been
  // answered.
  await storeCloudEntry(config, cloudEntry(cloud.origin));
  await expect(skillsAfterPrompt()).resolves.toEqual(["customer-briefing", "release-notes"]);

  const entry = { type: "skill-md", description: "", capability: "skill:new" };
  const added = { ...entry, name: "added", text: "---\nname: added\n---\nNew." };
  // The engine skips the broken skill, so no turn may wait for it.
  const broken = { ...entry, name: "broken", text: "---\nname: [\n---\nNever shown." };
  // The two skills from before stay, so the list grows to three. The front matter of the broken
  // one opens a list that it doesn't close, which isn't valid YAML, and its name must be absent.
  cloud.control("set", { skills: { "skill://added": added, "skill://broken": broken } });
  await expect(skillsAfterPrompt()).resolves.toEqual(["added", "customer-briefing", "release-notes"]);
  // This list isn't sorted, so the checks apply to whichever skill comes first. That is enough, as
  // the three names above all belong to the cloud.
  const shown = (await engine("GET", "skill")).body.data[0];
  expect(shown.id).toMatch(/^tidewell-cloud-/);
  expect(shown).not.toHaveProperty("content");

  // Without the cloud the turn goes ahead, without its skills.
  cloud.control("set", { tokens: { tw_mcp_at_member: "revoked" } });
  // The entry is still stored here, so the empty list comes from the refused token. The helper
  // also expects status 200, which shows that the prompt itself went through.
  await expect(skillsAfterPrompt()).resolves.toEqual([]);
  cloud.control("set", { tokens: { tw_mcp_at_member: "active" } });
  // The same stored entry works again without a new sign-in. Three means the two original skills
  // and "added".
  await expect(skillsAfterPrompt()).resolves.toHaveLength(3);
  // The token is active at this point, so it is the removal of the entry that empties the list.
  await storeCloudEntry(config, null);
  await expect(skillsAfterPrompt()).resolves.toEqual([]);
});

it("tells the agent's plugins what the cloud has, and keeps the switch", async () => {
  const cloud = await startCloud();
  const { config, id, folder, call } = await startTestServer();
  const connect = (path: string) => call("GET", `/experimental/connect/${path}`);
  // The fields that both answers share when there is nothing to offer. For skills, isKnown: false
  // tells "not known" apart from a list that is known to be empty.
  const nothing = { ok: true, schemaVersion: 1, instruction: "" };
  expect((await connect("skills")).body).toEqual({ ...nothing, skills: [], isKnown: false });
  expect((await connect("automations")).body).toEqual({ ...nothing, index: null });

  await storeCloudEntry(config, cloudEntry(cloud.origin));
  const { skills, instruction } = (await connect("skills")).body;
  expect(skills).toHaveLength(2);
  expect(instruction).toContain('capability="skill:skl_briefing"');
  const automations = (await connect("automations")).body;
  expect(automations).toMatchObject({
    index: { total: 1 },
    instruction: expect.stringContaining("<id>aut_1</id>"),
  });
  // The whole answers are searched as text, so a token in a nested field or inside the instruction
  // would be found too.
  expect(JSON.stringify([skills, instruction, automations])).not.toContain("tw_mcp_at");

  // The host is the default sender. A client gets 401 even for a body that the host may send.
  const put = (body: unknown, as = "host") => call("PUT", "/experimental/connect/state", { as, body });
  expect((await put({ connectEnabled: true }, "client")).status).toBe(401);
  // One body that is no object, one with an extra key beside a valid one, and one whose value has
  // the wrong type. The second shows that unknown keys are refused, not ignored.
  for (const body of [null, { connectEnabled: true, other: 1 }, { connectEnabled: "yes" }]) {
    expect(await put(body)).toMatchObject({ status: 400, body: { code: "invalid_payload" } });
  }
  expect((await put({ connectEnabled: true })).body).toMatchObject({ ok: true, connectEnabled: true });
  // The slash at the end makes the path differ from the folder as text, yet it must resolve to the
  // same workspace.
  const byFolder = (await connect(`state?worktree=${encodeURIComponent(`${folder}/`)}`)).body;
  expect(byFolder).toMatchObject({ status: "available", workspace: { resolution: "resolved", id } });
  expect((await connect("state?workspace=other")).body.workspace).toMatchObject({ resolution: "unknown" });
});

it("a connection that an administrator exposes comes and goes as a tool of the agent", async () => {
  const cloud = await startCloud();
  const program = await startProgram({ env: { TIDEWELL_DEV_MODE: "1", TIDEWELL_APPROVAL_MODE: "auto" } });
  const { ids, call } = program;
  const [id] = ids;
  // The same body is sent again until the phase is "ready", so a reconcile must bear repetition.
  // Returning undefined tells until to go on; the answer that ends the wait is the one that is
  // checked.
  const reconcile = async (body: unknown) => {
    // An engine that still loads what it needs for the cloud may answer too late.
    const answer = await until("the agent has the cloud", async () => {
      const tried = await call("POST", `/workspace/${id}/mcp/tidewell-cloud/reconcile`, { body });
      return tried.body.phase === "ready" ? tried : undefined;
    });
    expect(answer.body).toMatchObject({ connectCatalogDiagnostic: "ready" });
    expect(JSON.stringify(answer.body)).not.toContain("tw_mcp_at");
  };
  const exposedTools = async () =>
    (await offeredTools(program)).filter((tool) => tool.startsWith("tidewell-direct-"));
  const expose = (exposeDirectly: boolean) =>
    cloud.control("set", { connections: { conn_1: { exposeDirectly } } });

  // The first reconcile hands over the entry. Those with refresh_catalog carry no config and work
  // with the entry that is already there.
  await reconcile({ config: cloudEntry(cloud.origin), appHostAuthorization: APP_HOST_AUTHORIZATION });
  await expect(exposedTools()).resolves.toEqual([]);
  expose(true);
  await reconcile({ mode: "refresh_catalog" });
  // The callback gives false while no tool is there and then the list itself, which becomes the
  // value of tools.
  const tools = await until(async () => {
    const found = await exposedTools();
    return found.length > 0 && found;
  });
  expect(tools).toContainEqual(expect.stringMatching(/^tidewell-direct-linea-[0-9a-f]{6}_show$/));
  // Withdrawal is checked without polling: once the refresh has answered, the tool must be gone.
  expose(false);
  await reconcile({ mode: "refresh_catalog" });
  await expect(exposedTools()).resolves.toEqual([]);
});
