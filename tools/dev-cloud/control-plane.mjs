// The organisation's control plane: model providers, desktop policy, uploads, the Automation runner, and connect links.
import { checked, parseJson } from "../http.mjs";
import { checkMcpToken, checkRunner, checkSession, guarded, refuse } from "./access.mjs";
import { own, put } from "./state.mjs";
import { issue, linkKey, signClaims, tick } from "./tokens.mjs";

/**
 * Limits the sum of all files in one form, not each file.
 */
const MAX_UPLOAD = 4 * 1024 * 1024;
const LEASE_MS = 60_000;
/**
 * In seconds, as the claims `iat` and `exp` are, while leases count in milliseconds.
 */
const LINK_SECONDS = 3600;

/**
 * Each group has its own kind of credential. The two routes for connect links stand outside the
 * guards: the code in the body is what admits the caller.
 */
export const controlPlane = {
  ...guarded(checkSession, {
    "GET /v1/llm-providers": ({ state }) => ({ llmProviders: rows(state.llmProviders) }),
    "GET /v1/llm-providers/:id/connect": ({ state }, id) => ({
      llmProvider: connect(state.llmProviders, id),
    }),
    "GET /v1/inference-providers": ({ state }) => ({ inferenceProviders: rows(state.inferenceProviders) }),
    "GET /v1/inference-providers/:id/connect": ({ state }, id) => ({
      inferenceProvider: connect(state.inferenceProviders, id),
    }),
    "GET /v1/inference-providers/:id/oauth/start": startGatewayConsent,
    "GET /v1/me/desktop-config": ({ state }) => state.policy,
  }),
  ...guarded(checkMcpToken, {
    "POST /v1/direct-uploads/google-workspace/drive-files"(call) {
      // The pattern fixes the order: one file, then perhaps a folder. Without the folder the id is
      // "drive_root".
      const [{ name, type, size }, folder = "root"] = upload(call, /^file( folderId)?$/);
      return { id: `drive_${folder}`, name, mimeType: type, size };
    },
    "POST /v1/direct-uploads/google-workspace/gmail-drafts"(call) {
      // The pattern puts the payload last, after one to ten files. `pop` takes it off, so that the
      // files alone remain for `attachments`.
      const parts = upload(call, /^(file ){1,10}payload$/);
      checked(parseJson(parts.pop()), { subject: "string", body: "string" });
      return { draftId: "draft_1", attachments: parts.map(({ name }) => name) };
    },
  }),
  ...guarded(checkRunner, {
    "GET /v1/automation-runner/work": ({ state }) => ({
      items: state.work.map(({ runId, commandId }) =>
        runId ? { runId } : { kind: "remote_session_create", commandId },
      ),
    }),
    "POST /v1/automation-runs/:id/claim": ({ state }, id) => {
      // Defaults only: the claimed item is spread last, so an item with its own `timeoutMs` or
      // `leaseExpiresAt` keeps it.
      const run = { attempt: 1, timeoutMs: 600_000, executionTarget: "desktop" };
      return { assignment: { ...run, leaseExpiresAt: Date.now() + LEASE_MS, ...claim(state, "runId", id) } };
    },
    "POST /v1/automation-runs/:id/heartbeat"({ state }, id) {
      // `claim` sets these to true and false unless the record already has them. A test changes
      // them in the state to end a lease or cancel a run.
      const { leaseValid, cancelRequested } = find(state.runs, id);
      return { leaseValid, cancelRequested };
    },
    "POST /v1/automation-runs/:id/events": ({ state, body }, id) => ({
      received: find(state.runs, id).events.push(body),
    }),
    "POST /v1/automation-runs/:id/complete": complete,
    "POST /v1/remote-session-commands/:id/claim": ({ state }, id) => {
      // As with runs, fields of the claimed item replace these defaults.
      const command = { kind: "remote_session_create", title: "New task", prompt: null, model: null };
      return {
        assignment: { ...command, expiresAt: Date.now() + LEASE_MS, ...claim(state, "commandId", id) },
      };
    },
    "POST /v1/remote-session-commands/:id/complete": complete,
  }),
  "POST /v1/install-connect/preview": (call) => readLink(call).claims,
  "POST /v1/install-connect/exchange"(call) {
    // `readLink` throws for a used or expired link, so the mark below is set only on success. The
    // preview sets no mark and can be repeated.
    const { link, claims } = readLink(call);
    link.used = true;
    return claims;
  },
};

/** Returns the data that the app's page would send to the server after a sign-in. */
export function handover({ state, origin }) {
  const {
    org,
    links,
    plugins,
    marketplace: { id: marketplaceId, ...marketplace },
  } = state;
  // `checkRunner` demands an `r` and compares `o` with the organisation's id, so both must be set
  // here.
  const runner = { v: 2, o: org.id, m: org.memberId, r: "runner_dev", a: origin };
  // Tokens for MCP need the prefix `tw_mcp_at_`, and `checkSession` refuses tokens that have it.
  // The session token below therefore has none.
  const headers = { Authorization: "Bearer tw_mcp_at_member" };
  // Only the first link is handed over. Without links both names are undefined, and `links` drops
  // out of the JSON.
  const [code, link] = Object.entries(links)[0] ?? [];
  return {
    session: { baseUrl: origin, token: "dev-session", orgId: org.id },
    cloud: {
      config: { type: "remote", url: `${origin}/mcp/agent`, enabled: true, headers, oauth: false },
      tokenMetadata: { organizationId: org.id, expiresAt: Date.now() + 30 * 86_400_000 },
      org: { id: org.id, name: org.name },
      appHostAuthorization: "Bearer tw_mcp_at_apphost",
    },
    runner: { baseUrl: origin, token: issue(runner), runnerId: runner.r },
    resources: snapshot(state),
    plugins: Object.values(plugins).map((resolved) => ({ resolved, marketplaceId, marketplace })),
    links: link && {
      signed: `tidewell://connect?token=${signClaims(fullClaims(link, origin))}`,
      exchange: `tidewell://connect?code=${code}&apiBaseUrl=${encodeURIComponent(origin)}`,
      ...linkKey,
    },
  };
}

