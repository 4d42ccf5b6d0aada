// Tells whether the agent of one workspace can use the organisation's cloud now. If not, it names the first problem and
// what helps.
import { createWorkspaceOpencodeClient } from "../../../engine/proxy/client.ts";
import { engineTarget } from "../../../engine/proxy/connection.ts";
import { engineMcpSyncStateInState } from "../../../engine/sync/mcp/mcp-evidence.ts";
import type { EngineMcpSyncFailure } from "../../../engine/sync/mcp/mcp-state.ts";
import { mayReceiveMcpEntries } from "../../../engine/sync/mcp/other-computers.ts";
import { diagnoseMcpToolDenies } from "../../../mcp/entries/tool-denies.ts";
import { resolveOpencodeDirectory } from "../../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { readTideWellConnectMcpAppHostAuthorizationReady } from "../connections/app-host-credential.ts";
import {
  type CloudMcpDesiredState,
  type CloudMcpFailure,
  type CloudMcpHealth,
  type SelectedModel,
  TIDEWELL_CLOUD_EXPECTED_TOOLS,
  TIDEWELL_CLOUD_MCP_NAME,
} from "../contracts.ts";
import { cloudMcpDeliveryState } from "../entry/delivery-state.ts";
import { readDesiredState } from "../entry/desired-state.ts";
import { CLOUD_MCP_FAILURES } from "../failure-catalogue.ts";
import { failure, firstFailureFromDenies, phaseFromFailure, registrationFailure } from "../failures.ts";
import { compatibilitySnapshot } from "./compatibility.ts";
import {
  type CloudMcpInspection,
  type DirectProbeReuse,
  inspectionNotMade,
  inspectTidewellCloud,
} from "./engine-inspection.ts";
import { usableByModel } from "./provider-projection.ts";

/** The workspace that a question about the cloud's entry, or a delivery of the entry, concerns. */
export interface CloudMcpTarget {
  config: ServerConfig;
  workspace: WorkspaceInfo;
  /** A model whose tools are checked, too. */
  providerModel?: SelectedModel;
}

export interface CloudMcpHealthInput extends CloudMcpTarget {
  /** True to ask the cloud's endpoint itself. Otherwise nothing is sent to the cloud. */
  probe?: boolean;
  directProbeReuse?: DirectProbeReuse;
}

export async function readTidewellCloudMcpHealth(input: CloudMcpHealthInput): Promise<CloudMcpHealth> {
  const { config, workspace, providerModel } = input;
  const startedAt = Date.now();
  const directory = resolveOpencodeDirectory(workspace);
  const desired = await readDesiredState({ config, workspace, directory });
  const appHostAuthorizationReady = await readAppHostReadiness(input, desired);
  // Skip remote workspaces, whose files are on another computer.
  const toolDenies =
    desired.present && workspace.workspaceType !== "remote"
      ? await diagnoseMcpToolDenies(workspace.path, TIDEWELL_CLOUD_MCP_NAME, TIDEWELL_CLOUD_EXPECTED_TOOLS)
      : [];
  const obstacle = findObstacle(input, desired);
  const denied = firstFailureFromDenies(toolDenies);
  const inspection = obstacle ? inspectionNotMade(providerModel) : await inspect(input, desired, directory);
  const undelivered = obstacle ? [] : undeliveredEntry(config, workspace);
  // Ignore an entry that waits for the end of a turn: until then, the tools work with the earlier entry.
  const isHeldBack = undelivered.every(({ deferredForActivity }) => deferredForActivity);
  const failures = [
    obstacle,
    denied,
    ...inspection.failures,
    isHeldBack ? null : registrationFailure(undelivered),
  ];
  const [firstFailure = null] = failures.filter((each) => each !== null);
  if (!firstFailure && undelivered.length === 0) adoptDelivered(workspace, directory, desired);

  const { metadata } = desired;
  const { org, app } = metadata;
  return {
    schemaVersion: 1,
    phase: phaseFromFailure(firstFailure),
    usable: firstFailure === null,
    usableByCurrentModel: usableByModel(inspection.providerProjection, firstFailure),
    connectCatalogEnabled: metadata.connectCatalogEnabled,
    appHostAuthorizationReady,
    workspace: { id: workspace.id, type: workspace.workspaceType, directory, path: workspace.path },
    desired: {
      present: desired.present,
      name: TIDEWELL_CLOUD_MCP_NAME,
      revision: desired.revision,
      config: desired.redactedConfig,
      token: metadata.token,
      org,
      app,
      updatedAt: metadata.updatedAt,
    },
    delivery: cloudMcpDeliveryState.snapshot(workspace, directory, desired.revision),
    engine: inspection.engine,
    engineInspection: inspection.engineInspection,
    tools: toolsSection(inspection),
    pluginCanaries: inspection.pluginCanaries,
    compatibility: await compatibilitySnapshot({ app, directory, inspection }),
    toolDenies,
    firstFailure,
    checkedAt: new Date(startedAt).toISOString(),
    durationMs: Date.now() - startedAt,
  };
}

