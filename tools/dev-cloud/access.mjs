// Checks access to the development cloud. The state can name a refusal for each of the organisation's tokens.
import { HttpError } from "../http.mjs";
import { own } from "./state.mjs";
import { readIssued } from "./tokens.mjs";

const REFUSALS = {
  expired: [401, "invalid_token", "The bearer token expired."],
  revoked: [403, "mcp_session_revoked", "This sign-in was revoked."],
  member: [403, "membership_required", "No membership in this organisation."],
  scope: [403, "insufficient_scope", "The token lacks a scope."],
  forbidden: [403, "forbidden", "Refused by the organisation's policy."],
  gone: [404, "not_found", "Not found."],
};
const UNKNOWN = [401, "invalid_token", "Unknown bearer token."];
const APP_HOST_CAPABILITIES = "nnb-onv-lycs-w2";

/** @returns {never} */
export function refuse(status, code, message) {
  throw new HttpError(status, message, code);
}

export const bearer = ({ headers }) => /^Bearer +(\S+)$/i.exec(headers.authorization ?? "")?.[1];

/** Wraps routes, so that their handlers run only after the check. */
export const guarded = (check, routes) =>
  Object.fromEntries(
    Object.entries(routes).map(([route, handler]) => [
      route,
      (call, ...names) => {
        check(call);
        return handler(call, ...names);
      },
    ]),
  );

/** Checks a request to the control plane: a session token and its organisation. */
export function checkSession(call) {
  const token = bearer(call);
  if (!token || token.startsWith("tw_mcp_at_")) refuse(...UNKNOWN);
  checkIsActive(call, token);
  const named = ["x-tidewell-org-id", "x-tidewell-legacy-org-id"].map((name) => call.headers[name]);
  if (named.some((id) => id !== call.state.org.id))
    refuse(403, "organization_mismatch", "The session belongs to another organisation.");
}

/** Checks a request to the cloud MCP endpoint. Returns "member" or "appHost". */
export function checkMcpToken(call) {
  const token = bearer(call);
  if (!token) refuse(401, "missing_mcp_token", "Provide a bearer token with MCP scope.");
  if (!token.startsWith("tw_mcp_at_")) refuse(...UNKNOWN);
  checkIsActive(call, token);
  if (!token.startsWith("tw_mcp_at_apphost")) return "member";
  if (call.headers["x-tidewell-mcp-client-capabilities"] !== APP_HOST_CAPABILITIES)
    refuse(...REFUSALS.forbidden);
  return "appHost";
}

export function checkRunner(call) {
  const credential = readIssued(bearer(call));
  if (!credential?.r) refuse(401, "invalid_runner", "Unknown runner credential.");
  if (credential.o !== call.state.org.id) refuse(...REFUSALS.forbidden);
}

function checkIsActive({ state }, token) {
  const standing = own(state.tokens, token);
  if (standing !== "active") refuse(...(own(REFUSALS, standing) ?? UNKNOWN));
}
