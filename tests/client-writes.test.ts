// No client changes anything on a read-only server, as a viewer, or against the host's decision.
import { existsSync } from "node:fs";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, test } from "vitest";
import { testConfig } from "../apps/server/platform/model/config.fixture.ts";
import { byHand } from "../apps/server/platform/store/store.fixture.ts";
import { createRoutes } from "../apps/server/routes/index.ts";
import { createServices } from "../apps/server/services.ts";
import { narrowerRules } from "../apps/server/workspace/permissions/narrower-rules.ts";
import { startTestServer, type TestServer, temporaryFolder } from "./support/server.ts";

/** Routes that only read in spite of their method, or store nothing. They are open on a read-only server. */
const NO_WRITES = [
  /^\/ui-control\//,
  /\/engine\/reload$/,
  /\/artifacts\/resolve$/,
  /\/diagnostics\//,
  // The agent alone may send this one.
  /^\/experimental\/own-files$/,
  // Both routes may also write. Their own tests check when they refuse.
  /\/claude-plugins$/,
  /^\/experimental\/extensions\/call$/,
  /\/mcp-apps\//,
  /\/files\/sessions(\/\*)?$/,
];

/**
 * Writes for which the host isn't asked. For the operations of a file session it is asked, but only once there is a
 * session.
 */
const UNASKED = [
  /\/session-groups/,
  /\/disabled-providers$/,
  /\/left-out-settings$/,
  /^\/experimental\/engine-v2-preview$/,
  /\/\*\/managed(\/connect)?$/,
  /\/desktop-cloud-sync$/,
  /\/mcp\/tidewell-cloud\//,
  /\/inbox$/,
  /\/attached-files$/,
  /\/ops$/,
];

const entry = { type: "remote", url: "https://mcp.example" };

const plugin = (id: string) => ({ resolved: { plugin: { id, name: id }, memberships: [] } });

const permission = { bash: "allow" };
const [rule] = narrowerRules({ permission });

const ASKED: [string, string, unknown?][] = [
  ["PATCH", "config", { opencode: { provider: { acme: {} } }, tidewell: { reload: 1 } }],
  ["POST", "opencode-config", { content: "{}" }],
  ["DELETE", "disabled-providers/known"],
  ["PUT", "permissions/mode", { mode: "approve" }],
  ["DELETE", `permissions/rules/${rule?.id}`],
  ["PUT", "authorized-folders", { folders: ["/shared"] }],
  ["POST", "plugins", { spec: "other" }],
  ["DELETE", "plugins/known"],
  ["POST", "mcp/managed", { name: "other", url: entry.url }],
  ["POST", "mcp", { name: "other", config: entry }],
  ["DELETE", "mcp/known"],
  ["POST", "mcp/known/enabled", { enabled: false }],
  ["DELETE", "mcp/known/auth"],
  ["POST", "skills", { name: "other", content: "Body", description: "d" }],
  ["DELETE", "skills/known"],
  ["POST", "commands", { name: "other", template: "Body" }],
  ["DELETE", "commands/known"],
  ["POST", "cloud-plugins", plugin("other")],
  ["DELETE", "cloud-plugins/known"],
  ["POST", "files/content", { path: "other.md", content: "Body" }],
  ["POST", "files/raw", { path: "other.bin", dataBase64: "AAAA" }],
];

const writes: { method: string; regex: RegExp; pattern: string }[] = [];

beforeEach(async () => {
  const options = { isReady: () => true, onWorkspacesChanged() {} };
  const { services, list } = createServices(testConfig(), options);
  const routes = createRoutes(services).filter(({ method, auth }) => method !== "GET" && auth === "client");
  await list.stop();
  const all = routes.map(({ method, regex }) => {
    const pattern = regex.source.slice(1, -1).replaceAll("\\/", "/").replaceAll("([^/]+)", "*");
    return { method, regex, pattern };
  });
  writes.splice(0, writes.length, ...all.filter(({ pattern }) => !matches(NO_WRITES, pattern)));
});

function matches(patterns: RegExp[], path: string): boolean {
  return patterns.some((pattern) => pattern.test(path));
}

/** Starts a server whose home already contains data that a write could change. */
async function startFilledServer(options: Parameters<typeof startTestServer>[0]): Promise<TestServer> {
  const configPath = join(await temporaryFolder(), "server.json");
  const { call, folder, id, stop } = await startTestServer({ configPath });
  await writeFile(join(folder, "opencode.jsonc"), JSON.stringify({ model: "a/b", permission }));
  const bodies = {
    plugins: { spec: "known" },
    mcp: { name: "known", config: entry },
    skills: { name: "known", content: "Body", description: "d" },
    commands: { name: "known", template: "Body" },
    "cloud-plugins": plugin("known"),
  };
  for (const [path, body] of Object.entries(bodies)) {
    expect((await call("POST", `/workspace/${id}/${path}`, { body })).status).toBe(200);
  }
  await call("GET", `/workspace/${id}/config`);
  await stop();
  return startTestServer({ configPath, ...options });
}

/** Reads every file below the home, and every row of the database. */
async function stateOf({ home }: TestServer): Promise<Record<string, unknown>> {
  const state: Record<string, unknown> = {};
  for (const found of await readdir(home, { recursive: true, withFileTypes: true })) {
    const path = join(found.parentPath, found.name);
    if (found.isFile() && !/sqlite|tokens\.json/.test(path)) state[path] = await readFile(path, "utf8");
  }
  const database = join(home, "runtime.sqlite");
  if (!existsSync(database)) return state;
  return byHand(database, (db) => {
    const tables = db.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all();
    for (const name of tables) state[`${name}`] = db.prepare(`SELECT * FROM ${name}`).all();
    return state;
  });
}

describe("every write of a client is refused", () => {
  test.each([
    ["on a read-only server", { readOnly: true }, "client", "read_only"],
    ["to a viewer", {}, "viewer", "forbidden"],
  ])("%s, and changes nothing", async (_name, options, scope, code) => {
    const server = await startFilledServer(options);
    const issue = () => server.call("POST", "/tokens", { as: "host", body: { scope } });
    const as = scope === "client" ? "client" : (await issue()).body.token;
    const before = await stateOf(server);
    for (const { method, pattern } of writes) {
      const path = pattern.replace("*", server.id).replaceAll("*", "known");
      const { status, body } = await server.call(method, path, { as, body: {} });
      expect([method, pattern, status, body.code]).toEqual([method, pattern, 403, code]);
    }
    expect(await stateOf(server)).toEqual(before);
  });

  test("without the host's consent, and changes nothing", async () => {
    const server = await startFilledServer({ approvalMode: "manual", approvalTimeoutMs: 1 });
    const before = await stateOf(server);
    const asked = new Set<string>();
    for (const [method, rest, body] of ASKED) {
      const path = `/workspace/${server.id}/${rest}`;
      const answer = await server.call(method, path, { body });
      expect([method, rest, answer.status, answer.body.code]).toEqual([method, rest, 403, "write_denied"]);
      const route = writes.find((write) => write.method === method && write.regex.test(path));
      asked.add(`${method} ${route?.pattern}`);
    }
    expect(await stateOf(server)).toEqual(before);
    expect(asked.size).toBe(ASKED.length);
    const missing = writes.filter(
      ({ method, pattern }) => !asked.has(`${method} ${pattern}`) && !matches(UNASKED, pattern),
    );
    expect(missing).toEqual([]);
  });
});
