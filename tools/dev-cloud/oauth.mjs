// The authorisation server of the remote MCP server `/mcp`. The library handles the protocol. Clients, codes and tokens
// are signed texts.
import { InvalidGrantError } from "@modelcontextprotocol/sdk/server/auth/errors.js";
import { createOAuthMetadata, mcpAuthRouter } from "@modelcontextprotocol/sdk/server/auth/router.js";
import { createMcpExpressApp } from "@modelcontextprotocol/sdk/server/express.js";
import { Reply, STREAMING } from "../http.mjs";
import { bearer, refuse } from "./access.mjs";
import { own } from "./state.mjs";
import { issue, readIssued, tick } from "./tokens.mjs";

const SCOPE = "mcp";
/**
 * Ten minutes, for codes alone: access tokens live for `expiresIn` of the state, and refresh
 * tokens have no practical end.
 */
const CODE_MS = 600_000;
const SERVER_AT_RESOURCE = "/.well-known/oauth-authorization-server/mcp";
const OPENID = "/.well-known/openid-configuration";

export const authorisationServer = {
  "ANY /authorize": passToLibrary,
  "ANY /token": passToLibrary,
  "ANY /register": passToLibrary,
  "ANY /revoke": passToLibrary,
  "GET /.well-known/**": serveDocument,
  "GET /mcp/.well-known/**": serveDocument,
};

/** Returns the answer that starts a sign-in, or undefined for a caller who is signed in. */
export function challenge(call) {
  if (readToken(call.state, "access", bearer(call))) return undefined;
  const address = call.origin + places(call.state).resource;
  const headers = { "www-authenticate": `Bearer resource_metadata="${address}"` };
  return new Reply(401, { error: "invalid_token", message: "Sign in first." }, headers);
}

/**
 * Entries in the state win over these defaults. Moving `server` to the path below `/mcp` also
 * changes the issuer in `libraryOptions`.
 */
const places = ({ oauth }) => ({
  resource: "/.well-known/oauth-protected-resource/mcp",
  server: "/.well-known/oauth-authorization-server",
  ...oauth.places,
});

function libraryOptions({ state, origin }) {
  // Clients look for a document below the resource's path only if the issuer has that path.
  const issuerUrl = new URL(places(state).server === SERVER_AT_RESOURCE ? "/mcp" : "/", origin);
  // The provider gets the issuer exactly as the documents spell it, with the slash that `href`
  // adds to a bare origin, because clients compare `iss` as text.
  const provider = createProvider(state, issuerUrl.href);
  const steps = ["authorization", "token", "clientRegistration", "revocation"];
  const unlimited = Object.fromEntries(steps.map((step) => [`${step}Options`, { rateLimit: false }]));
  return { issuerUrl, baseUrl: new URL(origin), scopesSupported: [SCOPE], provider, ...unlimited };
}

/** Gives the request to the library. The body was read before, so the library finds it in `req.body`. */
function passToLibrary(call) {
  const { req, res, state, body, text } = call;
  req.body = body ?? Object.fromEntries(new URLSearchParams(text));
  const { grant_type, refresh_token } = req.body;
  const { refusal } = state.oauth;
  // A refusal set in the state replaces the library's answer only if the refresh token can't be
  // used any more. Valid ones and other grants go on to the library.
  if (refusal && grant_type === "refresh_token" && !readToken(state, "refresh", refresh_token))
    return new Reply(refusal.status, refusal.body, { "content-type": refusal.type ?? "application/json" });
  // Built anew for each request, so changes to the state take effect at once.
  createMcpExpressApp().use(mcpAuthRouter(libraryOptions(call)))(req, res);
  return STREAMING;
}

function serveDocument(call) {
  const options = libraryOptions(call);
  const { resource, server } = places(call.state);
  if (call.path === resource) {
    const servers = [options.issuerUrl.href];
    return { resource: `${call.origin}/mcp`, authorization_servers: servers, scopes_supported: [SCOPE] };
  }
  if (call.path !== server) refuse(404, "not_offered");
  return {
    ...createOAuthMetadata(options),
    authorization_response_iss_parameter_supported: true,
    ...(server === OPENID && {
      jwks_uri: `${call.origin}/jwks`,
      subject_types_supported: ["public"],
      id_token_signing_alg_values_supported: ["RS256"],
    }),
  };
}

