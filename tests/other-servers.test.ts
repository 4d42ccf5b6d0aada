// Tests several servers of one user: two share their files, one has a folder of its own, and each has an engine. A
// choice made at one of them must soon hold at all, and in their engines. For a long run: OTHER_SERVERS_ROUNDS=120
// OTHER_SERVERS_SEED=7.
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { expect, test } from "vitest";
import { workspaceIdForPath } from "../apps/server/platform/model/workspace-records.ts";
import { connectedServers } from "./support/agent.ts";
import { type DevCloud, startCloud } from "./support/cloud.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { temporaryFolder, until } from "./support/server.ts";

/**
 * With 12 rounds, the first six make each change once and the other six are random. The test's
 * timeout grows along: 900,000 + 12 × 30,000 ms is 21 minutes.
 */
const rounds = Number(process.env.OTHER_SERVERS_ROUNDS ?? 12);
const seed = Number(process.env.OTHER_SERVERS_SEED ?? 3);

/**
 * The provider names OWN_API_KEY as its key, the same one that the `key` change sets and deletes.
 * The two changes are independent, so the provider can be there without its key.
 */
const OWN = { id: "own", name: "Own", env: ["OWN_API_KEY"], models: { m: {} } };
const ORGANISATIONS = { id: "lpr_01hzx3v9k2m4n6p8q0r2s4t6v8", model: "claude-x" };
/**
 * Listed in sorted order, and before OWN_API_KEY, because `look` sorts the names it finds and the
 * comparison is exact.
 */
const LENT_KEYS = ["IPR_01HZX3V9K2M4N6P8Q0R2S4T6V9_API_KEY", "LPR_4T6V8_ANTHROPIC_API_KEY"];
const AS_HOST = { as: "host" } as const;

/** The present choices of the person, whichever server got them. */
interface Decided {
  /**
   * This and `hasKey` hold for the servers of both folders, while the fields of Folder hold only
   * for the servers that share that folder's file.
   */
  runsEverything: boolean;
  hasKey: boolean;
  folders: Folder[];
}

/** The choices for the settings in one folder. */
interface Folder {
  /**
   * These run on the same config file. A killed server is replaced at its own index, so labels
   * such as `0.1` keep their meaning.
   */
  servers: RunningProgram[];
  hasProvider: boolean;
  hasMcp: boolean;
  isSignedIn: boolean;
  /**
   * How many workspaces the servers of this folder must list.
   */
  workspaces: number;
}

