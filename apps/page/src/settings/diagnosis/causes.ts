// Finds the cause behind a report's findings. One fault shows in many checks. This list names the causes in the order
// in which one leads to the next, each with the one thing to do.

export interface Cause {
  title: string;
  /**
   * In the table below, this may hold {workspace} or {global}. `findCause` puts the file in before
   * it returns a cause.
   */
  action: string;
}

export interface Finding {
  /**
   * Not read by `findCause`. `diagnose` uses it to leave out one check, and the page as the key of
   * the list.
   */
  id: string;
  /** "failed" or "warning". */
  status: string;
  /** The server's own word for it. */
  code: string;
  /**
   * This message and the action below reach the headline only if no finding has a code from the
   * table.
   */
  message: string;
  action: string;
}

const RESTART = "Wait a minute, then restart the app.";
const NEW_DOCUMENT = 'Ask your organisation for a new document, and paste it under "Organisation".';
const ASK_ADMINISTRATOR = "Tell your organisation's administrator.";
/**
 * The replacement lowers the first letter, as the sentence goes on after a comma: "If it is, tell
 * your organisation's administrator." It relies on that text containing "Tell".
 */
const LOOK_ONLINE = `Look whether this computer is online. If it is, ${ASK_ADMINISTRATOR.replace("Tell", "tell")}`;
const OWN_INSTRUCTIONS =
  'Look for "agent" and "default_agent" in {workspace}, and for files in .opencode/agent. Take out what is said there about the agent.';
/**
 * Shared by two entries that differ in what to do: one advises trying again later, the other goes
 * straight to the administrator.
 */
const BROKEN_CLOUD = "The organisation's cloud has a fault: it doesn't answer as it should.";
const CERTIFICATE = "This computer doesn't trust the certificate of the organisation's cloud.";
const INSTALL_CERTIFICATE =
  "Have your organisation's administrator install its certificate on this computer, then restart the app.";

/**
 * Exported because `diagnose` also returns it directly, when the engine gave no answer and no
 * finding explains why.
 */
export const ENGINE_AWAY: Cause = {
  title: "The engine, which runs the agent, doesn't answer.",
  action: RESTART,
};

export const CLOUD_AWAY: Cause = {
  title: "Your organisation's cloud can't be reached.",
  action: LOOK_ONLINE,
};

/**
 * The first entry with a matching code wins, whatever the findings' order or severity. Precise
 * codes therefore stand before general ones: with "dns_error" and "http_error" together, the
 * unknown address is named, not the unreachable cloud. Put a new code before those that its fault
 * brings about. A code listed twice would only count at its first place.
 */
