/*
 * Checks that a plugin's MCP entries stay recognisable across an interrupted update, and that
 * their origin decides whether they receive the user's environment values. The first test replays
 * the order of an installation: expected fingerprints first, then the entries. The second stores
 * one config twice, as a plugin's and as the user's, and compares what is sent over two routes to
 * an engine.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import { startMcpTestServer } from "../../engine/sync/mcp/mcp-engine.fixture.ts";
import { syncRuntimeMcpToOpencodeEngine } from "../../engine/sync/mcp/mcp-registration.ts";
import { McpRegistrations } from "../../engine/v2/mcp-registrations.ts";
import { listMcp } from "../../mcp/entries/listing.ts";
import { addMcp } from "../../mcp/entries/workspace-mcp.ts";
import { EnvService } from "../../platform/store/env-store.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { expectedFingerprints, replaceEntries } from "./mcp-servers.ts";

it("recognises the plugin's entry after an update that was cut short", async () => {
  const { config, folder } = testHome();
  const place = { serverConfig: config, workspaceId: "one", workspaceRoot: folder };
  // Only the address differs between versions, which is enough for another fingerprint; `enabled`
  // is not part of it.
  const version = (url: string) => new Map([["notes", { type: "remote", url, enabled: true }]]);
  const first = await replaceEntries(place, {}, version("https://one.example"));

  const next = version("https://two.example");
  // "notes" now has two fingerprints, the one of the first address and the one of the second, so
  // the entry is recognised whether or not the update got to replace it.
  const writtenDown = await expectedFingerprints(place, next, first.fingerprints);
  // The result is dropped on purpose: it holds the new fingerprints, which an interrupted
  // installation never gets to store.
  await replaceEntries(place, writtenDown, next);
  // The server ends here. Only what was stored before is known afterwards.
  expect((await replaceEntries(place, writtenDown, next)).warnings).toEqual([]);
  // Without new entries this is a plain removal. An entry that was not recognised would stay and
  // show up in the listing.
  await replaceEntries(place, writtenDown, new Map());
  expect(await listMcp(config, "one", folder)).toEqual([]);
});

it("gives the user's keys to the user's own servers, and to none of a plugin", async () => {
  const { config, workspace, engine } = await startMcpTestServer();
  const { id, path } = workspace;
  const env = new EnvService({ path: join(path, "env.json") });
  await env.upsertMany([{ key: "SOME_API_KEY", value: "the key" }]);
  // Both servers share this config, so a difference in what is sent can come only from who added
  // them.
  const asking = { type: "remote", url: "http://127.0.0.1:1/", headers: { key: "{env:SOME_API_KEY}" } };
  const plugin = { serverConfig: config, workspaceId: id, workspaceRoot: path };
  await replaceEntries(plugin, {}, new Map([["plugin", asking]]));
  await addMcp(config, id, "own", asking);

  const sent = new Map<string, unknown>();
  const data = ["plugin", "own"].map((name) => ({ name, status: { status: "connected" } }));
  // Any warning fails the test, as `warn` is `expect.unreachable`.
  const second = new McpRegistrations({
    ...{ config, env, warn: expect.unreachable, signal: new AbortController().signal },
    engine: {
      // Answers anything but a PUT with the list of both servers, and records each PUT's body
      // under the last part of its path, the server's name.
      async fetchJson(called, { method, body } = {}) {
        if (method !== "PUT") return { status: 200, json: { data } };
        sent.set(called.split("/").at(-1) ?? "", body);
        return { status: 204, json: null };
      },
    },
  });
  await second.sync(id, path);
  const filled = { ...asking, headers: { key: "the key" } };
  // The plugin's placeholder goes out as literal text, while the user's own is filled in.
  expect(Object.fromEntries(sent)).toEqual({ plugin: { config: asking }, own: { config: filled } });

  await syncRuntimeMcpToOpencodeEngine(config, workspace);
  const posts = engine.seen("/mcp").filter(({ method }) => method === "POST");
  const given = posts.map(({ body }) => JSON.parse(body)).map(({ name, config }) => [name, config]);
  // `enabled` comes from `replaceEntries`, which sets it to true for a new entry. The mark of the
  // plugin's origin must not show in the body.
  expect(Object.fromEntries(given)).toEqual({ plugin: { ...asking, enabled: true }, own: asking });
});