test("what is decided at one server holds at the others and in their engines", {
  timeout: 900_000 + rounds * 30_000,
}, async () => {
  const cloud = await startCloud();
  const home = await temporaryFolder();
  const work = join(home, "work");
  const extra = join(home, "extra");
  for (const path of [work, extra]) await mkdir(path);
  // The index is the number of the folder. Only the first file is written here; the server of the
  // second gets its workspace by argument instead.
  const configs = [join(home, "server.json"), join(home, "elsewhere/server.json")];
  await writeFile(configs[0] ?? "", JSON.stringify({ workspaces: [{ path: work }, { path: extra }] }));
  const env = { TIDEWELL_APPROVAL_MODE: "auto", TIDEWELL_ENGINE_DRAIN_POLL_MS: "50" };
  // Used for the first start and for restarts alike, so a restarted server finds what its
  // predecessor left in the file.
  const start = async (folder: number) => {
    const args = ["--config", configs[folder] ?? "", ...(folder > 0 ? ["--workspace", work] : [])];
    // Compute the id, as the order of the workspaces changes.
    return { ...(await startProgram({ home, args, env })), ids: [workspaceIdForPath(work)] };
  };
  const settings = { hasProvider: false, hasMcp: false, isSignedIn: false };
  const decided: Decided = {
    runsEverything: false,
    hasKey: false,
    folders: [
      { ...settings, servers: [await start(0), await start(0)], workspaces: 2 },
      { ...settings, servers: [await start(1)], workspaces: 1 },
    ],
  };
  // Every random choice draws from this one sequence, so a seed repeats the same changes and
  // kills. An additional draw anywhere shifts all that follow.
  const random = seeded(seed);
  // The numbers stay below 1, so the index stays in range: 0.5 with three entries gives 1. The
  // list must not be empty.
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)] as T;
  // Sets the mode explicitly, so that the servers begin with what `decided` says.
  await setMode(decided, pick(decided.folders[0]?.servers ?? []));

  for (let round = 0; round < rounds; round += 1) {
    // Make each kind of change once, then random ones.
    const next = Object.entries(CHANGES)[round];
    // The first rounds use the folder with two servers, since the workspace change does nothing in
    // the other one. Once the changes have had their turn, `next` is undefined and the choice is
    // random.
    const folder = (next && decided.folders[0]) ?? pick(decided.folders);
    const server = pick(folder.servers);
    // Note the index now, as the entry is replaced if this server is killed.
    const place = folder.servers.indexOf(server);
    const [what, change] = next ?? pick(Object.entries(CHANGES));
    const label = `round ${round}: ${what} at ${decided.folders.indexOf(folder)}.${place}`;
    await change({ decided, folder, server, cloud, extra });
    // In about one round of five, kill the very server that took the change. SIGKILL leaves it no
    // time to save, so what it has answered for must already be stored where the others and its
    // successor find it.
    if (random() < 0.2) {
      server.kill("SIGKILL");
      await server.exit;
      folder.servers[place] = await start(decided.folders.indexOf(folder));
      // Sign in again, as the desktop app does after a start.
      if (folder.isSignedIn) await signIn(folder, cloud);
    }
    const begin = performance.now();
    for (const [index, one] of decided.folders.entries()) {
      for (const [at, each] of one.servers.entries()) {
        const wanted = expected(decided, one);
        // Kept outside the callback, so that after a timeout the assertion can show how the last
        // state differs from the wanted one.
        let found: unknown;
        await until(`${label}, seen at ${index}.${at}`, async () => {
          found = await look(each);
          return isDeepStrictEqual(found, wanted);
        }).catch((error) => expect(found, error.message).toEqual(wanted));
      }
    }
    if (process.env.OTHER_SERVERS_ROUNDS) console.log(label, Math.round(performance.now() - begin));
  }
});

/**
 * Makes a server behave like the desktop app's: it keeps the run mode in one file for all workspaces, and removes the
 * files in folders.
 */
const AS_APP = { TIDEWELL_GLOBAL_ENGINE_CONFIG: "1" };

test("the desktop app's run mode and that of a server beside it are one", async () => {
  const home = await temporaryFolder();
  const env = { TIDEWELL_APPROVAL_MODE: "auto", TIDEWELL_ENGINE_DRAIN_POLL_MS: "50" };
  const plain = await startProgram({ home, env });
  const app = await startProgram({ home, env: { ...env, ...AS_APP } });
  // Each server turns the mode on once and off once, so both directions are tried from both sides.
  for (const [server, runsEverything] of [
    [plain, true],
    [app, false],
    [app, true],
    [plain, false],
  ] as const) {
    await setMode({ runsEverything }, server);
    // The request went to one server, but the answer is awaited at both.
    for (const each of [plain, app]) await runsShells(each, runsEverything ? "allow" : "ask");
  }
});

test("a run mode that the desktop app's person has not agreed to holds at no server", async () => {
  const home = await temporaryFolder();
  await mkdir(join(home, "config/opencode"), { recursive: true });
  // This setting is there before either server starts, and it must win over the mode chosen below.
  await writeFile(join(home, "config/opencode/opencode.jsonc"), '{"permission":"ask"}');
  const plain = await startProgram({ home, env: { TIDEWELL_APPROVAL_MODE: "auto" } });
  const app = await startProgram({ home, env: AS_APP });
  // Stop the app for a moment, so that the other engine reads the mode before the app removes the file.
  app.kill("SIGSTOP");
  await setMode({ runsEverything: true }, plain);
  await runsShells(plain, "ask");
  app.kill("SIGCONT");
  // The app takes over the folder's file with the next request for it.
  expect((await app.call("GET", `/workspace/${app.ids[0]}/permissions/effective`)).status).toBe(200);
  for (const each of [plain, app]) await runsShells(each, "ask");
});

