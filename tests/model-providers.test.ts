// The organisation's model providers in a running engine, with built programs: signed in, rotated, signed out.
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { mkdir, stat, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { cloudEntry } from "../apps/server/organisation/cloud/cloud.fixture.ts";
import { type DevCloud, startCloud } from "./support/cloud.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

const PROVIDER = "lpr_01hzx3v9k2m4n6p8q0r2s4t6v8";
const GATEWAY = "ipr_01hzx3v9k2m4n6p8q0r2s4t6v9";
/**
 * The middle part is made of the last five characters of PROVIDER in capitals: "4t6v8" becomes
 * "4T6V8".
 */
const VARIABLE = "LPR_4T6V8_ANTHROPIC_API_KEY";
const KEY = "sk-org-1";

// The person's own provider and the organisation's stand side by side throughout. The sign-in adds
// the second, a kill without any tidying follows, and the sign-out at the restarted server must
// remove just what the organisation brought.
it("brings the keys into a new engine at once, while a turn ends on the old one, and a killed server still takes back only them", async () => {
  const cloud = await startCloud();
  const program = await startProgram({ env: { TIDEWELL_ENGINE_DRAIN_POLL_MS: "50" } });
  const { call, engines, home } = program;
  const own = { name: "Own", env: ["OWN_API_KEY"], models: { one: {} } };
  await call("PUT", "/env", { as: "host", body: { key: "OWN_API_KEY", value: "sk-user" } });
  await call("PATCH", "/runtime-config/providers", { as: "host", body: { provider: { own } } });
  const before = await engines();
  // The turn has to run before the sign-in, so that the old engine is busy when the keys arrive.
  const turn = await startTurn(program);

  await signIn(program, cloud);
  expect(await run(program)).toEqual({ status: "applied" });
  // The keys come with a new engine, and the old one stays because its turn is still open. Hence
  // there is one more than before, and not the same number.
  expect(await engines()).toHaveLength(before.length + 1);
  expect(await providersOf(program)).toEqual(expect.arrayContaining(["own", PROVIDER]));
  expect(await turn.isBusy()).toBe(true);
  expect(await turn.finish()).toBeUndefined();
  // grep lists the files that have the key in them. It exits with 1 if there are none, and
  // execFileSync then throws, so the key must be stored somewhere outside the engine's folder.
  const holders = execFileSync("grep", ["-rlF", KEY, home, "--exclude-dir=engine"], { encoding: "utf8" });
  const file = holders.trim();
  // A second file would put a line break between two paths, which \S doesn't match. So this also
  // shows that the key is in one file only. The mask then drops the bits of the file type: just
  // the owner may read and write.
  expect(file).toMatch(/^\S+env\.json$/);
  expect((await stat(file)).mode & 0o777).toBe(0o600);

  // The killed server can't note anything on its way out. What belongs to the organisation must be
  // on disk already, or the next one couldn't tell it from the person's own key.
  program.kill("SIGKILL");
  await program.exit;
  const restarted = await startProgram({ home });
  expect(await providersOf(restarted)).toEqual(expect.arrayContaining(["own", PROVIDER]));
  expect((await restarted.call("DELETE", "/orvik-session", { as: "host" })).status).toBe(204);
  const left = await providersOf(restarted);
  expect(left).toContain("own");
  expect(left).not.toContain(PROVIDER);
  const { items } = (await restarted.call("GET", "/env", { as: "host" })).body;
  expect(items.map(({ key }: { key: string }) => key)).toEqual(["OWN_API_KEY"]);
  const removed = (await engineTraffic(restarted)).filter((line) => line.startsWith("DELETE /auth/"));
  // Sorting makes the order of removal irrelevant, and "ipr" comes before "lpr". The list is
  // complete, so the person's provider was not signed out at the engine.
  expect(removed.sort()).toEqual([GATEWAY, PROVIDER].map((id) => `DELETE /auth/${id}`));
});

it("can be left without a workspace, and takes its keys and tools along", async () => {
  const cloud = await startCloud();
  const program = await startProgram({ env: { TIDEWELL_APPROVAL_MODE: "auto" } });
  const { call, ids, home } = program;
  await signIn(program, cloud);
  expect(await run(program)).toEqual({ status: "applied" });
  const entry = { config: cloudEntry(cloud.origin) };
  await call("POST", `/workspace/${ids[0]}/mcp/tidewell-cloud/reconcile`, { body: entry });
  // The workspace is removed first, so the sign-out has none to work through. It still has to
  // reach the engine and clear the stored secrets.
  expect((await call("DELETE", `/workspaces/${ids[0]}`, { as: "host" })).status).toBe(200);
  expect((await call("DELETE", "/orvik-session", { as: "host" })).status).toBe(204);
  expect(await engineTraffic(program)).toContain(`DELETE /auth/${PROVIDER}`);
  const secrets = [KEY, "tw_mcp_at_member"].flatMap((secret) => ["-e", secret]);
  // Here finding nothing is the good result. grep then exits with 1, which spawnSync reports
  // without throwing, as execFileSync would.
  const search = spawnSync("grep", ["-rlF", ...secrets, home, "--exclude-dir=engine"], { encoding: "utf8" });
  expect(search.stdout).toBe("");

  // Opening the folder again must not bring the provider back from anything left behind.
  await call("POST", "/workspaces/local", { as: "host", body: { folderPath: join(home, "work") } });
  expect(await providersOf(program)).not.toContain(PROVIDER);
});

// The server can't replace an engine that it doesn't run, so keys are put into it and it is
// reloaded in place. During a turn the key goes in at once, but the reload waits until the turn
// has ended.
it("gives an engine that somebody else runs its keys before each reload, and reloads it between turns", async () => {
  const cloud = await startCloud();
  const program = await startWithAttachedEngine();
  await signIn(program, cloud);
  expect(await run(program)).toEqual({ status: "applied" });
  // Each call reads all the traffic since the start, so the expected lists grow. The gateway's key
  // is left out, as its id begins with "ipr".
  const changes = async () =>
    (await engineTraffic(program)).filter((line) => /\/auth\/lpr|dispose/.test(line));
  const brought = [`PUT /auth/${PROVIDER}`, "POST /instance/dispose"];
  expect(await changes()).toEqual(brought);

  const turn = await startTurn(program);
  const apiKey = "sk-org-2";
  cloud.control("set", { llmProviders: { [PROVIDER]: { apiKey, apiKeys: { [VARIABLE]: apiKey } } } });
  expect(await run(program)).toEqual({ status: "applied" });
  expect(await run(program)).toEqual({ status: "noop" });
  // The new key has been put, but the second reload is missing as the turn is open. The run before
  // it was a noop, so waiting for the reload doesn't make the same key count as new.
  expect(await changes()).toEqual([...brought, brought[0]]);
  expect(await turn.finish()).toBeUndefined();
  await until(async () => !(await program.call("GET", "/cloud-provider-sync/status")).body.reloadPending);
  expect(await run(program)).toEqual({ status: "noop" });
  // The whole traffic is now put, dispose, put, dispose: one reload for the changed key, and none
  // from the last run.
  expect(await changes()).toEqual([...brought, ...brought]);
});

/**
 * Plays the somebody else: starts an engine of its own and then a program that is told its
 * address. The folders and start.json have to exist before the engine starts, since it runs in one
 * and is pointed at the other.
 */
async function startWithAttachedEngine(): Promise<RunningProgram> {
  const home = await temporaryFolder();
  const engineHome = join(home, "engine");
  await Promise.all([engineHome, join(home, "work")].map((path) => mkdir(path)));
  await writeFile(join(engineHome, "start.json"), "[]");
  const engine = spawn(resolve("tools/dev-engine/opencode"), ["serve", "--port", "0"], {
    cwd: join(home, "work"),
    env: { PATH: process.env.PATH, HOME: home, DEV_ENGINE_DIR: engineHome },
    stdio: ["ignore", "pipe", "ignore"],
  });
  onTestFinished(() => void engine.kill("SIGKILL"));
  let said = "";
  engine.stdout.on("data", (text) => {
    said += text;
  });
  const url = await until(() => /listening on (\S+)\n/.exec(said)?.[1]);
  return startProgram({
    home,
    args: ["--workspace", join(home, "work"), "--opencode-base-url", url],
    env: { TIDEWELL_MANAGE_OPENCODE: "0", TIDEWELL_ENGINE_RELOAD_RETRY_MS: "50" },
  });
}

async function signIn({ call }: RunningProgram, { origin: baseUrl }: DevCloud): Promise<void> {
  const session = { baseUrl, token: "dev-session", orgId: "org_dev" };
  expect((await call("PUT", "/orvik-session", { as: "host", body: session })).status).toBe(204);
}

/**
 * Answers "applied" if the run has brought something new to the engine and "noop" if not, so two
 * runs in a row show whether the first has settled the change.
 */
async function run({ call }: RunningProgram) {
  return (await call("POST", "/cloud-provider-sync/run", { as: "host", body: {} })).body;
}

/**
 * Asks the engine itself, by way of the first workspace, so it tells what the engine has and not
 * what the server has stored.
 */
async function providersOf({ call, ids }: RunningProgram): Promise<string[]> {
  const { all } = (await call("GET", `/workspace/${ids[0]}/opencode/provider`)).body;
  return all.map(({ id }: { id: string }) => id);
}

async function engineTraffic({ engineCalls }: RunningProgram): Promise<string[]> {
  return (await engineCalls()).map(({ method, path }) => `${method} ${path}`);
}

/** Starts a turn. Returns a function that ends it, and returns the answer's error, if there is one. */
async function startTurn({ call, ids }: RunningProgram) {
  const engine = async (method: string, path: string, body?: unknown) =>
    (await call(method, `/workspace/${ids[0]}/opencode${path}`, { body })).body;
  const { id } = await engine("POST", "/session", {});
  // The request returns while the turn goes on. The text makes the engine ask a question, and the
  // turn stays open until finish answers it.
  await engine("POST", `/session/${id}/prompt_async`, { parts: [{ type: "text", text: "/ask Go on?" }] });
  // An empty array counts as true in JavaScript, so the length is checked too. Otherwise the wait
  // would end with no question.
  const [question] = await until(async () => {
    const waiting = await engine("GET", "/question");
    return waiting.length > 0 && waiting;
  });
  return {
    isBusy: async () => id in (await engine("GET", "/session/status")),
    async finish() {
      expect(await engine("POST", `/question/${question.id}/reply`, { answers: [["yes"]] })).toBe(true);
      // The reply only lets the turn go on. Its end shows in the last message, which has either an
      // error or "stop" as its finish; until then the messages are read again.
      const { info } = await until(async () => {
        const last = (await engine("GET", `/session/${id}/message`)).at(-1);
        return (last.info.error || last.info.finish === "stop") && last;
      });
      return info.error;
    },
  };
}
