import { expect, it, vi } from "vitest";
import { cloudEntry } from "../../organisation/cloud/cloud.fixture.ts";
import { probeTidewellCloudCatalog } from "./cloud-catalog.ts";
import type { CloudCatalogProbeInput } from "./contracts.ts";
import { probeInput } from "./probe.fixture.ts";

const ORIGIN = "https://cloud.example";
const ENTRY = cloudEntry(ORIGIN);
const BEARER = ENTRY.headers.Authorization;

/** Runs a probe. `outcome` is the code of a refusal, else the address of the request. */
async function probe(overrides: Partial<CloudCatalogProbeInput>) {
  const sent: string[] = [];
  const fetchImpl = async (url: unknown) => {
    sent.push(String(url));
    throw new TypeError("fetch failed");
  };
  const result = await probeTidewellCloudCatalog(probeInput(ORIGIN, { fetchImpl, ...overrides }));
  expect(result.performed).toBe(sent.length > 0);
  return { outcome: sent[0] ?? result.code, ...result };
}

const withUrl = (url: unknown) => ({ config: { ...ENTRY, url }, linkedOrvikOrigin: ORIGIN });

it.each<[string, Partial<CloudCatalogProbeInput>]>([
  ["remote_workspace_unavailable", { workspaceType: "remote" }],
  ["runtime_config_unavailable", { runtimeConfigAvailable: false }],
  ["cloud_mcp_missing", { config: null }],
  ["cloud_mcp_not_remote", { config: { ...ENTRY, type: "local" } }],
  ["cloud_mcp_disabled", { config: { ...ENTRY, enabled: undefined } }],
  ["invalid_endpoint", { config: { ...ENTRY, url: `${ENTRY.url}/`, headers: {} } }],
  [
    "duplicate_authorization",
    { config: { ...ENTRY, headers: { authorization: "", Authorization: BEARER } } },
  ],
  ["credential_missing", { config: { ...ENTRY, headers: {} }, requestId: "not an id" }],
  ["credential_missing", { config: { ...ENTRY, headers: { Authorization: `${BEARER}\r\nX-Other: 1` } } }],
  ["credential_missing", { config: { ...ENTRY, headers: { Authorization: BEARER.replace(" ", "  ") } } }],
  ["invalid_endpoint", { requestId: "not an id" }],
  ["timeout", { signal: AbortSignal.abort() }],
])("refuses with %s and sends nothing", async (code, overrides) => {
  const result = await probe({ linkedOrvikOrigin: ORIGIN, ...overrides });
  expect(result).toMatchObject({
    outcome: code,
    status: "not-performed",
    stage: "eligibility",
    steps: [`eligibility ${code}`],
    retryable: code === "timeout",
    linkedOrvikOriginPresent: true,
  });
});

it.each([
  `${ENTRY.url}?token=1`,
  `${ENTRY.url}ish`,
  `${ENTRY.url}/status`,
  "http://cloud.example/mcp/agent",
  "https://user:word@cloud.example/mcp/agent",
  "https://@cloud.example/mcp/agent",
  "https://cloud.example:443/mcp/agent",
  "https://Cloud.example/mcp/agent",
  "https://cloud.example/other/../mcp/agent",
  // A report can't show these paths, and must not report a probe without its path.
  "https://cloud.example//mcp/agent",
  `https://cloud.example/${"a".repeat(240)}/mcp/agent`,
  42,
])("sends no credential to %s", async (url) => {
  expect(await probe(withUrl(url))).toMatchObject({
    outcome: "invalid_endpoint",
    trustSource: "not-evaluated",
  });
});

it("sends the credential to the configured address alone, and only when its origin is trusted", async () => {
  const url = `${ORIGIN}/custom/mcp/agent`;
  const { config } = withUrl(url);
  const refused = { outcome: "untrusted_endpoint", trustSource: "untrusted" };
  expect(await probe({ config })).toMatchObject({ ...refused, linkedOrvikOriginPresent: false });
  const linkedElsewhere = { config, linkedOrvikOrigin: "https://other.example" };
  expect(await probe(linkedElsewhere)).toMatchObject({ ...refused, linkedOrvikOriginPresent: true });
  expect(await probe({ config, linkedOrvikOrigin: ORIGIN })).toMatchObject({
    outcome: url,
    trustSource: "linked-orvik-origin",
  });

  const variable = "TIDEWELL_AGENT_DIAGNOSTICS_TRUSTED_ORIGINS";
  const useless = ["https://Cloud.example", `${ORIGIN}:443`, url, `${ORIGIN}?`, "https://u@cloud.example"];
  vi.stubEnv(variable, useless.join());
  expect(await probe({ config })).toMatchObject(refused);
  vi.stubEnv(variable, `not a url, ${ORIGIN}/`);
  expect(await probe({ config })).toMatchObject({ outcome: url, trustSource: "administrator-env" });
  vi.unstubAllEnvs();
});

it.each([
  ["http://127.0.0.1:8788/mcp/agent", "loopback"],
  ["http://[::1]:8788/mcp/agent", "loopback"],
  ["https://api.tidewell.example/mcp/agent", "builtin-cloud"],
  ["https://app.tidewell.example/api/orvik/mcp/agent", "builtin-cloud"],
  ["https://localhost.evil.example/mcp/agent", "untrusted"],
])("knows whose address %s is", async (url, trustSource) => {
  const { outcome, ...result } = await probe({ config: { ...ENTRY, url } });
  expect(result.trustSource).toBe(trustSource);
  expect(outcome).toBe(trustSource === "untrusted" ? "untrusted_endpoint" : url);
});
