/*
 * Checks which rules of the project's and the global configuration take an MCP server's tools
 * away. Most tests go through `denies`, which hands plain objects to the finder and shortens each
 * result to a tuple, so no file is read. The last test keeps one finder for all its calls, because
 * the limit on pattern tests is counted per finder.
 */
import type { JsonRecord } from "@tidewell/base/values.ts";
import { expect, it } from "vitest";
import { processorTime } from "../../../../tests/support/processor-time.ts";
import { diagnoseMcpToolDeniesFromConfigs, toolDenyFinder } from "./tool-denies.ts";

const SEARCH = "tidewell-cloud_search_capabilities";
const EXECUTE = "tidewell-cloud_execute_capability";

function denies(name: string, projectConfig: JsonRecord, globalConfig: JsonRecord = {}, toolIds?: string[]) {
  return diagnoseMcpToolDeniesFromConfigs({ projectConfig, globalConfig, name, toolIds }).map(
    ({ source, style, pattern, matched }) => [source.slice("config.".length), style, pattern, matched],
  );
}

it("finds denies of both files, and lets the project lift those of the global file", () => {
  const listed = { permission: [{ permission: "tool", pattern: EXECUTE, action: "deny" }] };
  expect(denies("tidewell-cloud", { tools: { [SEARCH]: false, other: false } }, listed)).toEqual([
    ["project", "tools", SEARCH, SEARCH],
    ["global", "permission", EXECUTE, EXECUTE],
  ]);
  // The global pattern covers both cloud tools. The project's `true` lifts it for the search tool
  // alone, so one deny is left, for the execute tool.
  const all = { tools: { deny: ["tidewell-cloud_*"] } };
  expect(denies("tidewell-cloud", { tools: { [SEARCH]: true } }, all)).toEqual([
    ["global", "tools.deny", "tidewell-cloud_*", EXECUTE],
  ]);
  // `*` lifts both global denies, but allows are not weighed against denies of the project's own
  // file, so that one stays.
  expect(denies("tidewell-cloud", { tools: { "*": true }, permission: { [SEARCH]: "deny" } }, all)).toEqual([
    ["project", "permission", SEARCH, SEARCH],
  ]);
});

it.each<[string, JsonRecord, string[]]>([
  ["a denying permission", { permission: "deny" }, ["permission *"]],
  ["a disabled permission section", { permission: { tools: { enabled: false } } }, ["permission tools"]],
  ["a permission section", { permissions: { tool: { "mcp.s": "deny", x: "deny" } } }, ["permissions mcp.s"]],
  ["an effect", { permissions: [{ effect: "deny", permission: "mcp:s:run" }] }, ["permissions mcp:s:run"]],
  ["an object with an action", { tools: { "mcp.*": { action: "deny" } } }, ["tools mcp.*"]],
  ["groups and classes", { tools: { "{a,s}_r[tu]n": false, "{a,b}_run": false } }, ["tools {a,s}_r[tu]n"]],
  ["a negation", { tools: { "!x": false } }, ["tools !x"]],
  ["asking", { permission: { s_run: "ask" }, tools: { s_run: null } }, []],
  ["unexpected shapes", { permission: [null, 1, { action: "deny" }], tools: ["s_run"], permissions: 4 }, []],
])("reads %s", (_style, config, expected) => {
  const found = denies("s", config, {}, ["s_run"]);
  expect(found.map(([, style, pattern]) => `${style} ${pattern}`)).toEqual(expected);
});

it(`checks the server's name if no tools are named, even a name such as "constructor"`, () => {
  expect(denies("shared", { permission: { "shared_*": "deny" } })).toEqual([]);
  expect(denies("shared", { tools: { shared: false } })).toHaveLength(1);
  expect(denies("constructor", { tools: {} })).toEqual([]);
  // In an object literal `__proto__` would set the prototype. `JSON.parse` makes it an own key.
  expect(denies("__proto__", JSON.parse('{"tools":{"__proto__":false}}'))).toHaveLength(1);
});

it("is not kept busy by a pattern that was made for it", async () => {
  const name = "a".repeat(200);
  const patterns = [
    "*a".repeat(60),
    `${"{a,a}".repeat(60)}b`,
    "{a,a}+".repeat(9),
    "+(a|aa)+(a|aa)b",
    "[*a".repeat(40),
  ];
  // The `!` keeps even the first pattern off the quick path for stars. Each of the five is then
  // refused before a match is tried: for its stars, for a `+`, or, at 302 characters, for its
  // length.
  const tools = Object.fromEntries(patterns.map((pattern) => [`${pattern}!`, false]));
  expect(await processorTime(() => expect(denies(name, { tools })).toEqual([]))).toBeLessThan(1000);
});

it("is not kept busy by thousands of servers and patterns", async () => {
  const rules = Array.from({ length: 20_000 }, (_one, index) => ({ pattern: `*${index}`, action: "deny" }));
  const find = toolDenyFinder({ permission: rules, tools: { last: false } }, {});
  const findAll = () => {
    for (let server = 0; server < 10_000; server++) find(`s${server}`);
  };
  expect(await processorTime(findAll)).toBeLessThan(5000);
  // Five servers use up the limit, as 5 times 20,000 tests make 100,000. `last` is still found,
  // since plain text is looked up in a map and costs no test.
  expect(find("last")).toHaveLength(1);
});
