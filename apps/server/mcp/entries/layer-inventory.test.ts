/*
 * These tests write real project and global files into a temporary folder and pass the runtime's
 * entries directly, then check what the inventory makes of all three. Through `inspect`, each test
 * gives only the layers it needs, and a file it leaves out counts as missing. The cases cover the
 * order of entries and collisions, the denied tools of one agent, and layers that are invalid,
 * unreadable or cut short by a signal.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { inspectMcpLayersFromRuntimeSnapshot, type McpLayerInventoryOptions } from "./layer-inventory.ts";

const CLOUD = "tidewell-cloud";
const TOOLS = [`${CLOUD}_search_capabilities`, `${CLOUD}_execute_capability`];
const toolPolicy = { agentName: "tidewell", mcpName: CLOUD, toolIds: TOOLS };

let folder: string;
let globalConfigPath: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "layers-"));
  globalConfigPath = join(folder, "global.json");
});
afterEach(() => rm(folder, { recursive: true, force: true }));

async function inspect(
  files: { project?: JsonRecord; global?: JsonRecord },
  mcp: JsonRecord = {},
  options: McpLayerInventoryOptions = {},
) {
  // A layer that isn't given gets no file at all, which differs from an empty one: its status is
  // "missing".
  if (files.project) await writeFile(join(folder, "opencode.jsonc"), JSON.stringify(files.project));
  if (files.global) await writeFile(globalConfigPath, JSON.stringify(files.global));
  return inspectMcpLayersFromRuntimeSnapshot(folder, { mcp }, { globalConfigPath, ...options });
}

it("lists every entry of every layer, with collisions and the servers that one file disables", async () => {
  const { items, collisions, toolPolicy } = await inspect(
    {
      global: { mcp: { shared: {}, "global-only": {} }, permission: { "global-only_*": "deny" } },
      project: {
        mcp: { shared: {}, "project-only": {} },
        permission: { "shared_*": "deny", "runtime-denied_*": "deny", "runtime-only": "deny" },
      },
    },
    { shared: {}, "runtime-only": {}, "runtime-denied": {} },
  );
  // Layers come in the order global, remote, project. A deny marks the name in every layer, so the
  // project's "shared_*" marks the global entry too. The rule "runtime-only" lacks the "_*" that
  // would cover the server's tools, so that server stays unmarked.
  expect(items.map((item) => [item.name, item.source, item.disabledByTools])).toEqual([
    ["shared", "config.global", true],
    ["global-only", "config.global", true],
    ["shared", "config.remote", true],
    ["runtime-only", "config.remote", undefined],
    ["runtime-denied", "config.remote", true],
    ["shared", "config.project", true],
    ["project-only", "config.project", undefined],
  ]);
  expect(collisions).toEqual([
    { name: "shared", sources: ["config.global", "config.remote", "config.project"] },
  ]);
  // No query was passed, so the policy is unavailable although both files are readable.
  expect(toolPolicy.status).toBe("unavailable");
});

const [SEARCH = "", EXECUTE = ""] = TOOLS;
// Each case gives the files and the tool ids expected as denied. In the last one, the project's
// allow changes the value of the search rule but not its place before "*", so the global "*" deny
// still comes last and both tools are denied.
it.each<[string, { project?: JsonRecord; global?: JsonRecord }, string[]]>([
  [
    "permissions outrank tools, and the deprecated modes the agents",
    {
      global: {
        permission: { [SEARCH]: "deny" },
        mode: { tidewell: { permission: { [EXECUTE]: "deny" } } },
      },
      project: { tools: { [SEARCH]: true }, agent: { tidewell: { permission: { [EXECUTE]: "allow" } } } },
    },
    TOOLS,
  ],
  ["a rule for one resource", { project: { permission: { [SEARCH]: { "a-file": "deny" } } } }, []],
  [
    "a later allow",
    { global: { permission: "deny" }, project: { permission: { [SEARCH]: "allow" } } },
    [EXECUTE],
  ],
  ["another agent", { project: { agent: { build: { permission: "deny" } } } }, []],
  [
    "a name keeps its place among the rules",
    {
      global: { permission: { [SEARCH]: "allow", "*": "deny" } },
      project: { permission: { [SEARCH]: "allow" } },
    },
    TOOLS,
  ],
])("tells what the agent may not use: %s", async (_rule, files, denied) => {
  const inventory = await inspect(files, { [CLOUD]: { type: "remote" } }, { toolPolicy });
  expect(inventory.toolPolicy).toEqual({
    scope: "passive-static-subset",
    status: "available",
    inspectedToolIds: TOOLS,
    deniedToolIds: denied,
  });
  // For the queried server, one denied tool is enough: "a later allow" leaves only the execute
  // tool denied, yet the item is marked.
  expect(inventory.items[0]?.disabledByTools).toBe(denied.length > 0 ? true : undefined);
});

it("still lists what a layer that breaks the engine's rules holds", async () => {
  // The result is renamed because the argument below needs the outer `toolPolicy`; a local of the
  // same name would be read before it is initialised.
  const {
    items,
    layerStatus,
    toolPolicy: policy,
  } = await inspect({ project: { mcp: { good: {}, bad: null } } }, {}, { toolPolicy });
  expect(layerStatus).toEqual({ project: "invalid", global: "missing" });
  expect(items.map(({ name }) => name)).toEqual(["good"]);
  expect(policy).toMatchObject({ status: "unavailable", deniedToolIds: [] });
});

it.each<[string, JsonRecord]>([
  ["a list of denied tools", { tools: { deny: ["a"] } }],
  ["a list of permissions", { permission: [] }],
  ["an unknown action in an agent", { agent: { a: { permission: { b: { c: "never" } } } } }],
  ["a mode that is no object", { mode: { a: true } }],
])("calls a layer invalid for %s", async (_fault, project) => {
  expect((await inspect({ project })).layerStatus.project).toBe("invalid");
});

it("lists the runtime's entries beside files that can't be read", async () => {
  // A folder in place of the project file makes reading it fail, while the 38 bytes of the global
  // file exceed the limit of 32.
  await mkdir(join(folder, "opencode.jsonc"));
  const inventory = await inspect(
    { global: { mcp: { "a-long-name-of-a-server": {} } } },
    { live: {} },
    { maxConfigBytes: 32 },
  );
  expect(inventory.layerStatus).toEqual({ project: "unreadable", global: "unreadable" });
  expect(inventory.items.map(({ name }) => name)).toEqual(["live"]);
});

it("ends with the reason of the caller's signal", async () => {
  // The signal has fired before the call, so the rejection must carry its reason instead of
  // reporting unreadable layers.
  const signal = AbortSignal.abort(new Error("diagnostics deadline exceeded"));
  await expect(inspect({}, {}, { signal })).rejects.toThrow("diagnostics deadline exceeded");
});