function runsShells({ call, ids }: RunningProgram, wanted: "allow" | "ask"): Promise<unknown> {
  // Polls, because an engine may take up a new mode some time after the request was answered.
  // Missing rows count as not there yet.
  return until(`shells: ${wanted}`, async () => {
    const { rows } = (await call("GET", `/workspace/${ids[0]}/permissions/effective`)).body;
    return rows?.[0]?.action === wanted;
  });
}

interface Situation {
  /**
   * The same object that `expected` reads, so a change must record its outcome here as well as ask
   * the server for it.
   */
  decided: Decided;
  folder: Folder;
  server: RunningProgram;
  cloud: DevCloud;
  extra: string;
}

/**
 * Each change flips the record and then asks one server to follow; a refused request ends the
 * test, so the two can't drift apart unnoticed. As they are switches, they can be repeated in any
 * order. The order of the entries is that of the first rounds.
 */
const CHANGES: Record<string, (situation: Situation) => Promise<unknown>> = {
  async mode({ decided, server }) {
    decided.runsEverything = !decided.runsEverything;
    await setMode(decided, server);
  },
  async key({ decided, server }) {
    decided.hasKey = !decided.hasKey;
    const body = { key: "OWN_API_KEY", value: "sk-own" };
    if (decided.hasKey) await succeed(server.call("PUT", "/env", { ...AS_HOST, body }));
    else await succeed(server.call("DELETE", "/env/OWN_API_KEY", AS_HOST));
  },
  async provider({ folder, server }) {
    folder.hasProvider = !folder.hasProvider;
    // Null in the patch takes the provider out; leaving the name away would not say so.
    const body = { provider: { own: folder.hasProvider ? OWN : null } };
    await succeed(server.call("PATCH", "/runtime-config/providers", { ...AS_HOST, body }));
  },
  async mcp({ folder, server, cloud }) {
    folder.hasMcp = !folder.hasMcp;
    const path = `/workspace/${server.ids[0]}/mcp`;
    const body = { name: "open", config: { type: "remote", url: `${cloud.origin}/open/mcp` } };
    if (folder.hasMcp) await succeed(server.call("POST", path, { body }));
    else await succeed(server.call("DELETE", `${path}/open`));
  },
  async session({ folder, server, cloud }) {
    folder.isSignedIn = !folder.isSignedIn;
    // Signing in goes to every server of the folder, but signing out goes to one, and the other
    // must follow.
    if (folder.isSignedIn) await signIn(folder, cloud);
    else await succeed(server.call("DELETE", "/orvik-session", AS_HOST));
  },
  async workspace({ folder, server, extra }) {
    // One server alone has no other to try the rename with. The record stays as it is, and the
    // round still compares everything.
    if (folder.servers.length === 1) return;
    // Ask the server instead of the record, because removing the workspace takes its id.
    const { items } = (await server.call("GET", "/workspaces")).body;
    const known = items.find(({ path }: { path: string }) => path === extra);
    folder.workspaces = known ? 1 : 2;
    const body = { folderPath: extra };
    if (!known) return succeed(server.call("POST", "/workspaces/local", { ...AS_HOST, body }));
    await succeed(server.call("DELETE", `/workspaces/${known.id}`, AS_HOST));
    // A change by another server must not restore the removed workspace.
    const other = folder.servers.find((one) => one !== server);
    const rename = { ...AS_HOST, body: { displayName: "Work" } };
    await succeed(other?.call("PATCH", `/workspaces/${server.ids[0]}/display-name`, rename));
  },
};

