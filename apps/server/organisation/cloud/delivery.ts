// Delivers the cloud's entry to the running engine of one workspace, and checks whether it works there.
import { isDeepStrictEqual } from "node:util";
import { sleep } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { createWorkspaceOpencodeClient, type EngineResult } from "../../engine/proxy/client.ts";
import {
  type RuntimeMcpSyncResult,
  runtimeMcpEntries,
  syncRuntimeMcpToOpencodeEngine,
} from "../../engine/sync/mcp/mcp-registration.ts";
import type { EngineMcpServerState, EngineMcpSyncFailure } from "../../engine/sync/mcp/mcp-state.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { reconcileTideWellConnectMcpServers } from "./connections/connections.ts";
import {
  type CloudMcpDesiredConfig,
  type CloudMcpDesiredMetadata,
  type CloudMcpFailure,
  type CloudMcpHealth,
  type ConnectMcpCatalogDiagnostic,
  POLL_DELAYS_MS,
  TIDEWELL_CLOUD_MCP_NAME,
} from "./contracts.ts";
import { cloudMcpDeliveryState } from "./entry/delivery-state.ts";
import { calculateCloudMcpDesiredRevision } from "./entry/desired-state.ts";
import { registrationFailure } from "./failures.ts";
import { readDirectCloudTools, successfulDirectCloudToolsProbe } from "./health/direct-probe.ts";
import {
  cloudStatus,
  type DirectProbeReuse,
  explainStatus,
  noteLiveStatus,
  readMcpStatuses,
} from "./health/engine-inspection.ts";
import { askEngine } from "./health/engine-reads.ts";
import {
  type CloudMcpTarget,
  healthWithFailure,
  missingPrerequisite,
  readTidewellCloudMcpHealth,
  undeliveredEntry,
} from "./health/health.ts";

const WATCH_INTERVAL_MS = 12_000;

export interface CloudMcpDeliveryTarget extends CloudMcpTarget {
  /** The state that keeps the result. Undefined means that of the running server, null means none. */
  engineMcpState?: EngineMcpServerState | null;
}

/** The entry that the engine of each workspace got last, as far as this run of the server knows. */
const deliveredEntries = perConfigState(() => new Map<string, CloudMcpDesiredConfig>());

/** Forgets the entries at a sign-out, so that the old credentials are no longer tested. */
export function forgetDeliveredEntries(config: ServerConfig): void {
  deliveredEntries(config).clear();
}

/** Delivers one entry to the engine of one workspace. `earlier` is the entry that was stored before. */
export class CloudMcpDelivery {
  readonly #target: CloudMcpDeliveryTarget;
  readonly #directory: string | null;
  readonly #entry: CloudMcpDesiredConfig;
  readonly #revision: string;
  readonly #earlier: CloudMcpDesiredConfig | undefined;
  #catalogDiagnostic: ConnectMcpCatalogDiagnostic | undefined;
  #goodProbe: DirectProbeReuse | undefined;

