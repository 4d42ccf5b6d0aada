/*
 * Checks how a map of managed providers becomes engine specs, and how model ids are drawn out of a
 * catalog answer. Every case hands literal records to one of the two functions and compares the
 * result, so no engine, file or network takes part. The credential cases also search the whole
 * serialised result, because a stored value could turn up in another field than `apiKey`.
 */
import { describe, expect, it } from "vitest";
import { catalogModelIds, mapRuntimeProvidersToV2Specs, UNSET_API_KEY } from "./providers.ts";

const endpoint = { baseURL: "https://models.example/v1" };

describe("mapRuntimeProvidersToV2Specs", () => {
  it("mirrors what has an endpoint, sorted, and names what it refuses", () => {
    // `yak` is a record with neither endpoint nor adapter, `beta` is no record, and an empty list
    // offers no endpoint either, so these three are skipped.
    const { specs, skippedProviderIds } = mapRuntimeProvidersToV2Specs({
      zebra: { options: endpoint },
      alpha: {
        name: "Alpha",
        npm: "@ai-sdk/openai-compatible",
        options: { ...endpoint, apiKey: "key", headers: { "x-team": "a" }, region: "eu" },
        models: { two: { name: "Two", limit: { context: 1 } }, one: "odd" },
      },
      yak: {},
      beta: null,
      list: [],
    });
    // `region` is what remains of the options once key, address and headers are taken out. Model
    // `one` has no record, so its id serves as its name and it gets no `config`. `toEqual` ignores
    // undefined properties, so the missing `package` of `zebra` needs no mention.
    expect(specs).toEqual([
      {
        id: "alpha",
        name: "Alpha",
        baseUrl: endpoint.baseURL,
        package: "@opencode-ai/ai/providers/openai-compatible",
        settings: { region: "eu" },
        headers: { "x-team": "a" },
        apiKey: "key",
        models: [
          { id: "one", name: "one" },
          { id: "two", name: "Two", config: { name: "Two", limit: { context: 1 } } },
        ],
      },
      { id: "zebra", name: "zebra", baseUrl: endpoint.baseURL, apiKey: UNSET_API_KEY, models: [] },
    ]);
    expect(skippedProviderIds).toEqual(["beta", "list", "yak"]);
  });

  // An origin is scheme, host and port together, so plain http and port 444 both differ from the
  // adapter's origin. The host that begins alike would pass a mere prefix test. A null `api`
  // counts as a refused address, not as an absent one, because the code asks whether the entry has
  // the property.
  it.each([
    ["the adapter's own service", "https://api.openai.com/v1", true],
    ["plain http", "http://api.openai.com/v1", false],
    ["a loopback address", "http://127.0.0.1:9/v1", false],
    ["a host that begins alike", "https://api.openai.com.example/v1", false],
    ["another port", "https://api.openai.com:444/v1", false],
    ["a user name", "https://me@api.openai.com/v1", false],
    ["nothing", null, false],
  ])("sends a stored credential by catalog metadata to %s: %s", (_case, api, passes) => {
    const stored = new Map([["OPENAI_API_KEY", "secret"]]);
    const entry = { npm: "@ai-sdk/openai", env: ["OPENAI_API_KEY"], api };
    const result = mapRuntimeProvidersToV2Specs({ openai: entry }, stored);
    expect(result.specs.map(({ baseUrl, apiKey }) => [baseUrl, apiKey])).toEqual(
      passes ? [[api, "secret"]] : [],
    );
    expect(JSON.stringify(result).includes("secret")).toBe(passes);
    // An endpoint that the organisation has chosen takes precedence over the catalog's.
    const chosen = mapRuntimeProvidersToV2Specs({ openai: { ...entry, options: endpoint } }, stored);
    // Once `options.baseURL` is filled, `api` is not consulted, so even the rows refused above
    // yield a spec here.
    expect(chosen.specs[0]?.baseUrl).toBe(endpoint.baseURL);
  });

  it("loads no adapter but its own, which need no endpoint", () => {
    // `anthropic` can go without an address because its adapter has an origin of its own;
    // `compatible` has none, and a blank address counts as unset. `nameless` is refused because an
    // `npm` that is present must name a known adapter, whereas leaving it out is allowed.
    const { specs, skippedProviderIds } = mapRuntimeProvidersToV2Specs({
      anthropic: { npm: "@ai-sdk/anthropic" },
      compatible: { npm: "@ai-sdk/openai-compatible", options: { baseURL: " " } },
      foreign: { npm: "some-package", options: endpoint },
      nameless: { npm: null, options: endpoint },
    });
    expect(specs.map(({ id, package: adapter, baseUrl }) => [id, adapter, baseUrl])).toEqual([
      ["anthropic", "@opencode-ai/ai/providers/anthropic", undefined],
    ]);
    expect(skippedProviderIds).toEqual(["compatible", "foreign", "nameless"]);
  });

  it("gives a provider only the credential that it declares", () => {
    const stored = new Map([
      ["FIRST_API_KEY", "one"],
      ["OTHER_API_KEY", "unrelated"],
    ]);
    // A given key that contains `{env:` is dropped, so `first` falls back to the name it declares
    // and gets "one". `second` declares a name that isn't stored and is skipped. `third` declares
    // none, so it gets the placeholder key.
    const result = mapRuntimeProvidersToV2Specs(
      {
        first: { env: ["FIRST_API_KEY"], options: { ...endpoint, apiKey: "{env:OTHER_API_KEY}" } },
        second: { env: ["SECOND_API_KEY"], options: endpoint },
        third: { options: { ...endpoint, apiKey: "{env:OTHER_API_KEY}" } },
      },
      stored,
    );
    expect(result.specs.map(({ id, apiKey }) => [id, apiKey])).toEqual([
      ["first", "one"],
      ["third", UNSET_API_KEY],
    ]);
    expect(result.skippedProviderIds).toEqual(["second"]);
    expect(JSON.stringify(result)).not.toContain("unrelated");
  });
});

describe("catalogModelIds", () => {
  // In each shape `x` belongs to a provider that isn't mirrored and must stay out. The provider is
  // recognised by `providerID`, by the map's key, or by `providerID` on a record that holds
  // `models`. In the last shape the record's own id `p` is left out, as it names a provider.
  it.each([
    [
      "a list of models",
      {
        data: [
          { id: "m", providerID: "p" },
          { id: "x", providerID: "other" },
        ],
      },
    ],
    ["a map by provider", { p: { models: { m: {} } }, other: { models: { x: {} } } }],
    [
      "provider records",
      [
        { id: "p", providerID: "p", models: { m: {} } },
        { id: "other", models: { x: {} } },
      ],
    ],
  ])("finds the mirrored providers' models in %s", (_case, payload) => {
    expect(catalogModelIds(payload, ["p"])).toEqual(["m"]);
  });
});
