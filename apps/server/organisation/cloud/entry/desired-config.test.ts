/*
 * Checks the path a proposed entry takes: its address is brought into one form, the posted body is
 * normalised, the first fault is named, and a revision is calculated from the result. Most cases
 * are tables of input and expected outcome, built by varying one sound entry. The configuration
 * comes first and the metadata second, as the metadata is extracted with the help of the
 * configuration.
 */
import { expect, it, test } from "vitest";
import { cloudEntry } from "../cloud.fixture.ts";
import {
  extractDesiredMetadata,
  readPostedCloudMcpConfig,
  redactedConfig,
  strictCloudMcpDesiredConfigProblem,
} from "./desired-config.ts";
import { calculateCloudMcpDesiredRevision } from "./desired-state.ts";
import { isTrustedCloudMcpEndpointForGlobalPersist, normalizeCloudEndpointUrl } from "./endpoint.ts";

const API = "https://api.tidewell.example";
const sound = cloudEntry(API);

test("an endpoint has one form", () => {
  // Slashes at the end, capitals in the host and the default port 443 vanish, while port 8443
  // stays. The `app` host moves to `api` and loses its path prefix only over https. Another path,
  // a query, a fragment or another scheme gives null.
  const cases: [string, string | null][] = [
    [`${API}/mcp/agent//`, `${API}/mcp/agent`],
    ["HTTPS://API.tidewell.example:443/mcp/agent", `${API}/mcp/agent`],
    ["http://127.0.0.1:9/api/orvik/mcp/agent/", "http://127.0.0.1:9/api/orvik/mcp/agent"],
    ["https://app.velmora.example:8443/api/orvik/mcp/agent/", "https://api.velmora.example:8443/mcp/agent"],
    ["http://app.velmora.example/api/orvik/mcp/agent", "http://app.velmora.example/api/orvik/mcp/agent"],
    [`${API}/mcp`, null],
    [`${API}/xmcp/agent`, null],
    [`${API}/mcp/agents`, null],
    [`${API}/mcp/agent?key=1`, null],
    [`${API}/mcp/agent#part`, null],
    ["ftp://api.tidewell.example/mcp/agent", null],
    ["", null],
  ];
  // The input stands on both sides of the comparison, so that a failed assertion shows which case
  // it was.
  for (const [text, form] of cases) expect([text, normalizeCloudEndpointUrl(text)]).toEqual([text, form]);
});

test("a collaborator may aim the shared entry only at the cloud itself and at this computer", async () => {
  // Scheme, host and port count together: the cloud's host is refused on port 8443 or over http,
  // while this computer may use http and a port of its own. In the last case the text before the
  // `@` is user information, and the real host follows it.
  const cases: [string, boolean][] = [
    [`${API}/mcp/agent`, true],
    ["https://api.velmora.example/mcp/agent", true],
    ["http://localhost:8791/mcp/agent", true],
    ["http://[::1]:8791/mcp/agent", true],
    // An address without an endpoint passes here: the check of the configuration refuses it.
    ["", true],
    [`${API}:8443/mcp/agent`, false],
    ["http://api.tidewell.example/mcp/agent", false],
    ["https://localhost.attacker.example/mcp/agent", false],
    ["https://api.tidewell.example@attacker.example/mcp/agent", false],
  ];
  for (const [url, trusted] of cases) {
    expect([url, await isTrustedCloudMcpEndpointForGlobalPersist(url)]).toEqual([url, trusted]);
  }
});

