// Asks the running engine whether it has the cloud's entry, and whether the tools can reach the agent.
import { existsSync } from "node:fs";
import { errorMessage } from "@tidewell/base/errors.ts";
import { isRecord, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import {
  tidewellCapabilitiesKnowledgePluginPath,
  tidewellExtensionsPreviewPluginPath,
} from "../../../engine/configuration/plugin-paths.ts";
import type { EngineClient } from "../../../engine/proxy/client.ts";
import {
  readEngineMcpStanding,
  refreshEngineMcpRegistrationFromLiveStatus,
} from "../../../engine/sync/mcp/mcp-evidence.ts";
import { activeEngineMcpServerState } from "../../../engine/sync/mcp/mcp-state.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import {
  sanitizeDiagnosticString,
  sanitizeDiagnosticValue,
} from "../../../platform/redaction/diagnostic-text.ts";
import {
  type CloudMcpDesiredConfig,
  type CloudMcpFailure,
  type DirectCloudToolsProbe,
  type EngineCloudStatus,
  type EngineInspection,
  type EngineVersionProbe,
  type ExperimentalToolIds,
  type PresentMissingSplit,
  type ProviderProjection,
  type SelectedModel,
  TIDEWELL_CLOUD_EXPECTED_TOOLS,
  TIDEWELL_CLOUD_MCP_NAME,
  TIDEWELL_CLOUD_PLUGIN_CANARIES,
} from "../contracts.ts";
import { redactedTextOrNull } from "../entry/desired-config.ts";
import { CLOUD_MCP_FAILURES } from "../failure-catalogue.ts";
import { type CloudEntryStatus, failure, lacksReason, statusFailure } from "../failures.ts";
import {
  directToolsNotChecked,
  readDirectCloudToolsSingleFlight,
  splitPresentMissing,
  successfulDirectCloudToolsProbe,
  toolsFromDirectCloudTools,
} from "./direct-probe.ts";
import { askEngine, readEngine } from "./engine-reads.ts";
import { providerProjectionNotChecked, readProviderProjection } from "./provider-projection.ts";

export interface CloudMcpInspection {
  engine: EngineCloudStatus;
  engineInspection: EngineInspection;
  tools: PresentMissingSplit;
  directTools: DirectCloudToolsProbe;
  providerProjection: ProviderProjection;
  pluginCanaries: PresentMissingSplit;
  experimentalToolIds: ExperimentalToolIds;
  opencodeVersion: EngineVersionProbe;
  /** The failures in the order in which they were found. */
  failures: CloudMcpFailure[];
}

/** The result of an earlier probe, which replaces another one of the same revision. */
export interface DirectProbeReuse {
  desiredRevision: string;
  value: DirectCloudToolsProbe;
}

export interface CloudMcpInspectionInput {
  opencode: EngineClient;
  config: ServerConfig;
  workspace: WorkspaceInfo;
  directory: string | null;
  desiredConfig: CloudMcpDesiredConfig;
  desiredRevision: string;
  providerModel?: SelectedModel;
  /** True to ask the cloud's endpoint itself. Otherwise the engine's status counts. */
  probe: boolean;
  directProbeReuse?: DirectProbeReuse;
  /** The failure of the last delivery, which has asked the endpoint. */
  lastFailure?: CloudMcpFailure;
  /** True while the engine is getting the entry. */
  isRegistering?: boolean;
}

const MAX_SHOWN_SERVERS = 50;
const IDS_WITHOUT_MCP =
  "This OpenCode engine's /experimental/tool/ids endpoint does not enumerate MCP tools; direct MCP tools/list is authoritative for Cloud readiness.";