function setMode(
  { runsEverything }: Pick<Decided, "runsEverything">,
  { call, ids }: RunningProgram,
): Promise<void> {
  // Sent through one workspace, though the mode is expected at all servers.
  const body = { mode: runsEverything ? "run-everything" : "approve" };
  return succeed(call("PUT", `/workspace/${ids[0]}/permissions/mode`, { body }));
}

async function signIn({ servers }: Folder, cloud: DevCloud): Promise<void> {
  const session = { baseUrl: cloud.origin, token: "dev-session", orgId: "org_dev" };
  // One server after the other, and the session before the sync that needs it.
  for (const { call } of servers) {
    await succeed(call("PUT", "/orvik-session", { ...AS_HOST, body: session }));
    await succeed(call("POST", "/cloud-provider-sync/run", { ...AS_HOST, body: {} }));
  }
}

async function succeed(answer?: ReturnType<RunningProgram["call"]>): Promise<void> {
  // Without an answer, as when no other server was found, the status is undefined and the check
  // fails.
  const { status, body } = (await answer) ?? {};
  expect([200, 201, 204], JSON.stringify(body)).toContain(status);
}

/** Reads the server's settings, and the behaviour of its engine. */
async function look(server: RunningProgram) {
  const read = async (path: string) => (await server.call("GET", path)).body;
  const workspace = `/workspace/${server.ids[0]}`;
  // The key names are asked for as host, unlike what `read` fetches.
  const { keys = [] } = (await server.call("GET", "/env/keys", AS_HOST)).body;
  const { rows = [] } = await read(`${workspace}/permissions/effective`);
  return {
    mode: (await read(`${workspace}/permissions/mode`)).mode,
    shell: rows[0]?.action,
    keys: keys.toSorted(),
    own: await credentialOf(server, OWN.id, "m"),
    organisations: await credentialOf(server, ORGANISATIONS.id, ORGANISATIONS.model),
    hasMcp: (await connectedServers(server)).includes("open"),
    isSignedIn: (await read("/cloud-provider-sync/status")).hasSession,
    workspaces: (await read("/workspaces")).items?.length,
  };
}

function expected({ runsEverything, hasKey, folders }: Decided, folder: Folder) {
  const { hasProvider, hasMcp, isSignedIn, workspaces } = folder;
  // Lent keys show everywhere as soon as one folder is signed in, but the organisation's provider
  // only in a folder that is. With folder 0 signed in and folder 1 not, folder 1 lists both lent
  // keys and yet has "no such model" for the organisation.
  const isLent = folders.some((one) => one.isSignedIn);
  return {
    mode: runsEverything ? "run-everything" : "approve",
    shell: runsEverything ? "allow" : "ask",
    keys: [...(isLent ? LENT_KEYS : []), ...(hasKey ? ["OWN_API_KEY"] : [])],
    own: hasProvider ? (hasKey ? "stored" : "none") : "no such model",
    organisations: isSignedIn ? "stored" : "no such model",
    hasMcp,
    isSignedIn,
    workspaces,
  };
}

/** Whether the engine had the provider, and its key, when it was last built. */
async function credentialOf({ call, ids }: RunningProgram, providerID: string, modelID: string) {
  const engine = `/workspace/${ids[0]}/opencode`;
  const { id } = (await call("POST", `${engine}/session`, { body: {} })).body;
  const body = { parts: [{ type: "text", text: "hi" }], model: { providerID, modelID } };
  // Sends a real message, so the result shows what the engine works with and not what the settings
  // say. Status 500 is read as a missing model; otherwise the word after "credential" counts, so
  // "credential stored" gives "stored".
  const { status, body: answer } = await call("POST", `${engine}/session/${id}/message`, { body });
  return status === 500 ? "no such model" : /credential (\w+)/.exec(JSON.stringify(answer))?.[1];
}

/** The same numbers for the same seed. */
function seeded(start: number): () => number {
  let state = start;
  return () => {
    // The product stays below 2^53, so it is exact. Seed 3 gives 144,813 and then 547,817,382,
    // that is about 0.00007 and 0.255. A seed of 0 would stay 0 for good.
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}
