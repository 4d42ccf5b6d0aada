import { beforeEach, describe, expect, it } from "vitest";
import { type DevCloud, startCloud } from "../../../../tests/support/cloud.ts";
import { until } from "../../../../tests/support/until.ts";
import { fetchProviders } from "./control-plane.ts";
import { startProviderOAuth } from "./oauth-start.ts";
import { type OrvikSession, parseCloudProviderOrvikSession } from "./session.ts";

const LLM = "lpr_01hzx3v9k2m4n6p8q0r2s4t6v8";
const GATEWAY = "ipr_01hzx3v9k2m4n6p8q0r2s4t6v9";
const GATEWAY_KEY = "IPR_01HZX3V9K2M4N6P8Q0R2S4T6V9_API_KEY";

let cloud: DevCloud;
let session: OrvikSession;
const { signal } = new AbortController();
const fetched = () => fetchProviders({ session, signal });

beforeEach(async () => {
  cloud = await startCloud();
  session = { baseUrl: `${cloud.origin}/api/orvik`, token: "dev-session", orgId: "org_dev" };
});

describe("a session", () => {
  const given = { baseUrl: " https://cloud.example/api// ", token: " t ", orgId: " o " };

  it("is brought into its one form", () => {
    const expected = { baseUrl: "https://cloud.example/api", token: "t", orgId: "o" };
    expect(parseCloudProviderOrvikSession(given)).toEqual(expected);
  });

  it.each([
    null,
    { ...given, token: " " },
    { ...given, token: "secret\nline" },
    { ...given, baseUrl: "ftp://cloud.example" },
    { ...given, baseUrl: "https://user:secret@cloud.example" },
    { ...given, baseUrl: "https://cloud.example/?key=secret" },
    { ...given, baseUrl: "https://cloud.example/#" },
  ])("is refused: %j", (value) => {
    expect(parseCloudProviderOrvikSession(value)).toBeUndefined();
  });
});

describe("the organisation's providers", () => {
  it("come from both families, with their credentials and as the member", async () => {
    const { llmProviders, inferenceProviders } = await fetched();
    expect(llmProviders).toMatchObject([
      { id: LLM, apiKey: "sk-org-1", declaredEnvNames: ["LPR_4T6V8_ANTHROPIC_API_KEY"] },
    ]);
    expect(inferenceProviders).toMatchObject([
      { id: GATEWAY, apiKey: "tw_gw_dev", models: [{ name: "Echo", config: { tool_call: true } }] },
    ]);
    expect(cloud.calls).toHaveLength(4);
    for (const { headers } of cloud.calls) {
      expect(headers).toMatchObject({
        authorization: "Bearer dev-session",
        "x-tidewell-org-id": "org_dev",
        "x-tidewell-legacy-org-id": "org_dev",
      });
    }
  });

  it("count once when they are listed twice", async () => {
    cloud.state.inferenceProviders.again = cloud.state.inferenceProviders[GATEWAY];
    expect((await fetched()).inferenceProviders).toHaveLength(1);
  });

  it.each([404, 405, 501])("are without a gateway where its list answers %i", async (status) => {
    cloud.control("fail", { path: "/v1/inference-providers", status });
    const inventory = await fetched();
    expect(inventory.llmProviders).toHaveLength(1);
    expect(inventory).not.toHaveProperty("inferenceProviders");
  });

  it("are listed without a request for a credential where the gateway has no model", async () => {
    cloud.control("set", { inferenceProviders: { [GATEWAY]: { models: [] } } });
    expect((await fetched()).inferenceProviders).toMatchObject([{ id: GATEWAY, models: [] }]);
    expect(cloud.calls).toHaveLength(3);
  });

  const llmConnect = `/v1/llm-providers/${LLM}/connect`;
  const gatewayConnect = `/v1/inference-providers/${GATEWAY}/connect`;
  it.each([
    [{ path: "/v1/llm-providers", status: 404 }, "orvik_request_failed_404"],
    [{ path: "/v1/inference-providers", status: 503 }, "orvik_request_failed_503"],
    [{ path: gatewayConnect, status: 404 }, "orvik_request_failed_404"],
    [{ path: gatewayConnect, status: 409, body: { error: "other" } }, "orvik_request_failed_409"],
    [
      { path: gatewayConnect, status: 409, body: { error: { code: "credential_set_required" } } },
      /^Choose a model group and credential set/,
    ],
    [{ path: "/v1/llm-providers", reset: true }, /^orvik_request_failed: ./],
    [
      { path: "/v1/llm-providers", status: 302, headers: { location: "/v1/llm-providers" } },
      /^orvik_request_failed: ./,
    ],
    [{ path: "/v1/llm-providers", status: 200, body: "sk-secret" }, "orvik_request_invalid_json"],
    [
      { path: "/v1/llm-providers", status: 200, body: { llmProviders: [null] } },
      "orvik_llm_provider_list_invalid_response",
    ],
    [{ path: llmConnect, status: 200, body: null }, `orvik_llm_provider_connect_invalid_response_${LLM}`],
    [
      { path: "/v1/inference-providers", status: 200, body: {} },
      "orvik_inference_provider_list_invalid_response",
    ],
    [
      { path: gatewayConnect, status: 200, body: { inferenceProvider: {} } },
      `orvik_inference_provider_connect_invalid_response_${GATEWAY}`,
    ],
  ])("are not taken at all after %j", async (failure, message) => {
    cloud.control("fail", failure);
    await expect(fetched()).rejects.toThrow(message);
  });

  const foreignName = "OPENAI_API_KEY";
  const foreignKeys = { [GATEWAY_KEY]: null, [foreignName]: "tw_gw_dev" };
  const unscoped = `orvik_inference_provider_unscoped_credentials_${GATEWAY}`;
  const otherRow = `orvik_llm_provider_connect_invalid_response_${LLM}`;
  it.each([
    ["a key of another service", { apiKey: "tw_inf_1", apiKeys: { [GATEWAY_KEY]: "tw_inf_1" } }, unscoped],
    ["a variable more than declared", { apiKeys: { [foreignName]: "tw_gw_dev" } }, unscoped],
    [
      "a variable of another provider",
      { providerConfig: { env: [foreignName] }, apiKeys: foreignKeys },
      unscoped,
    ],
    ["a status unknown here", { credentialStatus: "odd" }, "orvik_inference_provider_list_invalid_response"],
    [
      "open consents that are no list",
      { authorizationRequests: "x" },
      "orvik_inference_provider_list_invalid_response",
    ],
  ])("are refused when the gateway brings %s", async (_what, change, message) => {
    cloud.control("set", { inferenceProviders: { [GATEWAY]: change } });
    await expect(fetched()).rejects.toThrow(message);
  });

  it.each([{ state: "odd" }, "active"])(
    "are refused with the member's credential %j",
    async (memberCredential) => {
      cloud.control("set", { llmProviders: { [LLM]: { memberCredential } } });
      await expect(fetched()).rejects.toThrow(otherRow);
    },
  );

  it("are given up when the caller does", async () => {
    const controller = new AbortController();
    cloud.control("hold", { path: "/v1/llm-providers" });
    const fetching = fetchProviders({ session, signal: controller.signal });
    await until(() => cloud.calls.length > 0);
    controller.abort();
    await expect(fetching).rejects.toThrow(/^orvik_request_failed/);
  });
});

