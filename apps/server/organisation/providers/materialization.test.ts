/*
 * Passes made-up provider connections through the preparation and checks what comes out: engine
 * entries, variables to store, replaced variables, refused settings, skipped providers and a
 * fingerprint. The fixtures describe one complete catalog provider and one complete gateway
 * provider, and a test changes only the fields it is about. Nothing is stored or sent, so the
 * tests share no state and can run in any order.
 */
import { describe, expect, it } from "vitest";
import type { ProviderConnection, ProviderModel } from "./connection.ts";
import { prepareMaterialization } from "./materialization.ts";

const ID = "lpr_01hzx3v9k2m4n6p8q0r2s4t6v8";
/**
 * The middle part is the end of the id in capitals: an id ending in 4t6v8 gives LPR_4T6V8_. Change
 * both constants together.
 */
const SCOPED = "LPR_4T6V8_ANTHROPIC_API_KEY";

/**
 * The changes replace whole fields. A test that passes its own `providerConfig` loses the default
 * `env` and `npm`, and has to repeat them if it needs them.
 */
function connection(changes: Partial<ProviderConnection> = {}): ProviderConnection {
  return {
    id: ID,
    providerId: "anthropic",
    name: "Anthropic",
    source: "catalog",
    providerConfig: { env: [SCOPED], npm: "@ai-sdk/anthropic" },
    models: [],
    declaredEnvNames: ["ANTHROPIC_API_KEY"],
    apiKey: "sk-1",
    ...changes,
  };
}

/**
 * The changes are spread last, so they win over the gateway's defaults as well as over those of
 * `connection`.
 */
function gateway(changes: Partial<ProviderConnection> = {}): ProviderConnection {
  return connection({
    id: "ipr_1",
    source: "tidewell_gateway",
    providerConfig: { env: ["IPR_1_API_KEY"] },
    models: [model("echo")],
    declaredEnvNames: [],
    apiKey: "tw_gw_1",
    credentialStatus: "ready",
    ...changes,
  });
}

const model = (id: string, config = {}, changes: Partial<ProviderModel> = {}) => ({
  id,
  name: id,
  config,
  ...changes,
});
const prepare = (connections: ProviderConnection[], localEnvNames: string[] = []) =>
  prepareMaterialization(connections, localEnvNames);
/**
 * Gives the entry of a single provider, or undefined if that provider was left out.
 */
const entryOf = (changes: Partial<ProviderConnection>) => prepare([connection(changes)]).providers[0]?.config;

// The second text has no closing brace. It must be refused all the same, as a brace in a later
// text could complete it.
it.each([
  ["a file", "{file:~/.ssh/id_ed25519}"],
  ["a file whose name ends in another text", "{file:~/.ssh"],
  ["somebody else's variable", "{env:GITHUB_TOKEN}"],
])("never sends %s of this computer to the provider", (_what, text) => {
  const options = { baseURL: "https://models.example", headers: { "x-note": text } };
  const whole = prepare([connection({ providerConfig: { env: [SCOPED], options } })]);
  // A forbidden reference in the provider's own options costs the whole provider, including its
  // key. `refused` names the path of the setting.
  expect(whole).toMatchObject({
    providers: [],
    envEntries: [],
    refused: [{ key: "options.headers.x-note" }],
  });
  // Within a model, the same reference costs only that model, and the provider stays usable.
  // `Object` turns a missing entry into an empty object, so that the comparison fails instead of
  // `Object.keys` throwing.
  const models = [model("good"), model("bad", { headers: { "x-note": text } })];
  expect(Object.keys(Object(entryOf({ models })?.models))).toEqual(["good"]);
});