/** Asks the questions one after another, and stops when an answer makes the others pointless. Never throws. */
export async function inspectTidewellCloud(input: CloudMcpInspectionInput): Promise<CloudMcpInspection> {
  const { opencode, config, workspace, desiredConfig, providerModel } = input;
  const found = {
    ...inspectionNotMade(providerModel),
    opencodeVersion: await readOpencodeVersion(opencode),
  };

  const statuses = await readMcpStatuses(opencode);
  if (statuses.failure) {
    const isUnreachable = statuses.failure.code === "opencode_engine_unreachable";
    found.engine = {
      status: isUnreachable ? "unreachable" : "unknown",
      error: statuses.failure.details,
    };
    return { ...found, failures: [statuses.failure] };
  }
  const entry = cloudStatus(input, statuses.data);
  if (entry) noteLiveStatus({ config, workspace, desiredConfig }, entry);
  found.engineInspection = engineInspectionFromStatuses(statuses.data);
  found.engine = engineStatusFromMcpStatus(entry);
  if (entry?.status !== "connected") {
    const ask = async () => (input.probe ? (await readDirectTools(input)).failure : input.lastFailure);
    return { ...found, failures: [await explainStatus(entry, ask)] };
  }

  const toolIds = await readToolIds(opencode);
  if (toolIds.failure) {
    found.experimentalToolIds = experimentalToolIdsFromFailure(toolIds.failure);
    return { ...found, failures: [toolIds.failure] };
  }
  found.experimentalToolIds = experimentalToolIdsFromIds(toolIds.data);
  found.pluginCanaries = splitPresentMissing(toolIds.data, TIDEWELL_CLOUD_PLUGIN_CANARIES);
  if (input.probe) {
    found.directTools = await readDirectTools(input);
    found.tools = toolsFromDirectCloudTools(found.directTools);
  } else {
    found.tools = splitPresentMissing(TIDEWELL_CLOUD_EXPECTED_TOOLS, TIDEWELL_CLOUD_EXPECTED_TOOLS);
  }
  if (providerModel) found.providerProjection = await readProviderProjection(opencode, providerModel);
  return { ...found, failures: toolFailures(found) };
}

/**
 * Explains why an entry is not connected. `askEndpoint` asks the cloud's endpoint if the engine doesn't give the
 * reason.
 */
export async function explainStatus(
  entry: CloudEntryStatus | undefined,
  askEndpoint: () => Promise<CloudMcpFailure | undefined>,
): Promise<CloudMcpFailure> {
  const told = lacksReason(entry) ? await askEndpoint() : undefined;
  return told?.stage === "transport_auth" ? told : statusFailure(entry);
}

/** Returns the values for a report when the engine was not asked. */
export function inspectionNotMade(providerModel?: SelectedModel): CloudMcpInspection {
  return {
    engine: { status: "not_checked" },
    engineInspection: { checked: false },
    tools: splitPresentMissing([], TIDEWELL_CLOUD_EXPECTED_TOOLS),
    directTools: directToolsNotChecked(),
    providerProjection: providerProjectionNotChecked(providerModel),
    pluginCanaries: splitPresentMissing([], TIDEWELL_CLOUD_PLUGIN_CANARIES),
    experimentalToolIds: {
      checked: false,
      expected: [...TIDEWELL_CLOUD_EXPECTED_TOOLS],
      present: [],
      missing: [],
      includesMcpTools: null,
    },
    opencodeVersion: { expectedVersion: null, actualVersion: null, probe: "not_checked" },
    failures: [],
  };
}

export type McpStatusRead = { data: JsonRecord; failure?: never } | { failure: CloudMcpFailure };

/** Reads the engine's statuses of its MCP servers, by name. */
export async function readMcpStatuses(opencode: EngineClient): Promise<McpStatusRead> {
  const read = await readEngine(opencode, "engine_delivery", "/mcp");
  return read.failure ? read : { data: isRecord(read.data) ? read.data : {} };
}

/** Returns the status of the cloud's entry, or undefined if the engine doesn't know the entry. */
export function cloudStatus(
  target: Pick<CloudMcpInspectionInput, "config" | "workspace" | "isRegistering">,
  statuses: JsonRecord,
): CloudEntryStatus | undefined {
  const entry = Object.hasOwn(statuses, TIDEWELL_CLOUD_MCP_NAME)
    ? statuses[TIDEWELL_CLOUD_MCP_NAME]
    : undefined;
  if (!isRecord(entry)) return undefined;
  const { status, error } = entry;
  // Ignore "disabled" until the start is over. The engine says so also of a server that it has not been given yet, or
  // that answers slowly.
  if (status === "disabled" && (target.isRegistering || isStarting(target))) return { status: "connecting" };
  return { status: String(status), ...(typeof error === "string" && { error }) };
}

function isStarting({ config, workspace }: Pick<CloudMcpInspectionInput, "config" | "workspace">): boolean {
  const state = activeEngineMcpServerState(config);
  if (!state) return false;
  const { evidence, registrationIdentity } = readEngineMcpStanding(config, state, workspace);
  const isGiven = evidence?.registrations.get(TIDEWELL_CLOUD_MCP_NAME)?.configDelivered === true;
  // Expect the entry only in an engine of our own. Another one may have got it from somebody else.
  const isAwaited = registrationIdentity !== null && !isGiven;
  return isAwaited || evidence?.starting.has(TIDEWELL_CLOUD_MCP_NAME) === true;
}

