// What the modules of the organisation's cloud share: constants and records. It imports none of them.

import type { JsonRecord } from "@tidewell/base/values.ts";
import type { McpToolDeny } from "../../mcp/entries/tool-denies.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "../../platform/model/cloud-names.ts";

export * from "../../platform/model/cloud-names.ts";

/** As the endpoint itself lists them. */
export const TIDEWELL_CLOUD_DIRECT_TOOL_NAMES = ["search_capabilities", "execute_capability"] as const;
/** As the engine names them. */
export const TIDEWELL_CLOUD_EXPECTED_TOOLS = TIDEWELL_CLOUD_DIRECT_TOOL_NAMES.map(prefixedCloudToolId);
/** Tools of the product's engine plugins; with them there, the plugins are loaded. */
export const TIDEWELL_CLOUD_PLUGIN_CANARIES = ["tidewell_docs_search", "tidewell_query"] as const;
/** The waits before each look at the engine's MCP status after a registration. */
export const POLL_DELAYS_MS = [0, 250, 750, 1500, 3000] as const;

export function prefixedCloudToolId(toolName: string): string {
  return `${TIDEWELL_CLOUD_MCP_NAME}_${toolName}`;
}

/**
 * The entry `tidewell-cloud` as it is stored: `type`, `url`, `enabled`, `headers`, `oauth`, `timeout`. Other
 * versions wrote some of them, so only a check says what a member holds.
 */
export type CloudMcpDesiredConfig = JsonRecord;

export type FlatRecord = Record<string, string | number | boolean | null>;

export interface CloudMcpTokenHealth {
  present: boolean;
  metadata: FlatRecord;
}

/** What travels with a desired configuration. Never stored. */
export interface CloudMcpDesiredMetadata {
  token: CloudMcpTokenHealth;
  org?: FlatRecord;
  app?: FlatRecord;
  connectCatalogEnabled: boolean;
  /** What started the delivery. */
  trigger?: string;
  updatedAt: number;
}

export interface CloudMcpRedactedConfig {
  type: "remote";
  url: string;
  enabled?: boolean;
  oauth?: boolean | "configured";
  timeout?: number;
  headers?: { keys: string[]; authorizationPresent: boolean };
}

export interface CloudMcpDesiredState {
  present: boolean;
  revision: string | null;
  config: CloudMcpDesiredConfig | null;
  redactedConfig: CloudMcpRedactedConfig | null;
  metadata: CloudMcpDesiredMetadata;
  validationProblem?: CloudMcpFailureInput;
}

export type CloudMcpFailureStage =
  | "desired_config"
  | "prerequisites"
  | "engine_delivery"
  | "transport_auth"
  | "tool_registration"
  | "provider_projection"
  | "plugin_load";

export type CloudMcpPhase =
  | "ready"
  | "missing_desired"
  | "workspace_ambiguous"
  | "engine_unconfigured"
  | "engine_unreachable"
  | "engine_missing"
  | "engine_disabled"
  | "engine_needs_auth"
  | "engine_needs_client_registration"
  | "registration_failed"
  | "denied_by_tools"
  | "tool_ids_unsupported"
  | "cloud_tools_missing"
  | "provider_projection_missing"
  | "extensions_plugin_missing"
  | "engine_failed";

/** A reason why the cloud can't be used, as it is raised; `failure` makes the record of it. */
export interface CloudMcpFailureInput {
  code: string;
  stage: CloudMcpFailureStage;
  retryable: boolean;
  /** What the person should do. */
  recommendedAction: string;
  message: string;
  /** Further names of the same condition. */
  aliases?: readonly string[];
  details?: unknown;
}

/** The record that reports and answers carry: nothing in it holds a credential. */
export interface CloudMcpFailure {
  code: string;
  stage: CloudMcpFailureStage;
  retryable: boolean;
  recommendedAction: string;
  message: string;
  aliases?: string[];
  requestId?: string;
  referenceId?: string;
  details?: unknown;
}

export type CloudMcpDeliveryState = "not_desired" | "pending" | "registering" | "ready" | "failed" | "stale";

export interface CloudMcpDeliverySnapshot {
  state: CloudMcpDeliveryState;
  desiredRevision: string | null;
  appliedRevision: string | null;
  updatedAt: number | null;
  appliedAt: number | null;
  lastAttemptAt: number | null;
  trigger?: string;
  failure?: CloudMcpFailure;
}