it("lets a provider name its own variable, unless the value would break the engine's file", () => {
  const options = { headers: { "api-key": `{env:${SCOPED}}` } };
  const providerConfig = { env: [SCOPED], options };
  // The reference is passed on as text, not replaced by the key, so the entry still contains no
  // credential.
  expect(entryOf({ providerConfig })?.options).toEqual(options);
  // The quotation mark in the key is what makes the difference here: the same options are now
  // refused along with the provider.
  expect(entryOf({ providerConfig, apiKey: 'a"b' })).toBeUndefined();
});

describe("credentials", () => {
  it("go under the scoped name, and replace what an earlier release stored under the plain one", () => {
    // The plain name comes from `declaredEnvNames`. It is listed together with the value, which is
    // the same key that now goes under the scoped name.
    expect(prepare([connection()])).toMatchObject({
      envEntries: [{ key: SCOPED, value: "sk-1" }],
      supersededEntries: [{ key: "ANTHROPIC_API_KEY", value: "sk-1" }],
      skipped: [],
    });
    // The second provider still uses the plain name itself, so that variable must not be given up
    // for the first one's sake.
    const plain = connection({ id: "lpr_2", providerConfig: { env: ["ANTHROPIC_API_KEY"] } });
    expect(prepare([connection(), plain]).supersededEntries).toEqual([]);
  });

  it("go under the name of a credential, not under a region's", () => {
    // The resource name comes first on purpose: simply taking the first declared name would put
    // the key in the wrong variable.
    const providerConfig = { env: ["AZURE_RESOURCE_NAME", "AZURE_API_KEY"] };
    const apiKeys = new Map([["AZURE_RESOURCE_NAME", "eu"]]);
    expect(prepare([connection({ providerConfig, apiKeys })]).envEntries).toEqual([
      { key: "AZURE_RESOURCE_NAME", value: "eu" },
      { key: "AZURE_API_KEY", value: "sk-1" },
    ]);
  });

  it("come without variables that would start programs, whatever the organisation declares", () => {
    // The order matters, as the checks below cut the list in the middle: the first three names
    // must be refused and the last three accepted. LPR_OTHER_HOST and LPR_4T6V8_HOST differ only
    // in whose prefix they have, and only the second belongs to this provider.
    const names = [
      "BASH_ENV",
      "NODE_OPTIONS",
      "LPR_OTHER_HOST",
      "LPR_4T6V8_HOST",
      "AWS_REGION",
      "ACME_TOKEN",
    ];
    const apiKeys = new Map(names.map((name) => [name, name]));
    const whole = prepare([connection({ providerConfig: { env: names }, apiKeys })]);
    expect(whole.envEntries.map(({ key }) => key)).toEqual(names.slice(3));
    // The second word of each reason is the name of the refused variable.
    expect(whole.refused.map(({ reason }) => reason.split(/[ ,]/)[1])).toEqual(names.slice(0, 3));
    // With its only name refused, the provider has nowhere to put its key, and so counts as one
    // without credentials.
    const single = prepare([connection({ providerConfig: { env: ["BASH_ENV"] } })]);
    expect(single).toMatchObject({ envEntries: [], skipped: [{ reason: "missing_credentials" }] });
  });

  it("don't take the region's place where two keys work only together", () => {
    const env = ["AWS_ACCESS_KEY_ID", "AWS_SECRET_ACCESS_KEY", "AWS_REGION"];
    const apiKeys = new Map(env.map((name, index) => [name, `value ${index}`]));
    const whole = prepare([connection({ providerConfig: { env }, apiKeys })]);
    // The single key `sk-1` of the fixture is still set, but appears nowhere, since each name has
    // a value of its own.
    expect(whole.envEntries).toEqual([...apiKeys].map(([key, value]) => ({ key, value })));
    // Now there is only `sk-1` for two keys. It can't be told which of them it is, and it must not
    // end up in AWS_REGION, the one name left.
    const single = prepare([connection({ providerConfig: { env } })]);
    expect(single).toMatchObject({ envEntries: [], skipped: [{ reason: "missing_credentials" }] });
  });

  it("are not asked for by a provider that has only settings", () => {
    const { apiKey: _none, ...keyless } = connection();
    const env = ["GOOGLE_VERTEX_PROJECT", "GOOGLE_VERTEX_LOCATION", "GOOGLE_APPLICATION_CREDENTIALS"];
    const apiKeys = new Map([["GOOGLE_VERTEX_PROJECT", "tides"]]);
    // Two of the three variables have no value, yet the provider isn't skipped.
    const { envEntries, skipped } = prepare([{ ...keyless, providerConfig: { env }, apiKeys }]);
    expect({ envEntries, skipped }).toEqual({
      envEntries: [{ key: "GOOGLE_VERTEX_PROJECT", value: "tides" }],
      skipped: [],
    });
  });

  it("of the user's own make a provider usable and stay out of everything", () => {
    const { apiKey: _none, ...keyless } = connection();
    // Both ids are the cloud id: a catalog provider is reported under it, not under `anthropic`.
    const skip = { cloudProviderId: ID, providerId: ID, name: "Anthropic", reason: "missing_credentials" };
    expect(prepare([keyless], ["OPENAI_API_KEY"])).toMatchObject({ providers: [], skipped: [skip] });
    // The user has a variable of the scoped name, which is enough to use the provider. No entry is
    // made for it, so the user's value is neither overwritten nor taken over.
    const usable = prepare([keyless], [SCOPED]);
    expect(usable).toMatchObject({ providers: [{ envEntries: [] }], envEntries: [], supersededEntries: [] });
  });

  it("feed the product's own service, which has a fixed id", () => {
    const options = { baseURL: "https://models.example/api/v1/" };
    const own = connection({ source: "tidewell", providerConfig: { env: ["TW_KEY"], options } });
    const { providers, envEntries } = prepare([own]);
    expect(providers).toMatchObject([{ runtimeProviderId: "tidewell" }]);
    // An empty list of models is left out for this source only. For another source the entry would
    // get an empty `models`.
    expect(providers[0]?.config).not.toHaveProperty("models");
    expect(envEntries).toEqual([
      { key: "TW_KEY", value: "sk-1" },
      { key: "TIDEWELL_API_KEY", value: "sk-1" },
      { key: "TIDEWELL_INFERENCE_BASE_URL", value: "https://models.example" },
    ]);
  });

  it("of the gateway belong to one provider alone", () => {
    const thief = connection({ providerConfig: { env: ["IPR_1_API_KEY"] } });
    // A clash with a gateway's variable fails the whole preparation, instead of leaving out one of
    // the two providers.
    expect(() => prepare([thief, gateway()])).toThrow("orvik_inference_provider_env_collision");
    const shared = { providerConfig: { env: ["SHARED_KEY"] } };
    // Ordinary providers may share a name. One entry remains, with the value of `lpr_2`, which is
    // last both in the list and in the order of ids.
    const twice = prepare([connection(shared), connection({ ...shared, id: "lpr_2", apiKey: "sk-2" })]);
    expect(twice.envEntries).toEqual([{ key: "SHARED_KEY", value: "sk-2" }]);
  });
});