/** @returns {any} what this cloud needs of the library's provider; it checks access tokens itself */
function createProvider(state, issuer) {
  const readClient = (id) => {
    // A client's id is its signed registration. For a text not issued here `at` is undefined, and
    // the comparison is false. After a revocation at 1000, a client of 1000 is refused and one of
    // 1001 accepted.
    const { registration, at } = readIssued(id) ?? {};
    return at > (state.oauth.revoked?.clients ?? 0) ? { ...registration, client_id: id } : undefined;
  };
  return {
    clientsStore: {
      getClient: (id) => own(state.oauth.clients, id) ?? readClient(id),
      registerClient: (registration) => readClient(issue({ registration, at: tick() })),
    },
    authorize(client, { state: given, redirectUri, codeChallenge, scopes }, res) {
      if (state.oauth.exactRedirects && !client.redirect_uris.includes(redirectUri))
        return res.status(400).json({ error: "invalid_request", message: "Unregistered redirect URI" });
      // Without `ask`, consent is taken as given. With it, the first request gets the page, whose
      // form sends the same query again with `consent` added.
      const { consent = !state.oauth.ask && "allow", ...query } = res.req.query;
      if (!consent) return res.send(consentPage(query));
      const grant = {
        client: client.client_id,
        scope: scopes.join(" ") || SCOPE,
        redirectUri,
        codeChallenge,
      };
      const isAllowed = consent === "allow";
      const outcome = isAllowed ? { code: newToken("code", grant, CODE_MS) } : { error: "access_denied" };
      const target = new URL(redirectUri);
      // `set` would write a missing `state` as the text "undefined".
      for (const [name, value] of Object.entries({ ...outcome, state: given, iss: issuer }))
        if (value !== undefined) target.searchParams.set(name, value);
      res.redirect(302, target.href);
    },
    // The library checks the verifier against this challenge before it calls
    // `exchangeAuthorizationCode`, which therefore ignores it. Reading the grant doesn't use up
    // the code.
    challengeForAuthorizationCode: (client, code) => readGrant(state, "code", code, client).codeChallenge,
    exchangeAuthorizationCode(client, code, _verifier, redirectUri) {
      const grant = readGrant(state, "code", code, client);
      // Checked before `exchange`, so a wrong redirect URI doesn't use up the code.
      if (grant.redirectUri !== redirectUri) throw new InvalidGrantError("Another redirect URI");
      return exchange(state, grant);
    },
    exchangeRefreshToken: (client, token) => exchange(state, readGrant(state, "refresh", token, client)),
    revokeToken(client, { token }) {
      // An unknown token or another client's is passed over without an error. Only the given token
      // ends: its partner from the same exchange has its own `at`.
      const value = readIssued(token);
      if (value?.client === client.client_id) spend(state, value);
    },
  };
}

function newToken(kind, details, lifetimeMs = Number.MAX_SAFE_INTEGER) {
  // `at` is also the token's identity, under which `spend` marks it, so no two tokens may share
  // one.
  const at = tick();
  return issue({ ...details, kind, at, expires: at + lifetimeMs });
}

/** Uses up a code or refresh token, and returns new tokens. */
function exchange(state, grant) {
  // Spent first, so a second use of the same code or refresh token fails in `readGrant`.
  spend(state, grant);
  const { client, scope } = grant;
  const { expiresIn: expires_in } = state.oauth;
  // The state gives seconds: 3600 becomes 3,600,000 ms here, while the answer keeps 3600.
  const access_token = newToken("access", { client, scope }, expires_in * 1000);
  const refresh_token = newToken("refresh", { client, scope });
  return { access_token, token_type: "Bearer", expires_in, refresh_token, scope };
}

function readGrant(state, kind, token, { client_id }) {
  const grant = readToken(state, kind, token);
  // A token that can't be used gives undefined, which differs from the client's id, so one check
  // covers both cases.
  if (grant?.client !== client_id) throw new InvalidGrantError("Unknown, expired or used");
  return grant;
}

/** Returns undefined for a token that is unknown, expired, used or revoked. */
function readToken({ oauth }, kind, token) {
  const value = readIssued(token);
  // Codes, tokens and client ids are all signed alike, so only the kind keeps a refresh token from
  // passing as an access token.
  if (value?.kind !== kind || value.expires <= Date.now()) return undefined;
  return value.at <= oauth.revoked?.[kind] || own(oauth.spent, value.at) ? undefined : value;
}

function spend({ oauth }, { at }) {
  oauth.spent = { ...oauth.spent, [at]: true };
}

/** Revokes everything that was issued so far, of each kind that is true in `kinds`. */
export function revokeAll({ oauth }, kinds) {
  // One tick serves all kinds. It is later than those before, so `<=` in `readToken` catches what
  // they marked, and the next token is later again. With { access: true, refresh: false } only the
  // mark of `access` moves.
  const now = tick();
  const revoked = Object.entries(kinds).flatMap(([kind, isMeant]) => (isMeant ? [[kind, now]] : []));
  oauth.revoked = { ...oauth.revoked, ...Object.fromEntries(revoked) };
}

function consentPage(query) {
  const escaped = (text) => String(text).replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);
  const field = ([name, value]) => `<input type="hidden" name="${escaped(name)}" value="${escaped(value)}">`;
  const button = (name) => `<button name="consent" value="${name}">${name}</button>`;
  const parts = [...Object.entries(query).map(field), button("allow"), button("refuse")];
  // The form has no action or method, so the browser sends it by GET to the same address, with the
  // hidden fields as the new query.
  return `<!doctype html><title>Sign in</title><form>${parts.join("")}</form>`;
}
