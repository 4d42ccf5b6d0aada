// Explains in words for people why the agent can't use the organisation's tools, and what to do, by the server's codes.

const SIGN_IN_AGAIN = "Ask your organisation for a new document, and sign in with it.";
/**
 * Shared by the codes for which the remedy is the same. It is put together when the module loads,
 * so SIGN_IN_AGAIN must stay declared above it.
 */
const NOT_ACCEPTED = `Your organisation's cloud doesn't accept this sign-in any more. ${SIGN_IN_AGAIN}`;
const NOT_OFFERED = `This sign-in doesn't lead to your organisation's tools. ${SIGN_IN_AGAIN}`;
/**
 * For trouble on this computer, where waiting or a restart may help. CLOUD_BROKEN is for trouble
 * on the other side, which the person can't mend.
 */
const ENGINE_AWAY = "The engine doesn't answer. Wait a moment, or restart the app.";
const CLOUD_BROKEN =
  "The organisation's cloud doesn't offer its tools at the moment. Tell its administrator if that lasts.";

/**
 * The keys must match the server's codes letter by letter. If one is renamed there, its entry no
 * longer applies and people see the server's own message instead.
 */
const WORDS = new Map([
  ["invalid_mcp_token", NOT_ACCEPTED],
  ["missing_mcp_token", NOT_ACCEPTED],
  ["mcp_session_revoked", NOT_ACCEPTED],
  ["cloud_mcp_needs_auth", NOT_ACCEPTED],
  ["cloud_token_org_mismatch", `This sign-in belongs to another organisation. ${SIGN_IN_AGAIN}`],
  ["insufficient_mcp_scope", NOT_OFFERED],
  ["cloud_endpoint_invalid", NOT_OFFERED],
  ["wrong_mcp_resource", "Your organisation doesn't let you use its tools. Ask its administrator."],
  [
    "mcp_membership_revoked",
    "You are no longer a member of this organisation. Ask its administrator, or sign out.",
  ],
  ["cloud_mcp_missing", "The engine doesn't have these tools yet. Wait a moment, or restart the app."],
  ["cloud_mcp_disabled", `Your organisation's tools are switched off here. ${SIGN_IN_AGAIN}`],
  [
    "cloud_tools_denied",
    'A file with settings of the engine forbids these tools. Look under "Why can\'t the agent …?".',
  ],
  ["opencode_engine_unreachable", ENGINE_AWAY],
  ["opencode_unconfigured", ENGINE_AWAY],
  ["cloud_tools_missing", CLOUD_BROKEN],
  [
    "opencode_mcp_sync_failed",
    "The engine has no connection to the organisation's cloud. It goes on trying.",
  ],
  ["probe_unreachable", "The organisation's cloud can't be reached. Look at your internet connection."],
  ["provider_tool_projection_missing", "The chosen model can't use tools. Choose another one."],
  ["extensions_plugin_missing", "A part of the app is missing in the engine. Restart the app."],
]);

/**
 * A known code wins over the message: "probe_unreachable" gives the sentence about the internet
 * connection, whatever the server wrote. For an unknown code the message is returned unchanged, so
 * a new failure still says something.
 */
export function explainToolFailure(code: string, message: string): string {
  return WORDS.get(code) ?? message;
}