describe("providers that can't be used yet", () => {
  const request = { credentialSetId: "gcs_1", name: "Team", authUrl: "https://x.example" };
  // The name joins the provider's and the request's, so that several requests of one provider can
  // be told apart.
  const open = { credentialSetId: "gcs_1", name: "Anthropic / Team", reason: "member_auth_required" };
  // The last three rows all lack models, but only the first of these may say so. Where a missing
  // credential or an open consent is known, that reason stands alone.
  it.each<[string, ProviderConnection, object[]]>([
    ["a member without a key", connection({ memberCredentialState: "missing" }), [{ reason: "needs_key" }]],
    ["no model", gateway({ models: [] }), [{ reason: "no_accessible_models" }]],
    [
      "no credential of the organisation",
      gateway({ models: [], credentialStatus: "org_credential_missing" }),
      [{ reason: "org_credential_missing" }],
    ],
    ["an open consent", gateway({ models: [], authorizationRequests: [request] }), [open]],
  ])("are left out with the reason: %s", (_what, provider, skipped) => {
    const prepared = prepare([provider]);
    expect(prepared.providers).toEqual([]);
    expect(prepared.skipped).toMatchObject(skipped);
    expect(prepared.skipped).toHaveLength(skipped.length);
  });

  // An open request doesn't block a gateway that has a model already: it appears in both lists.
  it("are used for what is allowed already", () => {
    const { providers, skipped } = prepare([gateway({ authorizationRequests: [request] })]);
    expect(providers).toHaveLength(1);
    expect(skipped).toMatchObject([open]);
  });
});