  constructor(
    target: CloudMcpDeliveryTarget,
    entry: CloudMcpDesiredConfig,
    metadata: CloudMcpDesiredMetadata,
    earlier?: CloudMcpDesiredConfig,
  ) {
    this.#target = target;
    this.#earlier = earlier;
    this.#directory = resolveOpencodeDirectory(target.workspace);
    this.#entry = entry;
    this.#revision = calculateCloudMcpDesiredRevision(entry, metadata);
    cloudMcpDeliveryState.markDesired(target.workspace, this.#directory, this.#revision, metadata);
  }

  async run(appHostAuthorization?: string): Promise<CloudMcpHealth> {
    const { config, workspace } = this.#target;
    const obstacle = missingPrerequisite(config, workspace);
    if (obstacle) return this.#failed(obstacle);

    const catalog = await reconcileConnectMcpCatalog(this.#target, this.#entry, appHostAuthorization);
    this.#catalogDiagnostic = catalog.diagnostic;
    cloudMcpDeliveryState.markRegistering(workspace, this.#directory, this.#revision);
    const failures = await this.#register();
    if (failures.length > 0) return this.#failed(registrationFailure(failures));
    registerInBackground(this.#target, catalog.directNames);
    const notConnected = await pollConnected(this.#target, this.#entry);
    if (notConnected) return this.#failed(notConnected);

    const report = await this.#report();
    this.#goodProbe = reusableDirectProbeFromHealth(report);
    if (report.firstFailure) return this.#failed(report.firstFailure);
    cloudMcpDeliveryState.markReady(workspace, this.#directory, this.#revision);
    return this.#report();
  }

  async #register(): Promise<readonly EngineMcpSyncFailure[]> {
    const { config, workspace } = this.#target;
    const failures = await registerPatiently(this.#target);
    const delivered = deliveredEntries(config).get(workspace.id) ?? this.#earlier;
    if (failures.length === 0) deliveredEntries(config).set(workspace.id, this.#entry);
    if (!delivered || !failures.some(({ deferredForActivity }) => deferredForActivity)) return failures;

    deliveredEntries(config).set(workspace.id, delivered);
    if (await isRefused(delivered)) return this.#replace();
    void this.#replaceOnceRefused(delivered).catch(() => {});
    return failures;
  }

  /**
   * Replaces the client even while a turn runs. The old credential was refused, so the turn can't use the client
   * anyway.
   */
  async #replace(): Promise<readonly EngineMcpSyncFailure[]> {
    const { config, workspace } = this.#target;
    await disconnect(this.#target, workspace, TIDEWELL_CLOUD_MCP_NAME);
    const attempt = async () => (await register(this.#target, workspace, [TIDEWELL_CLOUD_MCP_NAME])).failures;
    let failures = await attempt();
    // Try again: this attempt may have joined an earlier one, which still found the old client in use.
    if (failures.some(({ deferredForActivity }) => deferredForActivity)) failures = await attempt();
    if (failures.length === 0) deliveredEntries(config).set(workspace.id, this.#entry);
    return failures;
  }

  async #replaceOnceRefused(delivered: CloudMcpDesiredConfig): Promise<void> {
    const { config, workspace, engineMcpState } = this.#target;
    const stopping = engineMcpState?.stopping.signal;
    const isWaiting = () => !stopping?.aborted && deliveredEntries(config).get(workspace.id) === delivered;
    while (isWaiting() && undeliveredEntry(config, workspace).length > 0) {
      await sleep(envNumber("TIDEWELL_MCP_SYNC_DEFERRED_DELAY_MS", WATCH_INTERVAL_MS), stopping);
      if (isWaiting() && (await isRefused(delivered))) return void (await this.#replace());
    }
  }

  async #failed(firstFailure: CloudMcpFailure): Promise<CloudMcpHealth> {
    const { workspace } = this.#target;
    cloudMcpDeliveryState.markFailed(workspace, this.#directory, this.#revision, firstFailure);
    return healthWithFailure(await this.#report(), firstFailure);
  }

  async #report(): Promise<CloudMcpHealth> {
    const input = { ...this.#target, probe: true, directProbeReuse: this.#goodProbe };
    const connectCatalogDiagnostic = this.#catalogDiagnostic;
    const report = await readTidewellCloudMcpHealth(input);
    return { ...report, connectCatalogDiagnostic };
  }
}

/**
 * Registers the entry, and tries again if the first attempt times out. This happens while the engine builds the
 * folder's instance, as right after a sign-in.
 */
async function registerPatiently(target: CloudMcpDeliveryTarget): Promise<readonly EngineMcpSyncFailure[]> {
  const { config, workspace } = target;
  const attempt = async () => (await register(target, workspace, [TIDEWELL_CLOUD_MCP_NAME])).failures;
  const failures = await attempt();
  const wasNotSent = failures.some(
    ({ status, deferredForActivity, registrationStatus }) =>
      status === 503 && !deferredForActivity && !registrationStatus,
  );
  if (!wasNotSent) return failures;
  const { failure } = await readMcpStatuses(createWorkspaceOpencodeClient(config, workspace));
  return failure ? failures : attempt();
}

async function isRefused(entry: CloudMcpDesiredConfig): Promise<boolean> {
  return (await readDirectCloudTools(entry)).failure?.stage === "transport_auth";
}

export async function reconcileConnectMcpCatalog(
  target: CloudMcpDeliveryTarget,
  cloudMcp: CloudMcpDesiredConfig,
  appHostAuthorization?: string,
): Promise<{ diagnostic: ConnectMcpCatalogDiagnostic; directNames: string[] }> {
  const { config, workspace } = target;
  const input = { config, workspace, cloudMcp, appHostAuthorization };
  const catalog = await reconcileTideWellConnectMcpServers(input).catch(() => undefined);
  if (!catalog) return { diagnostic: "discovery_unavailable", directNames: [] };
  for (const name of catalog.removedNames) await disconnect(target, workspace, name);
  return catalog;
}

/** Disconnects a server from the engine. Never throws. */
export async function disconnect(
  { config }: CloudMcpDeliveryTarget,
  workspace: WorkspaceInfo,
  name: string,
): Promise<EngineResult> {
  try {
    const obstacle = missingPrerequisite(config, workspace);
    if (obstacle) throw new Error(obstacle.message);
    const opencode = createWorkspaceOpencodeClient(config, workspace);
    return await askEngine(opencode, "post", `/mcp/${encodeURIComponent(name)}/disconnect`);
  } catch (error) {
    return { error };
  }
}

export function register(
  { config, engineMcpState: serverState }: CloudMcpDeliveryTarget,
  workspace: WorkspaceInfo,
  onlyNames: string[],
): Promise<RuntimeMcpSyncResult> {
  return syncRuntimeMcpToOpencodeEngine(config, workspace, { onlyNames, serverState, throwOnFailure: false });
}

/**
 * Registers the organisation's connections. Nobody waits for them, as their state says nothing about the cloud's entry.
 */
export function registerInBackground(target: CloudMcpDeliveryTarget, names: string[]): void {
  if (names.length > 0) register(target, target.workspace, names).catch(() => {});
}

/**
 * Registers the connections again. One that lets nobody in any more gets a new client: the engine calls the old one
 * connected, and nobody would hear why each use of its tools fails.
 */
export async function renewConnections(target: CloudMcpDeliveryTarget, names: string[]): Promise<void> {
  const { config, workspace } = target;
  registerInBackground(target, names);
  const renew = async ([name, entry]: [string, unknown]) => {
    if (!(await isRefused(ensurePlainObject(entry)))) return;
    // Leave the client alone if somebody has signed in anew meanwhile: the agent may be using it.
    const [[, present] = []] = await runtimeMcpEntries(config, workspace, [name]);
    if (!isDeepStrictEqual(present, entry)) return;
    await disconnect(target, workspace, name);
    registerInBackground(target, [name]);
  };
  await Promise.all((await runtimeMcpEntries(config, workspace, names)).map(renew));
}

const SETTLED_STATUSES = ["disabled", "needs_auth", "needs_client_registration", "failed"];

/** Waits until the engine is connected. Returns null then, else the reason why it is not. */
async function pollConnected(
  { config, workspace, engineMcpState }: CloudMcpDeliveryTarget,
  desiredConfig: CloudMcpDesiredConfig,
): Promise<CloudMcpFailure | null> {
  const stopping = engineMcpState?.stopping.signal;
  const opencode = createWorkspaceOpencodeClient(config, workspace);
  let last: CloudMcpFailure | null = null;
  for (const delay of POLL_DELAYS_MS) {
    await sleep(delay, stopping);
    stopping?.throwIfAborted();
    const statuses = await readMcpStatuses(opencode);
    if (statuses.failure) {
      last = statuses.failure;
      continue;
    }
    const entry = cloudStatus({ config, workspace }, statuses.data);
    if (entry) noteLiveStatus({ config, workspace, desiredConfig }, entry);
    if (entry?.status === "connected") return null;
    last = await explainStatus(entry, async () => (await readDirectCloudTools(desiredConfig)).failure);
    if (entry && SETTLED_STATUSES.includes(entry.status)) return last;
  }
  return last;
}

/** Returns the successful probe of the cloud's endpoint, which the delivery's further reports can use again. */
function reusableDirectProbeFromHealth({ desired, tools }: CloudMcpHealth): DirectProbeReuse | undefined {
  const { revision: desiredRevision } = desired;
  if (!desiredRevision || !successfulDirectCloudToolsProbe(tools.direct)) return undefined;
  return { desiredRevision, value: tools.direct };
}