/** Passes the status of the cloud's entry to the code that delivers entries to the engine. */
export function noteLiveStatus(
  {
    config,
    workspace,
    desiredConfig,
  }: Pick<CloudMcpInspectionInput, "config" | "workspace" | "desiredConfig">,
  { status, error }: CloudEntryStatus,
): void {
  refreshEngineMcpRegistrationFromLiveStatus(
    config,
    workspace,
    TIDEWELL_CLOUD_MCP_NAME,
    desiredConfig,
    status,
    error ?? null,
  );
}

async function readOpencodeVersion(opencode: EngineClient): Promise<EngineVersionProbe> {
  const { data, response, error } = await askEngine(opencode, "get", "/global/health");
  if (data === undefined || data === null) {
    const reason = response ? { status: response.status, error } : errorMessage(error);
    const shown = sanitizeDiagnosticValue(reason);
    return { expectedVersion: null, actualVersion: null, probe: "unavailable", error: shown };
  }
  const actualVersion = redactedTextOrNull(isRecord(data) ? data.version : undefined);
  return { expectedVersion: null, actualVersion, probe: "ok" };
}

function engineInspectionFromStatuses(statuses: JsonRecord): EngineInspection {
  const servers = Object.entries(statuses).map(([name, value]) => {
    const { status, error } = isRecord(value) ? value : {};
    return {
      name: sanitizeDiagnosticString(name),
      status,
      ...(typeof error === "string" && { error: sanitizeDiagnosticString(error) }),
    };
  });
  return {
    checked: true,
    cloudPresent: Object.hasOwn(statuses, TIDEWELL_CLOUD_MCP_NAME),
    serverCount: servers.length,
    servers: servers.sort((a, b) => a.name.localeCompare(b.name)).slice(0, MAX_SHOWN_SERVERS),
  };
}

function engineStatusFromMcpStatus(entry: CloudEntryStatus | undefined): EngineCloudStatus {
  if (!entry) return { status: "missing" };
  const { status, error } = entry;
  const hasError = status === "failed" || status === "needs_client_registration";
  return { status, ...(hasError && { error: sanitizeDiagnosticValue(error) }) };
}

async function readToolIds(
  opencode: EngineClient,
): Promise<{ data: string[]; failure?: never } | { failure: CloudMcpFailure }> {
  const read = await readEngine(opencode, "tool_registration", "/experimental/tool/ids");
  if (read.failure) return read;
  return { data: textsIn(read.data) };
}

function experimentalToolIdsFromFailure(problem: CloudMcpFailure): ExperimentalToolIds {
  const split = splitPresentMissing([], TIDEWELL_CLOUD_EXPECTED_TOOLS);
  return { checked: true, ...split, includesMcpTools: null, error: problem.details };
}

function experimentalToolIdsFromIds(ids: readonly string[]): ExperimentalToolIds {
  const split = splitPresentMissing(ids, TIDEWELL_CLOUD_EXPECTED_TOOLS);
  const includesMcpTools = split.missing.length === 0;
  return {
    checked: true,
    ...split,
    includesMcpTools,
    ...(!includesMcpTools && { limitation: IDS_WITHOUT_MCP }),
  };
}

async function readDirectTools(input: CloudMcpInspectionInput): Promise<DirectCloudToolsProbe> {
  const { config: serverConfig, desiredRevision, directProbeReuse: earlier } = input;
  const isReusable =
    earlier?.desiredRevision === desiredRevision && successfulDirectCloudToolsProbe(earlier.value);
  return isReusable ? earlier.value : readDirectCloudToolsSingleFlight({ ...input, serverConfig });
}

function toolFailures({
  directTools,
  providerProjection,
  pluginCanaries,
}: CloudMcpInspection): CloudMcpFailure[] {
  const failures: CloudMcpFailure[] = [];
  // Ignore a failed connection from here, as the engine itself is connected.
  if (directTools.failure && directTools.failure.code !== "probe_unreachable") {
    failures.push(directTools.failure);
  }
  if (providerProjection.failure) failures.push(providerProjection.failure);
  const { missing } = pluginCanaries;
  if (missing.length > 0) failures.push(pluginsMissing(missing));
  return failures;
}

/**
 * Makes the failure. If the plugins' files are missing, a reload of the engine doesn't help, so a new installation is
 * advised.
 */
function pluginsMissing(missing: string[]): CloudMcpFailure {
  const files = [tidewellExtensionsPreviewPluginPath(), tidewellCapabilitiesKnowledgePluginPath()];
  const { pluginsMissing } = CLOUD_MCP_FAILURES;
  const recommendedAction = files.every((path) => existsSync(path))
    ? pluginsMissing.recommendedAction
    : "Reinstall TideWell: files of its extensions are missing";
  return failure({ ...pluginsMissing, recommendedAction, details: { missing } });
}