describe("the engine's entry", () => {
  it("has what the engine understands of provider and models, and no credential", () => {
    const providerConfig = {
      env: [SCOPED],
      npm: " @ai-sdk/anthropic ",
      options: { baseURL: "https://a.example" },
      whitelist: ["a", " "],
      secret: "x",
    };
    // Only the complete suffix is cut from a name. "Bee (Everyone / Team)" becomes "Bee", while "A
    // (Everyone)" stays as it is.
    const label = { modelGroupName: "Everyone", credentialSetName: "Team" };
    const models = [
      model("b", { reasoning: true, id: "other" }, { ...label, name: "Bee (Everyone / Team)" }),
      model("a", { family: "test", headers: null, experimental: {} }, { ...label, name: "A (Everyone)" }),
    ];
    const entry = entryOf({ providerConfig, models });
    // The config's own `id` of "other" must not replace the model's id. `headers` is kept although
    // it is null, since a known setting counts if it is present at all. `secret`, `experimental`
    // and the blank whitelist item are dropped.
    expect(entry).toEqual({
      id: "anthropic",
      name: "Anthropic",
      env: [SCOPED],
      models: {
        a: { id: "a", name: "A (Everyone)", family: "test", headers: null },
        b: { id: "b", name: "Bee", reasoning: true },
      },
      npm: "@ai-sdk/anthropic",
      options: { baseURL: "https://a.example" },
      whitelist: ["a"],
    });
  });

  it("marks a model that has a faster tier", () => {
    const values = ["low", "max"];
    const fast = { provider: { body: { service_tier: "priority" } } };
    const config = { reasoning_options: [{ type: "effort", values }], experimental: { modes: { fast } } };
    const models = [model("m", config)];
    const openai = entryOf({ providerConfig: { env: [SCOPED], npm: "@ai-sdk/openai" }, models });
    const marker = { disabled: true, tidewellNativeFast: 1, reasoningEfforts: values };
    const variants = { __tidewell_catalog_fast_v1: marker };
    expect(openai?.models).toEqual({ m: { id: "m", name: "m", variants } });
    // The same model gets no marker with the fixture's Anthropic package, so the tier depends on
    // `npm` as well as on the model's settings.
    expect(entryOf({ models })?.models).toEqual({ m: { id: "m", name: "m" } });
  });
});

describe("the fingerprint", () => {
  it("is the same for the same providers in any order, and another for another key", () => {
    const both = prepare([connection(), gateway()]);
    // The gateway comes first although it was passed second, so the result is sorted by id. This
    // is what makes the fingerprint independent of the order.
    expect(both.providers.map(({ runtimeProviderId }) => runtimeProviderId)).toEqual(["ipr_1", ID]);
    expect(both.fingerprint).toMatch(/^twp:v1:[0-9a-f]{64}$/);
    expect(prepare([gateway(), connection()]).fingerprint).toBe(both.fingerprint);
    // Only the key differs here. Without it in the fingerprint, a replaced key would look like no
    // change.
    expect(prepare([gateway(), connection({ apiKey: "sk-2" })]).fingerprint).not.toBe(both.fingerprint);
  });
});
