/*
 * Runs the functions that add, switch, remove and list a workspace's MCP servers against real
 * temporary folders. Entries made by a test go into the stored row of workspace `one`, which
 * `stored` reads back raw, while `files` writes the project's and the global configuration file.
 * `list` then shows how the row and both files combine. `replacedMcp` is tested on plain maps,
 * since it returns the new map and leaves the writing to its caller.
 */
import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { testConfig } from "../../platform/model/config.fixture.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { readRuntimeOpencodeConfig, writeRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import {
  removeManagedRuntimeEntry,
  runtimeConfig,
  writeManagedRuntimeEntry,
} from "../managed/gateway-entry.ts";
import { registerBuiltinMcp } from "./builtin-mcp.ts";
import { listMcp, shownMcpItems } from "./listing.ts";
import { addMcp, removeMcp, replacedMcp, setMcpEnabled } from "./workspace-mcp.ts";

/**
 * Neither entry has `enabled`, so a test can see that switching adds this member and changes
 * nothing else.
 */
const REMOTE = { type: "remote", url: "https://tools.example/mcp" };
const LOCAL = { type: "local", command: ["tool"] };

let state: string;
let workspace: string;
let globalFolder: string;
let config: ServerConfig;

beforeEach(async () => {
  [state, workspace, globalFolder] = await Promise.all([folder(), folder(), folder()]);
  // Makes the global file come from this test's own folder, not from the machine that runs the
  // tests.
  vi.stubEnv("OPENCODE_CONFIG_DIR", globalFolder);
  config = testConfig({ configPath: join(state, "server.json") });
});
afterEach(async () => {
  vi.unstubAllEnvs();
  for (const path of [state, workspace, globalFolder]) await rm(path, { recursive: true, force: true });
});

const folder = () => mkdtemp(join(tmpdir(), "mcp-"));
const stored = async () => (await readRuntimeOpencodeConfig(config, "one")).mcp ?? {};
const list = () => listMcp(config, "one", workspace);

/**
 * A text is written as it is, so that a test can store a project file that does not parse.
 */
async function files(project: JsonRecord | string, global: JsonRecord = {}): Promise<void> {
  const text = typeof project === "string" ? project : JSON.stringify(project);
  await writeFile(join(workspace, "opencode.jsonc"), text);
  await writeFile(join(globalFolder, "opencode.json"), JSON.stringify(global));
}

it("keeps entries as they were given, in the order in which they were first added, and writes no file", async () => {
  expect(await addMcp(config, "one", "first", REMOTE)).toEqual({ action: "added" });
  await addMcp(config, "one", "second", LOCAL);
  expect(await addMcp(config, "one", "first", { ...LOCAL, any: 1 })).toEqual({ action: "updated" });
  expect(await setMcpEnabled(config, "one", "first", false)).toBe(true);
  // Compares lists of entries, because `toEqual` ignores the order of an object's keys. The
  // updated `first` stays ahead of `second`, since setting a key that a `Map` already has keeps
  // its place.
  expect(Object.entries(await stored())).toEqual([
    ["first", { ...LOCAL, any: 1, enabled: false }],
    ["second", LOCAL],
  ]);
  expect([await removeMcp(config, "one", "first"), await removeMcp(config, "one", "first")]).toEqual([
    true,
    false,
  ]);
  expect(Object.keys(await stored())).toEqual(["second"]);
  expect(await readdir(workspace)).toEqual([]);
});

// On a plain object both names would find something inherited, so an absent entry could look
// present. The edits work on a `Map` and write back with `Object.fromEntries`, which makes even
// `__proto__` an own key.
it.each(["__proto__", "constructor"])("treats %s as a name like any other", async (name) => {
  expect(await setMcpEnabled(config, "one", name, true)).toBe(false);
  expect(await removeMcp(config, "one", name)).toBe(false);
  expect(await addMcp(config, "one", name, REMOTE)).toEqual({ action: "added" });
  expect(await setMcpEnabled(config, "one", name, false)).toBe(true);
  expect(shownMcpItems(await list())).toEqual([
    { name, config: { ...REMOTE, enabled: false }, source: "config.remote" },
  ]);
  expect(await removeMcp(config, "one", name)).toBe(true);
});

it("never replaces the entry of a managed connection, nor does the program that brings servers along", async () => {
  await writeManagedRuntimeEntry(config, "one", "taken", true);
  const before = await stored();
  // The check runs inside the edit, on the row as the write finds it. Throwing there ends the edit
  // before the map is changed.
  await expect(addMcp(config, "one", "taken", REMOTE)).rejects.toMatchObject({
    status: 409,
    code: "mcp_exists",
  });
  const warning = vi.spyOn(console, "error").mockImplementation(() => {});
  config.workspaces = [
    { id: "one", name: "one", path: workspace, preset: "starter", workspaceType: "local" },
  ];
  // One name is held by the managed connection and one is free. The clash must cost a single
  // warning and must not keep `own` from being stored.
  config.builtinMcp = { taken: REMOTE, own: LOCAL };
  await registerBuiltinMcp(config);
  expect(warning).toHaveBeenCalledOnce();
  warning.mockRestore();
  expect(await stored()).toEqual({ ...before, own: LOCAL });
  // What blocks a name is the managed entry stored under it, not the name itself, so it is free
  // again after the removal.
  await removeManagedRuntimeEntry(config, "one", "taken");
  expect(await addMcp(config, "one", "taken", REMOTE)).toEqual({ action: "added" });
});

