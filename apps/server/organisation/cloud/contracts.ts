// Defines constants and records that the modules of the organisation's cloud share. It imports none of these modules.

import type { JsonRecord } from "@tidewell/base/values.ts";
import type { McpToolDeny } from "../../mcp/entries/tool-denies.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "../../platform/model/cloud-names.ts";

export * from "../../platform/model/cloud-names.ts";

/** The tools' names at the endpoint itself. */
export const TIDEWELL_CLOUD_DIRECT_TOOL_NAMES = ["search_capabilities", "execute_capability"] as const;
/** The tools' names in the engine. */
export const TIDEWELL_CLOUD_EXPECTED_TOOLS = TIDEWELL_CLOUD_DIRECT_TOOL_NAMES.map(prefixedCloudToolId);
/** Tools of the product's engine plugins. If they exist, the plugins are loaded. */
export const TIDEWELL_CLOUD_PLUGIN_CANARIES = ["tidewell_docs_search", "tidewell_query"] as const;
/** The waits before each look at the engine's MCP status after a registration. */
export const POLL_DELAYS_MS = [0, 250, 750, 1500, 3000] as const;

export function prefixedCloudToolId(toolName: string): string {
  return `${TIDEWELL_CLOUD_MCP_NAME}_${toolName}`;
}

/**
 * The entry `tidewell-cloud` as it is stored: `type`, `url`, `enabled`, `headers`, `oauth`, `timeout`. Other versions
 * have written some of these entries, so check the type of each member.
 */
export type CloudMcpDesiredConfig = JsonRecord;

export type FlatRecord = Record<string, string | number | boolean | null>;

export interface CloudMcpTokenHealth {
  present: boolean;
  metadata: FlatRecord;
}

/** Details that come with a desired configuration. Never stored. */
export interface CloudMcpDesiredMetadata {
  token: CloudMcpTokenHealth;
  org?: FlatRecord;
  app?: FlatRecord;
  connectCatalogEnabled: boolean;
  /** The event that started the delivery. */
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

/** A reason why the cloud can't be used. `failure` turns it into a record. */
export interface CloudMcpFailureInput {
  code: string;
  stage: CloudMcpFailureStage;
  retryable: boolean;
  /** The advice for the person. */
  recommendedAction: string;
  message: string;
  /** Other codes for the same condition. */
  aliases?: readonly string[];
  details?: unknown;
}

/** A failure in reports and answers. It never holds a credential. */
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

/** The expected ids in their order, divided into found and missing ones. */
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
  /** The causes, beginning with the direct one. */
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

/** The answer of the cloud's endpoint, which was asked without the engine. */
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

/**
 * Tells whether the agent of one workspace can use the cloud now. If not, it names the first problem and what helps.
 */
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
  /** Only set in answers for which the organisation's connections were read. */
  connectCatalogDiagnostic?: ConnectMcpCatalogDiagnostic;
}

/** The result of reading the organisation's connections. */
export type ConnectMcpCatalogDiagnostic =
  | "ready"
  | "empty"
  | "untrusted_origin"
  | "missing_app_host_auth"
  | "discovery_unavailable"
  | "invalid_catalog"
  | "invalid_proxy_descriptor";
