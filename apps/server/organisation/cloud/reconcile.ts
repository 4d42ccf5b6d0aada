// Delivers the cloud's entry to running engines: a newly posted entry, or the stored one again.
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import { sanitizeDiagnosticValue } from "../../platform/redaction/diagnostic-text.ts";
import { inheritedAppHostAuthorization } from "./connections/app-host-credential.ts";
import { type CloudMcpHealth, TIDEWELL_CLOUD_MCP_NAME } from "./contracts.ts";
import {
  CloudMcpDelivery,
  type CloudMcpDeliveryTarget,
  disconnect,
  reconcileConnectMcpCatalog,
  register,
  renewConnections,
} from "./delivery.ts";
import {
  extractDesiredMetadata,
  normalizeCloudMcpConfig,
  readPostedCloudMcpConfig,
  strictCloudMcpDesiredConfigProblem,
} from "./entry/desired-config.ts";
import { readPersistedDesiredConfig } from "./entry/desired-state.ts";
import { failure } from "./failures.ts";
import { healthWithFailure, missingPrerequisite, readTidewellCloudMcpHealth } from "./health/health.ts";
import {
  migrateTidewellCloudMcpRuntimeConfig,
  persistDesiredConfig,
  renewDesiredConfig,
} from "./stored-entry.ts";
import { describeTransportError } from "./transport-error.ts";

/** Stores the posted entry for all workspaces, and delivers it. The report contains all failures. */
export async function reconcileTidewellCloudMcp(
  target: CloudMcpDeliveryTarget,
  body: JsonRecord,
): Promise<CloudMcpHealth> {
  const { config } = target;
  const entry = readPostedCloudMcpConfig(body);
  const metadata = extractDesiredMetadata(body, entry);
  const problem = strictCloudMcpDesiredConfigProblem(entry, metadata);
  if (problem) {
    return healthWithFailure(await readTidewellCloudMcpHealth({ ...target, probe: true }), failure(problem));
  }
  const earlier = await readPersistedDesiredConfig(config, target.workspace.id);
  const { changed } = await persistDesiredConfig(config, entry);
  const delivery = new CloudMcpDelivery(target, entry, metadata, earlier);
  if (changed) await redeliverElsewhere(target);
  return delivery.run(nonBlank(body.appHostAuthorization));
}

export interface PersistedReconcileInput extends CloudMcpDeliveryTarget {
  /** The reason for the delivery. */
  trigger?: string;
}

/** Delivers the stored entry again, to an engine that may have lost it. */
export async function reconcilePersistedTidewellCloudMcp({
  trigger,
  ...target
}: PersistedReconcileInput): Promise<CloudMcpHealth> {
  const { config, workspace } = target;
  const { config: shared } = await migrateTidewellCloudMcpRuntimeConfig(config);
  // Without a shared entry, use the workspace's own, which is delivered to this workspace only.
  const stored = shared ?? (await readPersistedDesiredConfig(config, workspace.id));
  if (config.readOnly || !stored) return readTidewellCloudMcpHealth(target);

  const entry = normalizeCloudMcpConfig(stored);
  const metadata = extractDesiredMetadata({ trigger }, entry);
  const isSound = strictCloudMcpDesiredConfigProblem(entry, metadata) === null;
  const isCurrent = isSound && (!shared || (await renewDesiredConfig(config, entry, shared)));
  // Only report if the entry is unsound, or was replaced by a request that delivers its own.
  if (!isCurrent) return readTidewellCloudMcpHealth(target);
  const appHostAuthorization = await inheritedAppHostAuthorization(config, workspace.id, entry.url);
  return new CloudMcpDelivery(target, entry, metadata).run(appHostAuthorization);
}

export interface CloudMcpRefreshStep {
  step: "engine_disconnect" | "reapply";
  ok: boolean;
  latencyMs: number;
  detail?: unknown;
}