/** Returns the organisation's resources, each with the time of its last change. */
function snapshot({ org, llmProviders, marketplace, plugins }) {
  // Turns `{ p1: { updatedAt: "x" } }` into the pair "p1" and "x", from which `resources` is put
  // together below.
  const stamps = Object.entries(llmProviders).map(([id, { updatedAt }]) => [id, updatedAt]);
  const stampItem = ({ id, updatedAt }) => ({ configItemId: id, lastUpdatedAt: updatedAt });
  const offered = Object.values(plugins).map(({ plugin, memberships }) => ({
    pluginId: plugin.id,
    lastUpdatedAt: plugin.updatedAt,
    configItems: memberships.map(({ configObject }) => stampItem(configObject)),
  }));
  const marketplaces = { [marketplace.id]: { lastUpdatedAt: marketplace.updatedAt, plugins: offered } };
  const resources = { llmProviders: Object.fromEntries(stamps), marketplaces };
  return { organizationId: org.id, orgMemberId: org.memberId, teamIds: [], resources };
}

/**
 * `refuse` throws, so callers need no check for a missing record. Some write to the result, so it
 * must be the stored object and not a copy.
 */
const find = (records, id) => own(records, id) ?? refuse(404, "not_found", `There is no ${id}.`);

/**
 * Lists leave out the credentials; `connect` gives them for a single provider. Absent providers
 * mean 404, but an empty object gives an empty list.
 */
const rows = (providers) =>
  Object.values(providers ?? refuse(404, "not_found", "There is no gateway.")).map(
    ({ apiKey, apiKeys, memberCredential, ...row }) => row,
  );

/**
 * The nulls make both keys present even if the provider has neither.
 */
const connect = (providers, id) => ({ apiKey: null, apiKeys: null, ...find(providers, id) });

function startGatewayConsent({ state, query }, id) {
  const chosen = query.get("credentialSetId");
  const { authorizationRequests = [] } = find(state.inferenceProviders, id);
  // Without `credentialSetId` all requests fit. Two waiting requests then give 409, and naming the
  // set of one of them leads to its address.
  const fitting = authorizationRequests.filter((one) => !chosen || one.credentialSetId === chosen);
  if (fitting.length > 1) refuse(409, "gateway_selection_required", "Choose a credential set.");
  if (fitting.length === 0) refuse(404, "not_found", "Nothing waits for a consent.");
  // Appended with "&", so the `authUrl` in the state must already have a query.
  return { authUrl: `${fitting[0].authUrl}&state=${tick()}` };
}

/** Returns the parts of a form with these names: files as they are, the others as text. */
function upload({ form = [] }, names) {
  const entries = [...form];
  // A request without a form has no names, and the empty text fits neither pattern, so it is
  // refused here. The order of the fields counts as well.
  if (!names.test(entries.map(([name]) => name).join(" "))) refuse(400, "invalid_form", `Wanted: ${names}`);
  const parts = entries.map(([, value]) => value);
  // Text parts have no `size` and add 0.
  const total = parts.reduce((sum, { size = 0 }) => sum + size, 0);
  return total > MAX_UPLOAD ? refuse(413, "file_too_large", "At most 4 MiB of files.") : parts;
}

/** Hands out an item, only once. Reports about it are collected in `runs`. */
function claim({ work, runs }, key, id) {
  const index = work.findIndex((item) => item[key] === id);
  // An item that is no longer in `work` but has a record in `runs` was handed out before: 409. If
  // there is no record either, `find` throws 404.
  if (index < 0 && find(runs, id)) refuse(409, "already_claimed", "Somebody else has it.");
  const run = { leaseValid: true, cancelRequested: false, events: [], completion: null };
  // An existing record wins over the defaults, so a test can prepare one, say with
  // `cancelRequested: true`, before the claim.
  put(runs, id, { ...run, ...own(runs, id) });
  // Nothing in this function waits, so two requests can't get the same item.
  return work.splice(index, 1)[0];
}

function complete({ state, body }, id) {
  // Serves runs and session commands alike, since `claim` files both in `runs` under their id. A
  // second report replaces the first.
  find(state.runs, id).completion = body;
  return {};
}

function readLink({ state, origin, body }) {
  const link = find(state.links, checked(body, { code: "string" }).code);
  if (link.used) refuse(409, "already_used", "The link has been used.");
  const claims = fullClaims(link, origin);
  // `exp` is in seconds. `fullClaims` counts it anew from now, so a link expires only if its own
  // claims set an `exp`: with 1, the comparison is 1000 against now, which gives 410.
  return claims.exp * 1000 < Date.now() ? refuse(410, "expired", "The link has expired.") : { link, claims };
}

function fullClaims({ claims }, origin) {
  const iat = Math.floor(Date.now() / 1000);
  // The link's own claims are spread last and replace these. The replacement is shallow: an
  // `orvik` in the link must carry both addresses.
  const standard = { iss: origin, aud: "tidewell-desktop-connect", iat, exp: iat + LINK_SECONDS };
  return {
    ...standard,
    jti: `dev-${tick()}`,
    v: 1,
    orvik: { baseUrl: origin, apiBaseUrl: origin },
    ...claims,
  };
}
