// Gathers everything that the checks of a run judge, in a fixed order. The engine comes before the files that describe
// it. The cloud comes last, so that no credential is sent once the caller has left.

import type { Transport } from "@tidewell/base/transports.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { buildTidewellRuntimeConfigObjectFromSnapshot } from "../../engine/configuration/runtime-config-file.ts";
import { readLinkedOrvikOrigin } from "../../organisation/cloud/entry/linked-origin.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "../../platform/model/cloud-names.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { runtimeMcpMap, runtimePluginList } from "../../platform/store/engine-config-merge.ts";
import {
  type CloudEndpointTransportResult,
  probeCloudEndpointTransport,
} from "../probe/agent-context-transport-probe.ts";
import { probeTidewellCloudCatalog } from "../probe/cloud-catalog.ts";
import type { CloudCatalogProbeResult } from "../probe/contracts.ts";
import type { DiagnosticTextGate } from "../text-safety.ts";
import { type AgentEvidence, inspectAgent } from "./agent.ts";
import type { RunClock } from "./clock.ts";
import { type ConnectSteering, inspectConnectSteering } from "./connect.ts";
import type { EffectiveEngineReader } from "./effective-engine-reader.ts";
import { type EngineEvidence, inspectEngine } from "./engine.ts";
import { inspectMcps, type McpInventoryEvidence } from "./mcp-inventory.ts";
import { hasLostFile, inspectPlugins, type PluginEvidence } from "./plugins.ts";
import {
  inspectRegistrations,
  type Registration,
  type RegistrationEvidence,
  type RegistrationInspector,
  summarizeRegistrations,
} from "./registrations.ts";
import { inspectRuntimeRows, type RuntimeEvidence } from "./runtime-rows.ts";
import { inspectToolPolicy, type ToolPolicyEvidence } from "./tool-policy.ts";

export interface EvidenceSources {
  config: ServerConfig;
  workspace: WorkspaceInfo;
  inspectRegistration: RegistrationInspector;
  /** Reads from the engine. Without this function, the engine is not asked. */
  inspectEffectiveEngine?: EffectiveEngineReader;
  readLinkedOrvikOrigin?: (signal?: AbortSignal) => Promise<string | null>;
  /** Fetches the cloud's catalog, and nothing else. */
  fetchImpl?: Transport;
}

export interface Run {
  id: string;
  clock: RunClock;
  gate: DiagnosticTextGate;
}

export interface DiagnosticsEvidence extends CloudEvidence {
  engine: EngineEvidence;
  runtime: RuntimeEvidence;
  agent: AgentEvidence;
  plugins: PluginEvidence;
  /** True if one of the product's own plugins has no file any more. */
  hasLostPlugin: boolean;
  connect: ConnectSteering;
  mcps: McpInventoryEvidence;
  policy: ToolPolicyEvidence;
  registrations: RegistrationEvidence;
}

interface CloudEvidence {
  catalog: CloudCatalogProbeResult;
  transport: CloudEndpointTransportResult;
  /** True if the engine is connected to the cloud, so that the way there cannot be the fault. */
  isTransportProven: boolean;
}

/** States of a row from which nothing may be used. */
const BROKEN_ROWS: readonly RuntimeEvidence["status"][] = ["unreadable", "invalid-row", "table-missing"];

export async function gatherEvidence(sources: EvidenceSources, run: Run): Promise<DiagnosticsEvidence> {
  const { config, workspace, inspectEffectiveEngine, inspectRegistration } = sources;
  const { clock, gate } = run;
  const { signal } = clock;

  const engine = await inspectEngine(config, workspace, inspectEffectiveEngine, clock);
  signal?.throwIfAborted();
  const runtime = await inspectRuntimeRows(config, workspace, clock);
  signal?.throwIfAborted();

  const { snapshot, isReachable } = engine;
  const expected = buildTidewellRuntimeConfigObjectFromSnapshot(runtime.engineGlobal);
  const agent = await inspectAgent(workspace, snapshot, expected, signal);
  const connect = await inspectConnectSteering(config, workspace, runtime.effective, signal);
  const mcps = await inspectMcps(workspace, runtime.effective, snapshot, signal);
  const registrations = inspectRegistrations(runtime.effective, inspectRegistration);
  const cloud = await probeCloud(sources, run, runtime, registrations);

  // Judged last, as judging many texts takes time that the probes above need.
  const expectedPlugins = runtimePluginList(expected);
  return {
    engine,
    runtime,
    agent,
    plugins: inspectPlugins(snapshot?.pluginSpecs ?? expectedPlugins, expectedPlugins, gate),
    hasLostPlugin: await hasLostFile(expectedPlugins),
    connect,
    mcps,
    policy: inspectToolPolicy(snapshot, mcps.layers.toolPolicy),
    registrations: summarizeRegistrations(registrations, isReachable, gate),
    ...cloud,
  };
}

/** Asks the cloud's endpoint. The probe also runs if a policy hides the tools, or if the registration has failed. */
async function probeCloud(
  { workspace, fetchImpl, readLinkedOrvikOrigin: readOrigin = readOwnLinkedOrigin }: EvidenceSources,
  { id, clock: { signal, now }, gate }: Run,
  runtime: RuntimeEvidence,
  registrations: readonly Registration[],
): Promise<CloudEvidence> {
  const { workspaceType } = workspace;
  const isLocal = workspaceType === "local";
  // The linked origin belongs to this installation. It says nothing about a workspace on another server.
  const linkedOrvikOrigin = isLocal ? await readOrigin(signal).catch(() => null) : null;
  signal?.throwIfAborted();

  const entry = runtimeMcpMap(runtime.effective)[TIDEWELL_CLOUD_MCP_NAME];
  const registration = registrations.find(({ name }) => name === TIDEWELL_CLOUD_MCP_NAME)?.inspection;
  const catalog = await probeTidewellCloudCatalog({
    workspaceType,
    runtimeConfigAvailable: runtime.status === "available",
    config: BROKEN_ROWS.includes(runtime.status) ? null : entry,
    linkedOrvikOrigin,
    requestId: id,
    engineRegistration: registration ?? { status: "not-recorded", source: null, recordAgeMs: null },
    textGate: gate,
    signal,
    fetchImpl,
    now,
  });
  signal?.throwIfAborted();

  const isConnected = registration?.status === "connected";
  const isApplicable = isLocal && isRecord(entry) && entry.type === "remote" && entry.enabled === true;
  const transport = await probeCloudEndpointTransport({
    endpointUrl: isRecord(entry) && typeof entry.url === "string" ? entry.url : null,
    performProbe: isApplicable && !isConnected,
    textGate: gate,
    signal,
  });
  signal?.throwIfAborted();
  return { catalog, transport, isTransportProven: isApplicable && isConnected };
}

function readOwnLinkedOrigin(signal: AbortSignal | undefined): Promise<string | null> {
  return readLinkedOrvikOrigin(signal && { signal });
}