export interface CloudMcpEngineRefreshResult {
  refresh: {
    performed: boolean;
    reason?: "desired_missing";
    trigger: string;
    startedAt: string;
    finishedAt: string;
    steps: CloudMcpRefreshStep[];
  };
  health: CloudMcpHealth;
}

/**
 * Closes the engine's client of the cloud and creates it again, as an engine never repeats a failed connection itself.
 */
export async function refreshTidewellCloudMcpEngine(
  input: PersistedReconcileInput,
): Promise<CloudMcpEngineRefreshResult> {
  const { config, workspace } = input;
  const trigger = nonBlank(input.trigger) ?? "engine-refresh";
  const startedAt = new Date().toISOString();
  const times = () => ({ trigger, startedAt, finishedAt: new Date().toISOString() });
  if (!(await readPersistedDesiredConfig(config, workspace.id))) {
    const health = await readTidewellCloudMcpHealth({ ...input, probe: true });
    return { refresh: { performed: false, reason: "desired_missing", ...times(), steps: [] }, health };
  }
  const disconnected = await timed(() => disconnect(input, workspace, TIDEWELL_CLOUD_MCP_NAME));
  const { response, error } = disconnected.result;
  const reapplied = await timed(() => reconcilePersistedTidewellCloudMcp({ ...input, trigger }));
  const health = reapplied.result;
  const { firstFailure } = health;
  const steps: CloudMcpRefreshStep[] = [
    {
      step: "engine_disconnect",
      ok: error === undefined,
      latencyMs: disconnected.latencyMs,
      ...(error !== undefined && {
        detail: response
          ? sanitizeDiagnosticValue({ status: response.status, error })
          : describeTransportError(error),
      }),
    },
    {
      step: "reapply",
      ok: firstFailure === null,
      latencyMs: reapplied.latencyMs,
      ...(firstFailure && { detail: { code: firstFailure.code, stage: firstFailure.stage } }),
    },
  ];
  return { refresh: { performed: true, ...times(), steps }, health };
}

/** Reads the organisation's connections again. The cloud's own entry stays connected. */
export async function refreshTidewellCloudMcpCatalog(
  target: CloudMcpDeliveryTarget,
): Promise<CloudMcpHealth> {
  const { config, workspace } = target;
  const report = await readTidewellCloudMcpHealth(target);
  if (config.readOnly || !report.usable || report.appHostAuthorizationReady !== true) return report;
  const entry = await readPersistedDesiredConfig(config, workspace.id);
  if (!entry || entry.enabled === false) return report;
  const { diagnostic, directNames } = await reconcileConnectMcpCatalog(target, entry);
  void renewConnections(target, directNames).catch(() => {});
  return { ...report, connectCatalogDiagnostic: diagnostic };
}

/** Delivers the entry to all other workspaces, whose clients still have the earlier credential. */
async function redeliverElsewhere(target: CloudMcpDeliveryTarget): Promise<void> {
  const { config, workspace: own } = target;
  const others = config.workspaces.filter(
    (workspace) => workspace.id !== own.id && missingPrerequisite(config, workspace) === null,
  );
  const redeliver = async (workspace: WorkspaceInfo) => {
    await disconnect(target, workspace, TIDEWELL_CLOUD_MCP_NAME);
    await register(target, workspace, [TIDEWELL_CLOUD_MCP_NAME]).catch(() => {});
  };
  const deliveries = others.map((workspace) => ({ workspace, delivered: redeliver(workspace) }));
  // Don't wait for other computers, which may be unreachable.
  const here = deliveries.filter(({ workspace }) => workspace.workspaceType !== "remote");
  await Promise.all(here.map(({ delivered }) => delivered));
}

async function timed<T>(work: () => Promise<T>): Promise<{ result: T; latencyMs: number }> {
  const start = performance.now();
  const result = await work();
  return { result, latencyMs: Math.round(performance.now() - start) };
}