/** Expected ids, in their order, that were found and that were not. */
export interface PresentMissingSplit {
  expected: string[];
  present: string[];
  missing: string[];
}

export interface TransportErrorRecord {
  message: string;
  name?: string;
  code?: string;
  errno?: number;
  syscall?: string;
}

export interface TransportErrorDescription extends TransportErrorRecord {
  /** The direct cause first. */
  causes?: TransportErrorRecord[];
}

export interface DirectProbeStep {
  step: "initialize" | "initialized_notice" | "tools_list";
  ok: boolean;
  httpStatus?: number;
  latencyMs: number;
  error?: TransportErrorDescription;
}

export interface DirectProbeTrace {
  endpoint: string | null;
  startedAt: string;
  latencyMs: number;
  protocolVersion: string | null;
  serverInfo: { name: string | null; version: string | null } | null;
  steps: DirectProbeStep[];
}

/** What the cloud endpoint itself answered, without the engine. */
export interface DirectCloudToolsProbe extends PresentMissingSplit {
  checked: boolean;
  source: "mcp_tools_list";
  trace?: DirectProbeTrace;
  error?: unknown;
  failure?: CloudMcpFailure;
}

export interface EngineCloudStatus {
  status: string;
  error?: unknown;
}

export type EngineInspection =
  | { checked: false }
  | {
      checked: true;
      cloudPresent: boolean;
      serverCount: number;
      servers: { name: string; status: unknown; error?: string }[];
    };

export interface SelectedModel {
  provider: string;
  model: string;
}

/** Whether the chosen model receives the cloud's tools. */
export interface ProviderProjection {
  checked: boolean;
  provider?: string;
  model?: string;
  source?: "experimental_tool" | "provider_capability";
  limitation?: string;
  modelExists?: boolean;
  toolCalling?: boolean | null;
  present: string[];
  missing: string[];
  error?: unknown;
  failure?: CloudMcpFailure;
}

export interface ExperimentalToolIds extends PresentMissingSplit {
  checked: boolean;
  includesMcpTools: boolean | null;
  limitation?: string;
  error?: unknown;
}

export interface ExperimentalProviderTools extends ExperimentalToolIds {
  provider?: string;
  model?: string;
}

export interface EngineVersionProbe {
  expectedVersion: string | null;
  actualVersion: string | null;
  probe: "ok" | "unavailable" | "not_checked";
  error?: unknown;
}

export interface CompatibilitySnapshot {
  tidewell: { serverVersion: string | null; app: FlatRecord | null };
  opencode: EngineVersionProbe;
  pluginFileHashes: { name: string; sha256: string | null; error?: string }[];
  supportedFeatures: JsonRecord;
  experimentalToolIds: ExperimentalToolIds;
  experimentalProviderTools: ExperimentalProviderTools;
}

/** Whether the agent of one workspace can use the cloud now; if not, what is wrong first and what helps. */
export interface CloudMcpHealth {
  schemaVersion: 1;
  phase: CloudMcpPhase;
  usable: boolean;
  usableByCurrentModel: boolean | null;
  connectCatalogEnabled: boolean;
  appHostAuthorizationReady: boolean | null;
  workspace: { id: string; type: string; directory: string | null; path: string };
  desired: {
    present: boolean;
    name: string;
    revision: string | null;
    config: CloudMcpRedactedConfig | null;
    token: CloudMcpTokenHealth;
    org?: FlatRecord;
    app?: FlatRecord;
    updatedAt: number;
  };
  delivery: CloudMcpDeliverySnapshot;
  engine: EngineCloudStatus;
  engineInspection: EngineInspection;
  tools: PresentMissingSplit & {
    direct: DirectCloudToolsProbe;
    providerProjection: Omit<ProviderProjection, "failure">;
  };
  pluginCanaries: PresentMissingSplit;
  compatibility: CompatibilitySnapshot;
  toolDenies: McpToolDeny[];
  firstFailure: CloudMcpFailure | null;
  checkedAt: string;
  durationMs: number;
  /** Only in answers that have read the organisation's connections. */
  connectCatalogDiagnostic?: ConnectMcpCatalogDiagnostic;
}

/** The outcome of reading the organisation's connections. */
export type ConnectMcpCatalogDiagnostic =
  | "ready"
  | "empty"
  | "untrusted_origin"
  | "missing_app_host_auth"
  | "discovery_unavailable"
  | "invalid_catalog"
  | "invalid_proxy_descriptor";