describe("a member's consent", () => {
  const start = { providerId: GATEWAY, orgId: "org_dev" };
  const begin = (changes = {}, isCurrent = () => true) =>
    startProviderOAuth({ ...start, ...changes }, { session, signal, isCurrent });
  const path = `/v1/inference-providers/${GATEWAY}/oauth/start`;
  const page = "https://accounts.google.com/o/oauth2/v2/auth";

  it("begins on the service's own page, for the chosen credential set", async () => {
    const credentialSetId = "gcs_01hzx3v9k2m4n6p8q0r2s4t6va";
    const { authorizationUrl } = await begin({ credentialSetId });
    expect(authorizationUrl).toContain(`${page}?client_id=dev`);
    expect(cloud.calls[0]).toMatchObject({
      path: `/api/orvik${path}`,
      query: [["credentialSetId", credentialSetId]],
    });
  });

  it.each([
    ["invalid_provider", { providerId: "ipr_A/../x" }],
    ["invalid_credential_set", { credentialSetId: "gcs_1" }],
    ["organization_mismatch", { orgId: "org_other" }],
  ])("is refused without a request: %s", async (code, changes) => {
    await expect(begin(changes)).rejects.toMatchObject({ code });
    expect(cloud.calls).toEqual([]);
  });

  it("is refused when somebody else has signed in meanwhile", async () => {
    await expect(begin({}, () => false)).rejects.toMatchObject({ status: 409, code: "session_changed" });
  });

  it.each([
    undefined,
    "https://accounts.google.com/other",
    "https://accounts.google.com.evil.example/o/oauth2/v2/auth",
    "https://user@accounts.google.com/o/oauth2/v2/auth",
    `${page}#x`,
    `${page}?state=dev%2Dsession`,
  ])("is refused at %s", async (authUrl) => {
    cloud.control("fail", { path, status: 200, body: { authUrl } });
    await expect(begin()).rejects.toMatchObject({ status: 502, code: "invalid_authorization_url" });
  });
});
