// Lists every reason why the agent can't use the organisation's cloud, with texts for people and codes for programs.
import type { CloudMcpFailureInput } from "./contracts.ts";

const RECONNECT = "Reconnect TideWell Cloud";
const RECONNECT_OR_UPDATE = "Reconnect TideWell Cloud or update TideWell";
const RECONNECT_OR_SUPPORT = "Reconnect TideWell Cloud or contact TideWell support";
const CHECK_POLICY = "Check organization policy and resource access";
const RESTART_ENGINE = "Restart OpenCode or retry when the engine is reachable";
const NOT_READY = "OpenCode request failed while checking tidewell-cloud MCP readiness.";

/**
 * The fixed part of each failure. The code that raises it adds the details, and `retryable` if that depends on them.
 */
export const CLOUD_MCP_FAILURES = {
  // The stored entry
  entryNotRemote: {
    code: "cloud_endpoint_invalid",
    stage: "desired_config",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "tidewell-cloud must be configured as a remote MCP endpoint.",
  },
  entryDisabled: {
    code: "cloud_mcp_disabled",
    stage: "desired_config",
    retryable: false,
    recommendedAction: "Enable Agent access in Settings → Connect",
    message: "tidewell-cloud desired config is disabled.",
    aliases: ["cloud_disabled"],
  },
  endpointInvalid: {
    code: "cloud_endpoint_invalid",
    stage: "desired_config",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "tidewell-cloud URL must be a valid http(s) endpoint at /mcp/agent.",
  },
  authorizationMissing: {
    code: "invalid_mcp_token",
    stage: "desired_config",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "tidewell-cloud desired config is missing an Authorization header.",
    aliases: ["tidewell_cloud_auth_required"],
  },
  oauthNotOff: {
    code: "invalid_mcp_token",
    stage: "desired_config",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "tidewell-cloud desired config must use the minted bearer token, not OAuth.",
    aliases: ["tidewell_cloud_auth_invalid"],
  },
  organizationMismatch: {
    code: "cloud_token_org_mismatch",
    stage: "desired_config",
    retryable: false,
    recommendedAction: "Choose the matching organization, then Repair and test",
    message: "tidewell-cloud token organization does not match the active organization.",
  },
  entryInvalid: {
    code: "cloud_endpoint_invalid",
    stage: "desired_config",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "tidewell-cloud desired config is not a valid remote MCP config.",
  },
  nothingStored: {
    code: "cloud_mcp_missing",
    stage: "desired_config",
    retryable: false,
    recommendedAction: "Connect TideWell Cloud",
    message: "No global tidewell-cloud MCP desired config is persisted.",
    aliases: ["cloud_desired_missing"],
  },

  // Before the engine is asked
  workspaceAmbiguous: {
    code: "workspace_directory_ambiguous",
    stage: "prerequisites",
    retryable: false,
    recommendedAction: "Set an explicit OpenCode directory for this remote workspace",
    message: "Remote workspace has no exact OpenCode directory, so Cloud MCP readiness cannot be claimed.",
  },
  workspaceElsewhere: {
    code: "workspace_remote",
    stage: "prerequisites",
    retryable: false,
    recommendedAction: "Sign in to the organization on the computer where the workspace is",
    message: "This workspace is on another computer, to which your sign-in is not sent.",
  },
  engineUnconfigured: {
    code: "opencode_unconfigured",
    stage: "prerequisites",
    retryable: false,
    recommendedAction: "Start or attach an OpenCode engine for this workspace",
    message: "OpenCode base URL is missing for this workspace.",
  },
  toolsDenied: {
    code: "cloud_tools_denied",
    stage: "prerequisites",
    retryable: false,
    recommendedAction: "Remove project/global OpenCode tool denies for tidewell-cloud tools",
    message: "OpenCode configuration denies one or more tidewell-cloud tools.",
  },

  // Requests to the engine
  mcpStatusUnreachable: {
    code: "opencode_engine_unreachable",
    stage: "engine_delivery",
    retryable: true,
    recommendedAction: RESTART_ENGINE,
    message: "OpenCode request failed while checking MCP status.",
    aliases: ["opencode_unreachable"],
  },
  mcpStatusRefused: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: false,
    recommendedAction: "Check OpenCode MCP status support",
    message: "OpenCode request failed while checking MCP status.",
    aliases: ["cloud_connection_failed"],
  },
  toolIdsUnsupported: {
    code: "opencode_tool_ids_unsupported",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: "Update TideWell",
    message: "OpenCode does not support listing tool IDs.",
  },
  toolIdsUnavailable: {
    code: "opencode_tool_ids_unavailable",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: "Update TideWell",
    message: NOT_READY,
  },
  providersUnavailable: {
    code: "provider_tool_projection_missing",
    stage: "provider_projection",
    retryable: false,
    recommendedAction: "Update TideWell",
    message: NOT_READY,
    aliases: ["provider_projection_unavailable"],
  },
  /** Replace its stage by that of the call. */
  engineUnreachable: {
    code: "opencode_engine_unreachable",
    stage: "engine_delivery",
    retryable: true,
    recommendedAction: RESTART_ENGINE,
    message: "OpenCode engine is not reachable.",
    aliases: ["opencode_unreachable"],
  },

  // The entry's status in the engine
  statusMissing: {
    code: "cloud_mcp_missing",
    stage: "engine_delivery",
    retryable: true,
    recommendedAction: "Run reconcile to register tidewell-cloud with OpenCode",
    message: "OpenCode does not report an tidewell-cloud MCP status.",
    aliases: ["cloud_status_missing"],
  },
  statusDisabled: {
    code: "cloud_mcp_disabled",
    stage: "engine_delivery",
    retryable: false,
    recommendedAction: "Enable the tidewell-cloud MCP entry",
    message: "tidewell-cloud MCP is disabled.",
    aliases: ["cloud_disabled"],
  },
  statusNeedsAuth: {
    code: "cloud_mcp_needs_auth",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "tidewell-cloud MCP needs authentication.",
    aliases: ["tidewell_cloud_auth_required"],
  },
  statusNeedsClientRegistration: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: false,
    recommendedAction: RECONNECT_OR_UPDATE,
    message: "tidewell-cloud MCP needs OAuth client registration.",
    aliases: ["tidewell_cloud_client_registration_required"],
  },
  statusNotConnected: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: true,
    recommendedAction: "Retry reconcile",
    message: "tidewell-cloud MCP is not connected.",
    aliases: ["cloud_connection_failed"],
  },

  // The endpoint's answer to the engine
  tokenExpired: {
    code: "invalid_mcp_token",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "tidewell-cloud token is expired.",
    aliases: ["tidewell_cloud_token_expired"],
  },
  tokenMissing: {
    code: "missing_mcp_token",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: "Refresh TideWell Cloud authentication",
    message: "tidewell-cloud token is missing.",
    aliases: ["tidewell_cloud_auth_required"],
  },
  tokenInvalid: {
    code: "invalid_mcp_token",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "tidewell-cloud authentication failed.",
    aliases: ["tidewell_cloud_auth_invalid"],
  },
  sessionRevoked: {
    code: "mcp_session_revoked",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "tidewell-cloud session was revoked.",
  },
  membershipRequired: {
    code: "mcp_membership_revoked",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: "Ask an organization admin to grant access",
    message: "TideWell Cloud membership is required.",
    aliases: ["tidewell_cloud_membership_required"],
  },
  scopeMissing: {
    code: "insufficient_mcp_scope",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: "Reconnect TideWell Cloud with the required scopes",
    message: "tidewell-cloud token is missing required scopes.",
    aliases: ["tidewell_cloud_scope_missing"],
  },
  resourceForbidden: {
    code: "wrong_mcp_resource",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: CHECK_POLICY,
    message: "TideWell Cloud denied access to this resource.",
    aliases: ["tidewell_cloud_resource_forbidden"],
  },
  resourceNotFound: {
    code: "wrong_mcp_resource",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: "Reconnect TideWell Cloud or choose an accessible organization",
    message: "TideWell Cloud resource was not found.",
    aliases: ["tidewell_cloud_resource_not_found"],
  },
  clientRegistrationRequired: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: false,
    recommendedAction: RECONNECT_OR_UPDATE,
    message: "tidewell-cloud needs client registration.",
    aliases: ["tidewell_cloud_client_registration_required"],
  },
  connectionFailed: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: true,
    recommendedAction: "Retry reconcile or reconnect TideWell Cloud",
    message: "tidewell-cloud MCP connection failed.",
    aliases: ["cloud_connection_failed"],
  },

  // Registration in the engine
  registrationFailed: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: false,
    recommendedAction: "Retry reconcile after OpenCode is reachable",
    message: "Failed to dynamically register tidewell-cloud with OpenCode.",
    aliases: ["cloud_registration_failed"],
  },
  registrationHeldBack: {
    code: "opencode_mcp_sync_failed",
    stage: "engine_delivery",
    retryable: true,
    recommendedAction: "Wait for the running turn to end, or stop it",
    message:
      "tidewell-cloud waits for a running turn: OpenCode takes the new configuration once it has ended.",
    aliases: ["cloud_registration_held_back"],
  },

  // The endpoint's own answer, without the engine
  probeConfigUnusable: {
    code: "cloud_tools_missing",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: RECONNECT_OR_SUPPORT,
    message: "The persisted TideWell Cloud MCP config cannot be used for direct tools/list verification.",
  },
  probeUnauthorized: {
    code: "invalid_mcp_token",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: RECONNECT,
    message: "The TideWell Cloud MCP endpoint rejected the persisted Authorization header.",
    aliases: ["tidewell_cloud_auth_invalid"],
  },
  probeForbidden: {
    code: "wrong_mcp_resource",
    stage: "transport_auth",
    retryable: false,
    recommendedAction: CHECK_POLICY,
    message: "The TideWell Cloud MCP endpoint denied access to this resource.",
    aliases: ["tidewell_cloud_resource_forbidden"],
  },
  probeInitializeFailed: {
    code: "cloud_tools_missing",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: RECONNECT_OR_SUPPORT,
    message: "The TideWell Cloud MCP endpoint initialize request failed during direct verification.",
  },
  probeToolsListFailed: {
    code: "cloud_tools_missing",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: RECONNECT_OR_SUPPORT,
    message: "The TideWell Cloud MCP endpoint tools/list request failed during direct verification.",
  },
  probeToolsListUnreadable: {
    code: "cloud_tools_missing",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: RECONNECT_OR_SUPPORT,
    message: "The TideWell Cloud MCP endpoint tools/list response could not be parsed.",
  },
  probeToolsMissing: {
    code: "cloud_tools_missing",
    stage: "tool_registration",
    retryable: false,
    recommendedAction: RECONNECT_OR_SUPPORT,
    message: "The TideWell Cloud MCP endpoint tools/list is missing required unprefixed tools.",
  },
  probeUnreachable: {
    code: "probe_unreachable",
    stage: "tool_registration",
    retryable: true,
    recommendedAction:
      "Check this machine's network path (proxy/TLS trust) to the Cloud MCP endpoint. The engine's own MCP connection is authoritative.",
    message:
      "The TideWell server could not reach the Cloud MCP endpoint for direct verification (transport error before any HTTP response). This does not indicate missing tools.",
  },

  // The tools that the engine offers the model
  modelMissing: {
    code: "provider_tool_projection_missing",
    stage: "provider_projection",
    retryable: false,
    recommendedAction: "Choose a model that can use TideWell Cloud tools",
    message: "The selected provider/model was not found in OpenCode provider catalog.",
    aliases: ["provider_projection_missing"],
  },
  modelWithoutTools: {
    code: "provider_tool_projection_missing",
    stage: "provider_projection",
    retryable: false,
    recommendedAction: "Choose a model that can use TideWell Cloud tools",
    message: "The selected provider/model does not support tool calling.",
    aliases: ["provider_projection_missing"],
  },
  pluginsMissing: {
    code: "extensions_plugin_missing",
    stage: "plugin_load",
    retryable: true,
    recommendedAction: "Reload the OpenCode engine so TideWell extensions are loaded",
    message: "TideWell extension plugin canary tools are missing.",
  },
} as const satisfies Record<string, CloudMcpFailureInput>;