it("a whole map that a client sends leaves managed connections as they are", async () => {
  await writeManagedRuntimeEntry(config, "one", "ours", true);
  await addMcp(config, "one", "plain", REMOTE);
  const { ours, plain } = await stored();
  const map = await stored();
  expect(replacedMcp(map, map)).toEqual({ ours, plain });
  // No map at all drops `plain` but keeps `ours`: a managed entry that the client leaves out is
  // put back from the stored map.
  expect(replacedMcp(map, null)).toEqual({ ours });
  // An entry made with another port still counts as the same managed connection if `enabled`
  // agrees. The result holds the stored entry, not the one sent, so the old port does not come
  // back.
  const fromEarlierRun = runtimeConfig({ ...config, port: 1 }, "one", "ours", true);
  expect(replacedMcp(map, { ours: fromEarlierRun })).toEqual({ ours });
  // Refused are a foreign server, the same connection with `enabled` changed, and `null`. A name
  // sent with `null` counts as sent, unlike one left out.
  for (const other of [REMOTE, runtimeConfig(config, "one", "ours", false), null])
    expect(() => replacedMcp(map, { ours: other })).toThrow("already exists");
});

it("a whole map may add no entry that the engine would refuse, but may contain one that is stored already", () => {
  const map = { odd: { ...LOCAL, environment: { PORT: 1 } } };
  expect(() => replacedMcp({}, map)).toThrow("odd.environment.PORT must be a text");
  for (const wrong of [
    { ...REMOTE, url: 5 },
    { ...LOCAL, command: "node server.js" },
  ])
    expect(() => replacedMcp({}, { wrong })).toThrow("must be");
  // The clone is equal but not identical, so this passes only with a comparison by content.
  // Entries equal to the stored ones skip the check, and one odd old entry does not block saving
  // the whole map.
  expect(replacedMcp(map, structuredClone(map))).toEqual(map);
});

it("switches only what the engine could load", async () => {
  const mcp = { list: [], unknown: { type: "other" }, empty: { type: "local", command: [] } };
  // Writes the row directly, because `addMcp` would refuse these entries before they were stored.
  await writeRuntimeOpencodeConfig(config, "one", () => ({ mcp }));
  for (const name of [...Object.keys(mcp), "absent"]) {
    expect(await setMcpEnabled(config, "one", name, true)).toBe(false);
  }
  expect(await stored()).toEqual(mcp);
});

it("lists each name once, from the layer that wins", async () => {
  await files(
    { mcp: { all: LOCAL, files: LOCAL, hidden: null } },
    { mcp: { all: REMOTE, files: REMOTE, hidden: REMOTE, row: REMOTE }, tools: { all: false } },
  );
  await addMcp(config, "one", "row", LOCAL);
  await addMcp(config, "one", "all", { ...REMOTE, url: "https://row.example/" });
  const deny = { source: "config.global", style: "tools", pattern: "all", matched: "all" };
  // The row wins over the project's file, and that over the global one. Results are grouped by the
  // winning layer, lowest first, so `all` comes last though both files name it. The project's
  // `null` for `hidden` does not take the global server away. A deny in the global file also marks
  // `all`, whose entry comes from the row.
  expect(await list()).toEqual([
    { name: "hidden", config: REMOTE, source: "config.global" },
    { name: "files", config: LOCAL, source: "config.project" },
    { name: "row", config: LOCAL, source: "config.remote" },
    {
      name: "all",
      config: { ...REMOTE, url: "https://row.example/" },
      source: "config.remote",
      disabledByTools: true,
      toolDenies: [deny],
    },
  ]);
});

it("lists the workspace's own entries beside a damaged file", async () => {
  await files("{ not json");
  await addMcp(config, "one", "row", LOCAL);
  expect((await list()).map(({ name }) => name)).toEqual(["row"]);
});

it("lists the servers of the one file for all workspaces as global", async () => {
  await files({ mcp: { ignored: LOCAL } }, { mcp: { shared: LOCAL } });
  // With this set, the project's file no longer counts, so `ignored` must be absent from the list.
  vi.stubEnv("TIDEWELL_GLOBAL_ENGINE_CONFIG", "1");
  expect(await list()).toEqual([{ name: "shared", config: LOCAL, source: "config.global" }]);
});

it("shows nobody a credential, wherever in an entry it stands", async () => {
  await addMcp(config, "one", "remote", {
    type: "remote",
    url: "https://host.example/mcp?api_key=SECRET",
    headers: { Authorization: "Bearer SECRET" },
    oauth: { clientId: "id", clientSecret: "SECRET" },
  });
  // The variable's name gives no hint of a secret, so its value must be hidden whatever it is
  // called.
  await addMcp(config, "one", "local", { ...LOCAL, environment: { ANY: "SECRET" } });
  const shown = JSON.stringify(shownMcpItems(await list()));
  expect(shown).not.toContain("SECRET");
  expect(shown).toContain('"clientId":"id"');
  // Hiding applies to what is shown. The stored entry must keep the real values, or the server
  // could not sign in.
  expect(JSON.stringify(await stored())).toContain("SECRET");
});

it.each([
  ["environment", { ...LOCAL, environment: { PORT: 3000 } }],
  ["timeout", { ...LOCAL, timeout: "5000" }],
  ["enabled", { ...LOCAL, enabled: "false" }],
  ["headers", { ...REMOTE, headers: { version: 2 } }],
  ["oauth", { ...REMOTE, oauth: true }],
])("refuses an entry whose %s the engine would refuse", async (member, entry) => {
  await expect(addMcp(config, "one", "odd", entry)).rejects.toThrow(`mcp.odd.${member}`);
  // `addMcp` checks the entry before it starts the edit, so a refusal leaves the row without any
  // trace of it.
  expect(await stored()).toEqual({});
});
