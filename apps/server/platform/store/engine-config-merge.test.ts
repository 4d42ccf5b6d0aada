/*
 * Pins down the normal form of the engine configuration and the ways in which its parts are
 * combined. The tests cover stored text, the engine-global and workspace layers, patches of
 * providers, and the view for display. Several of them compare JSON text instead of objects,
 * because the order of keys is part of what is promised and `toEqual` would ignore it.
 */
import { describe, expect, test } from "vitest";
import {
  mergeOpencodeConfigs,
  mergeRuntimeOpencodeConfigLayers,
  mergeRuntimeProviderUpdate,
  normalizeRuntimeOpencodeConfig,
  parseRuntimeOpencodeConfig,
  runtimeProviderMap,
} from "./engine-config-merge.ts";

test("the normal form keeps the known keys in their order and drops what does not fit", () => {
  const normal = normalizeRuntimeOpencodeConfig({
    unknown: 1,
    provider: { p: null, q: {} },
    permission: { bash: "deny", external_directory: {} },
    mcp: [],
    disabled_providers: "x",
    plugin: ["a", 1, "a"],
    managedPolicy: { allowZenModel: false, newer: 1 },
    default_agent: "",
  });
  // The list loses the number but keeps the duplicate; only a later union removes that. A policy
  // key that the schema doesn't know is kept. The array under `mcp` and the empty agent name
  // vanish.
  expect(JSON.stringify(normal)).toBe(
    '{"managedPolicy":{"allowZenModel":false,"newer":1},"plugin":["a","a"],"permission":{"external_directory":{}},"provider":{"p":null,"q":{}}}',
  );
  // The normal form still holds the null provider; this accessor filters it out.
  expect(runtimeProviderMap(normal)).toEqual({ q: {} });
  // Only an undefined policy counts as absent, so null reaches the schema and fails.
  expect(() => normalizeRuntimeOpencodeConfig({ managedPolicy: null })).toThrow();
});

test("a server that was switched off with an earlier version stays off", () => {
  // The old list yields false for `a` and `b`. The newer switches are applied after it, so `b`
  // ends as true.
  const row = { disabled_mcp: ["a", "b"], switched_mcp: { b: true } };
  expect(normalizeRuntimeOpencodeConfig(row)).toEqual({ switched_mcp: { a: false, b: true } });
});

test("a stored policy that is not valid takes nothing else with it", () => {
  const text = '{"managedPolicy":{"allowZenModel":"no"},"provider":{"p":{}},"mcp":{"m":{}}}';
  expect(parseRuntimeOpencodeConfig(text)).toEqual({ provider: { p: {} }, mcp: { m: {} } });
  expect(parseRuntimeOpencodeConfig("{")).toEqual({});
});

describe("layers", () => {
  test("the workspace wins, except for the cloud entry and the policy", () => {
    // Most keys appear in both layers with different values, so that the result shows which layer
    // has won.
    const merged = mergeRuntimeOpencodeConfigLayers(
      {
        default_agent: "global",
        managedPolicy: { allowZenModel: false },
        plugin: ["a", "b"],
        mcp: { "tidewell-cloud": { url: "global" }, shared: { url: "global" } },
        permission: { external_directory: { "/a": "allow", "/b": "allow" } },
        provider: { p: { from: "global" }, broken: null },
      },
      {
        default_agent: "own",
        managedPolicy: { allowZenModel: true },
        plugin: ["b", "c"],
        mcp: { "tidewell-cloud": { url: "own" }, shared: { url: "own" }, extra: {} },
        permission: { external_directory: { "/a": "deny" } },
        provider: { p: { from: "own" } },
      },
    );
    // Lists are united, so `b` appears once. Maps are joined by key: `/a` takes the workspace's
    // value and `/b` stays from the global layer. The null provider is dropped.
    expect(merged).toEqual({
      default_agent: "own",
      managedPolicy: { allowZenModel: false },
      plugin: ["a", "b", "c"],
      mcp: { "tidewell-cloud": { url: "global" }, shared: { url: "own" }, extra: {} },
      permission: { external_directory: { "/a": "deny", "/b": "allow" } },
      provider: { p: { from: "own" } },
    });
  });

  // The folder map is tested for presence and not for content, unlike the lists and the other
  // maps.
  test("empty settings are left out, an empty folder map stays", () => {
    const folders = { permission: { external_directory: {} } };
    expect(mergeRuntimeOpencodeConfigLayers({ plugin: [], mcp: {} }, { provider: {}, ...folders })).toEqual(
      folders,
    );
  });
});

test("a provider patch replaces, appends, removes and ignores", () => {
  const current = { a: { v: 1 }, b: { v: 1 }, c: { v: 1 } };
  // Parsed from text because `__proto__` in an object literal would set the prototype and not make
  // a key. The null for `constructor` names no existing provider and so does nothing.
  const patch = JSON.parse('{"a":null,"b":{"n":2},"d":{},"c":5,"constructor":null,"__proto__":{"v":3}}');
  // `b` is replaced as a whole and keeps its place, so its `v` is gone. The 5 for `c` is neither
  // an object nor null, and leaves `c` alone.
  expect(JSON.stringify(mergeRuntimeProviderUpdate(current, patch))).toBe(
    '{"b":{"n":2},"c":{"v":1},"d":{},"__proto__":{"v":3}}',
  );
  // Removing the last provider gives undefined and not an empty map, so that the setting
  // disappears.
  expect(mergeRuntimeProviderUpdate({ a: {} }, { a: null })).toBeUndefined();
});

test("the workspace view adds the managed settings to the document and keeps its order", () => {
  const document = {
    provider: { own: {} },
    theme: "dark",
    permission: { bash: "ask", external_directory: { "/a": "deny" } },
    plugin: ["x"],
  };
  const view = mergeOpencodeConfigs(document, {
    plugin: ["x"],
    disabled_providers: ["d"],
    permission: { external_directory: { "/a": "allow" } },
    provider: { managed: {} },
    default_agent: "build",
  });
  // Keys of the document stay where they were, and new ones follow. Plugins are simply appended,
  // so `x` shows up twice, while the managed value wins for the folder `/a`.
  expect(JSON.stringify(view)).toBe(
    JSON.stringify({
      provider: { own: {}, managed: {} },
      theme: "dark",
      permission: { bash: "ask", external_directory: { "/a": "allow" } },
      plugin: ["x", "x"],
      disabled_providers: ["d"],
      mcp: {},
      default_agent: "build",
    }),
  );
});