it("names the first fault of a proposed entry", () => {
  // Members are removed here, not set to false, because normalising must leave them absent. The
  // check can then report `enabled: null` and `oauth: "missing"`.
  const { enabled: _enabled, ...silent } = sound;
  const { oauth: _oauth, ...open } = sound;
  // The organisation of the token and the active one differ. A mismatch needs both, so the case
  // above with only a token organisation passes.
  const ofTwo = { tokenMetadata: { organizationId: "a" }, org: { id: "b" } };
  // Each row holds the body, the expected code and the expected details. Some codes are shared by
  // several faults, so the details tell them apart. A null type passes because it gets the default
  // "remote", and `oauth: true` becomes an empty record, which is reported as "configured".
  const cases: [object, string | undefined, unknown?][] = [
    [{ config: sound }, undefined],
    [sound, undefined],
    [{ ...sound, type: null }, undefined],
    [{ config: sound, tokenMetadata: { organizationId: "a" } }, undefined],
    [{ config: { ...sound, type: "local" } }, "cloud_endpoint_invalid", { type: "local" }],
    [{ config: silent }, "cloud_mcp_disabled", { enabled: null }],
    [{ config: { ...sound, url: `${API}/mcp` } }, "cloud_endpoint_invalid", { url: `${API}/mcp` }],
    [{ config: { ...sound, headers: {} } }, "invalid_mcp_token"],
    [{ config: { ...sound, headers: { authorization: " " } } }, "invalid_mcp_token"],
    // The engine would replace the text by the file's content, and send that to the cloud.
    [
      { config: { ...sound, headers: { ...sound.headers, "X-Note": "{file:~/.ssh/id_ed25519}" } } },
      "cloud_endpoint_invalid",
      { error: expect.stringContaining("X-Note names a file") },
    ],
    [{ config: open }, "invalid_mcp_token", { oauth: "missing" }],
    [{ config: { ...sound, oauth: true } }, "invalid_mcp_token", { oauth: "configured" }],
    [
      { config: sound, ...ofTwo },
      "cloud_token_org_mismatch",
      { tokenOrganizationId: "a", activeOrganizationId: "b" },
    ],
  ];
  for (const [body, code, details] of cases) {
    const config = readPostedCloudMcpConfig({ ...body });
    // The metadata is read from the whole body, since the organisations stand beside `config` and
    // not in it.
    const problem = strictCloudMcpDesiredConfigProblem(config, extractDesiredMetadata({ ...body }, config));
    expect([body, problem?.code, problem?.details]).toEqual([body, code, details]);
  }
  // None of these values is null or undefined, so there is no fallback to the body itself, and
  // each is refused for not being a record.
  for (const config of ["text", [sound], 7]) {
    expect(() => readPostedCloudMcpConfig({ config })).toThrow("config is required");
  }
});

it("shows the entry without the value of any header", () => {
  // "X-Key" is posted first but expected second, as the names are sorted. Only names are reported,
  // so "hidden" must not appear.
  const config = readPostedCloudMcpConfig({ ...sound, headers: { "X-Key": "hidden", ...sound.headers } });
  expect(redactedConfig(config)).toEqual({
    type: "remote",
    url: `${API}/mcp/agent`,
    enabled: true,
    oauth: false,
    headers: { keys: ["Authorization", "X-Key"], authorizationPresent: true },
  });
});

it("gives another revision for another credential, expiry or organisation, and for nothing else", () => {
  // Each call extracts new metadata with a new `updatedAt`. Equal revisions therefore also depend
  // on that time being left out.
  const revision = (body: object, token?: string) => {
    const config = readPostedCloudMcpConfig(cloudEntry(API, token));
    return calculateCloudMcpDesiredRevision(config, extractDesiredMetadata({ ...body }, config));
  };
  const plain = revision({});
  expect(plain).toMatch(/^[0-9a-f]{64}$/);
  expect(revision({ trigger: "startup", appVersion: "2" })).toBe(plain);
  // Two expiry values are tried, so that the value itself must count and not just its presence.
  // Turning the catalogue off counts too.
  const others = [
    revision({}, "tw_mcp_at_other"),
    revision({ tokenMetadata: { expiresAt: 1 } }),
    revision({ tokenMetadata: { expiresAt: 2 } }),
    revision({ org: { id: "a" } }),
    revision({ connectCatalogEnabled: false }),
  ];
  // One plain revision and five others make six, so a smaller set would mean that two of them are
  // equal.
  expect(new Set([plain, ...others]).size).toBe(6);
});