/** Adds a failure of the delivery that came before the report. The report's own checks may have missed it. */
export function healthWithFailure(report: CloudMcpHealth, firstFailure: CloudMcpFailure): CloudMcpHealth {
  return {
    ...report,
    phase: phaseFromFailure(firstFailure),
    usable: false,
    usableByCurrentModel: report.tools.providerProjection.checked ? false : report.usableByCurrentModel,
    firstFailure,
  };
}

/** Returns the reason why no entry can be delivered to this workspace's engine, or null. */
export function missingPrerequisite(config: ServerConfig, workspace: WorkspaceInfo): CloudMcpFailure | null {
  if (resolveOpencodeDirectory(workspace) === null) return failure(CLOUD_MCP_FAILURES.workspaceAmbiguous);
  if (!engineTarget(config, workspace)) return failure(CLOUD_MCP_FAILURES.engineUnconfigured);
  return mayReceiveMcpEntries(config, workspace) ? null : failure(CLOUD_MCP_FAILURES.workspaceElsewhere);
}

/** Returns the reason why the engine need not be asked, or null. */
function findObstacle(
  { config, workspace }: CloudMcpTarget,
  { present, validationProblem }: CloudMcpDesiredState,
): CloudMcpFailure | null {
  if (!present) return failure(CLOUD_MCP_FAILURES.nothingStored);
  if (validationProblem) return failure(validationProblem);
  return missingPrerequisite(config, workspace);
}

async function readAppHostReadiness(
  { config, workspace }: CloudMcpTarget,
  { config: entry, validationProblem }: CloudMcpDesiredState,
): Promise<boolean | null> {
  if (!entry || validationProblem) return null;
  return readTideWellConnectMcpAppHostAuthorizationReady(config, workspace.id, entry).catch(() => null);
}

async function inspect(
  { config, workspace, providerModel, probe, directProbeReuse }: CloudMcpHealthInput,
  { config: desiredConfig, revision: desiredRevision }: CloudMcpDesiredState,
  directory: string | null,
): Promise<CloudMcpInspection> {
  if (!desiredConfig || !desiredRevision) return inspectionNotMade(providerModel);
  const delivery = cloudMcpDeliveryState.snapshot(workspace, directory, desiredRevision);
  return inspectTidewellCloud({
    opencode: createWorkspaceOpencodeClient(config, workspace),
    config,
    workspace,
    directory,
    desiredConfig,
    desiredRevision,
    providerModel,
    probe: probe === true,
    directProbeReuse,
    lastFailure: delivery.failure,
    isRegistering: delivery.state === "registering",
  });
}

/** Returns the reasons why the engine did not accept the cloud's entry at the last delivery. */
export function undeliveredEntry(config: ServerConfig, workspace: WorkspaceInfo): EngineMcpSyncFailure[] {
  const failures = engineMcpSyncStateInState(config, undefined, workspace)?.failures ?? [];
  return failures.filter(({ name }) => name === TIDEWELL_CLOUD_MCP_NAME);
}

/** Marks an entry as delivered. The engine may have had it before this process began to deliver entries. */
function adoptDelivered(
  workspace: WorkspaceInfo,
  directory: string | null,
  { revision, metadata }: CloudMcpDesiredState,
): void {
  // Return if the entry is marked already, or a running delivery will mark it.
  const { state } = cloudMcpDeliveryState.snapshot(workspace, directory, revision);
  if (state === "ready" || state === "registering") return;
  // Return if a later delivery has begun during this report.
  const latest = cloudMcpDeliveryState.latestMetadata(workspace, directory);
  if (!revision || (latest && latest !== metadata)) return;
  cloudMcpDeliveryState.markDesired(workspace, directory, revision, metadata);
  cloudMcpDeliveryState.markReady(workspace, directory, revision);
}

function toolsSection({
  tools,
  directTools: direct,
  providerProjection,
}: CloudMcpInspection): CloudMcpHealth["tools"] {
  const { failure: _listed, ...projection } = providerProjection;
  return { ...tools, direct, providerProjection: projection };
}