const CAUSES: readonly (readonly [codes: readonly string[], title: string, action: string])[] = [
  [
    ["runtime_config_unreadable"],
    "The app's stored settings can't be read.",
    'Look whether the disk is full, then restart the app. If that doesn\'t help, "Fresh start" begins anew, without your conversations and keys.',
  ],
  [
    ["project_config_invalid"],
    "The engine's settings in this workspace's folder have a mistake.",
    "Mend {workspace}, or take it away.",
  ],
  [
    ["global_config_invalid"],
    "The engine's settings for all folders have a mistake.",
    "Mend {global}, or take it away.",
  ],
  [
    [
      "workspace_engine_unconfigured",
      "engine_endpoint_not_configured",
      "engine_diagnostics_request_failed",
      "engine_diagnostics_response_invalid",
    ],
    ENGINE_AWAY.title,
    ENGINE_AWAY.action,
  ],
  [
    ["connect_steering_plugin_missing", "runtime_plugin_file_missing"],
    "A part of the app is missing: the engine can't load it.",
    "Install the app again. Your conversations and settings stay.",
  ],
  [
    [
      "effective_tidewell_agent_missing",
      "effective_default_agent_mismatch",
      "effective_tidewell_agent_hidden",
      "effective_tidewell_agent_not_primary",
    ],
    "Settings of this workspace replace the app's agent.",
    OWN_INSTRUCTIONS,
  ],
  [
    ["required_connect_tools_denied_by_effective_policy", "required_connect_tools_denied_by_static_policy"],
    "Settings of the engine forbid the agent your organisation's tools.",
    'Look for "permission" and "tools" in {workspace}, and take out what denies them.',
  ],
  [
    [
      "runtime_config_unavailable",
      "cloud_mcp_missing",
      "cloud_mcp_disabled",
      "cloud_mcp_not_remote",
      "invalid_endpoint",
      "credential_missing",
    ],
    "The agent doesn't know the way to your organisation's tools.",
    NEW_DOCUMENT,
  ],
  [
    ["unauthorized", "duplicate_authorization"],
    "Your organisation's cloud doesn't accept your sign-in any more.",
    NEW_DOCUMENT,
  ],
  [
    ["forbidden"],
    "Your organisation doesn't let you use its tools, or has ended your membership.",
    "Ask its administrator.",
  ],
  [["endpoint_tls_untrusted", "endpoint_tls_incomplete_chain"], CERTIFICATE, INSTALL_CERTIFICATE],
  [
    ["endpoint_tls_interception_detected"],
    "Something on the way looks into the connection to your organisation's cloud.",
    INSTALL_CERTIFICATE,
  ],
  [
    [
      "endpoint_tls_version_handshake_fault",
      "endpoint_tls_handshake_timeout",
      "endpoint_tls_handshake_timeout_tls12_comparison_failed",
    ],
    "Something on the way holds up the connection to your organisation's cloud.",
    "Tell whoever runs this computer's network.",
  ],
  [["tls_error"], CERTIFICATE, INSTALL_CERTIFICATE],
  [["dns_error"], "The address of your organisation's cloud isn't known here.", LOOK_ONLINE],
  [
    ["redirect_rejected"],
    "The network sends the way to your organisation's cloud elsewhere, as hotels do before a sign-in.",
    "Open any website and sign in to the network. If there is nothing to sign in to, tell whoever runs it.",
  ],
  [
    ["blocked_by_network", "proxy_error"],
    "The network doesn't let this computer reach your organisation's cloud.",
    "Tell whoever runs the network.",
  ],
  [["rate_limited"], "Your organisation's cloud has been asked too often.", "Wait a few minutes."],
  [["cloud_has_fault", "gateway_unavailable"], BROKEN_CLOUD, `Try again later. ${ASK_ADMINISTRATOR}`],
  [
    [
      "connection_refused",
      "connection_reset",
      "timeout",
      "network_error",
      "endpoint_unreachable",
      "http_error",
    ],
    CLOUD_AWAY.title,
    CLOUD_AWAY.action,
  ],
  [
    [
      "mcp_route_not_found",
      "required_tools_missing",
      "cloud_catalog_mismatch",
      "invalid_content_type",
      "invalid_json",
      "invalid_utf8",
      "invalid_jsonrpc_envelope",
      "request_id_mismatch",
      "jsonrpc_error",
      "unsupported_protocol_version",
      "invalid_session_header",
      "pagination_unsupported",
      "invalid_catalog",
      "response_too_large",
    ],
    BROKEN_CLOUD,
    ASK_ADMINISTRATOR,
  ],
  [
    ["runtime_connected_engine_failed"],
    "The engine has no connection to your organisation's cloud, though the app has.",
    RESTART,
  ],
];

/** Where the engine reads its settings. */
export interface SettingsFiles {
  /**
   * An empty string means that the file isn't known, here and in `global`.
   */
  workspace: string;
  global: string;
}

/** Named in an action if the real files aren't known. */
const USUAL_FILES: SettingsFiles = {
  workspace: "opencode.json or opencode.jsonc in the workspace's folder",
  global: "opencode.json or opencode.jsonc in .config/opencode in your home",
};

/** Returns the cause, or undefined if all is well. */
export function findCause(findings: readonly Finding[], files = USUAL_FILES): Cause | undefined {
  // The status plays no part in this lookup, so a passed check with a listed code would be named
  // as a cause. Callers must hand over only findings that are wrong, as `diagnose` does.
  const codes = new Set(findings.map(({ code }) => code));
  const known = CAUSES.find(([signs]) => signs.some((sign) => codes.has(sign)));
  if (known) {
    const [, title, action] = known;
    // Fills in one placeholder, and no action has more than one. With "/home/me/engine.jsonc",
    // "Mend {workspace}, or take it away." becomes "Mend /home/me/engine.jsonc, or take it away."
    // As a function gives the replacement, a "$" in a path has no special meaning.
    const withFile = action.replace(/\{(workspace|global)\}/, (_, whose: keyof SettingsFiles) => {
      // `||` rather than `??`, because `diagnose` passes an empty string for a file that it didn't
      // learn.
      return files[whose] || USUAL_FILES[whose];
    });
    return { title, action: withFile };
  }
  // For unknown codes, the first failure goes before the first finding of another status. Without
  // findings this is undefined, which the next line passes on.
  const other = findings.find(({ status }) => status === "failed") ?? findings[0];
  return other && { title: other.message, action: other.action };
}
