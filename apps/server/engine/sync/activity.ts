// Whether a workspace's engine is at work, and what happens to an instance that is not. What cannot be read is
// never taken for idle.

import { ApiError } from "../../platform/base/errors.ts";
import { isRecord } from "../../platform/base/util.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { callEngine, engineAddress, readEngineJson } from "../calls/call.ts";
import { isSessionBusy } from "../calls/session-state.ts";
import { type EngineInstanceUse, engineInstanceReaperForConfig } from "../process/instance-reaper.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";
import type { EngineConnection } from "../process/pool/types.ts";
import { type EngineTarget, engineTarget } from "../proxy/connection.ts";
import { postEngineRefreshSync } from "./mcp/mcp-refresh-queue.ts";
import { activeEngineMcpServerState, type EngineMcpServerState } from "./mcp/mcp-state.ts";
import { disposeEngineInstance, withoutMcpEvidence } from "./reload.ts";

export type ActivityVerdict = "idle" | "busy" | "unknown";

export interface WorkspaceActivity {
  verdict: ActivityVerdict;
  busySessions: number;
  /** Permission requests and questions. */
  waitingRequests: number;
  unknownReason: UnknownReason | null;
}

export interface RuntimeActivityReport {
  ok: true;
  verdict: ActivityVerdict;
  busySessions: number;
  waitingRequests: number;
  connectedClients: number;
  workspaces: number;
  checkedAt: string;
}

const PROBE = { timeoutMs: 5_000, maxBytes: 16 * 1024 * 1024 };

type ProbeKind = "busy" | "waiting";
type UnknownReason = "unreachable" | "unreadable";

const ACTIVITY_PROBES: readonly { path: string; kind: ProbeKind; count: typeof countBusySessions }[] = [
  { path: "/session/status", kind: "busy", count: countBusySessions },
  { path: "/permission", kind: "waiting", count: countWaitingRequests },
  { path: "/question", kind: "waiting", count: countWaitingRequests },
];

/** Asks every engine process that may work for the workspace, those included that only finish old work. */
export async function probeWorkspaceActivity(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<WorkspaceActivity> {
  const probes = engineTargets(config, workspace).flatMap((target) =>
    ACTIVITY_PROBES.map(async ({ path, kind, count }) => ({ kind, found: await probe(target, path, count) })),
  );
  const results = await Promise.all(probes);
  const total = (wanted: ProbeKind) =>
    sum(results.map(({ kind, found }) => (kind === wanted && typeof found === "number" ? found : 0)));
  const busySessions = total("busy");
  const waitingRequests = total("waiting");
  const unknownReason = results.map(({ found }) => found).find((found) => typeof found === "string") ?? null;
  const verdict = verdictOf(busySessions + waitingRequests, unknownReason !== null);
  return { verdict, busySessions, waitingRequests, unknownReason };
}

/** For changes of permissions, which must not reach a task halfway. */
export async function requireWorkspaceRunModeIdle(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<void> {
  const { verdict, unknownReason } = await probeWorkspaceActivity(config, workspace);
  if (verdict === "busy") {
    throw new ApiError(
      409,
      "workspace_run_mode_busy",
      "Wait for all workspace sessions, including permission and question requests, to finish before changing run mode.",
    );
  }
  if (verdict === "unknown") {
    throw new ApiError(
      409,
      "workspace_run_mode_activity_unknown",
      unknownReason === "unreadable"
        ? "OpenCode returned unreadable workspace activity; no permission change was made."
        : "Cannot verify that all workspace sessions are idle; no permission change was made.",
    );
  }
}

/** Counts only, for the host that may want to stop this machine. */
export async function describeRuntimeActivity(config: ServerConfig): Promise<RuntimeActivityReport> {
  const probes = config.workspaces.map((workspace) => probeWorkspaceActivity(config, workspace));
  const activities = await Promise.all(probes);
  const busySessions = sum(activities.map((activity) => activity.busySessions));
  const waitingRequests = sum(activities.map((activity) => activity.waitingRequests));
  const unknown = activities.some((activity) => activity.verdict === "unknown");
  return {
    ok: true,
    verdict: verdictOf(busySessions + waitingRequests, unknown),
    busySessions,
    waitingRequests,
    connectedClients: enginePoolForConfig(config)?.eventProxyCount() ?? 0,
    workspaces: activities.length,
    checkedAt: new Date().toISOString(),
  };
}

/**
 * For the choice between a reload in place and a new process. Not a use of the workspace, which could have MCP
 * entries delivered to an instance that is about to go.
 */
export async function engineHasActiveSessions(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<boolean> {
  const target = engineTarget(config, workspace);
  if (!target) return true;
  try {
    return countBusySessions(await readEngineJson(target, "/session/status", PROBE)) !== 0;
  } catch {
    return true;
  }
}

/** For the eviction of idle instances. Fails when the engine does not tell. */
export async function engineInstanceHasActiveSessions(
  config: ServerConfig,
  instance: EngineInstanceUse,
): Promise<boolean> {
  const target = primaryInstanceTarget(config, instance);
  if (!target) return false;
  const { ok, status, text } = await callEngine(target, "/session/status", PROBE);
  if (!ok) throw new Error(`OpenCode session status probe failed with status ${status}`);
  const busySessions = text === null ? undefined : countBusySessions(JSON.parse(text));
  if (busySessions === undefined) throw new Error("OpenCode session status is unreadable");
  return busySessions > 0;
}

/** Delivers nothing afterwards: that would bring the instance back to life. */
export async function disposeIdleEngineInstance(
  config: ServerConfig,
  serverState: EngineMcpServerState | undefined,
  instance: EngineInstanceUse,
): Promise<void> {
  const target = primaryInstanceTarget(config, instance);
  if (!target) throw new Error("The managed engine connection is unavailable for the instance dispose");
  const state = activeEngineMcpServerState(config, serverState);
  const dispose = () => disposeEngineInstance(config, target, { signal: state?.stopping.signal });
  const { ok, status } = await withoutMcpEvidence(state, instance.workspaceId, dispose);
  if (!ok) throw new Error(`OpenCode instance dispose failed with status ${status}`);
}

/** For every request to a workspace's engine; the request does not wait. */
export function touchEngineWorkspaceInstance(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  engineBaseUrl: string,
): void {
  if (workspace.workspaceType === "remote") return;
  const directory = resolveOpencodeDirectory(workspace);
  const reaper = engineInstanceReaperForConfig(config);
  if (!directory || !reaper) return;
  // What an old engine still finishes is no use of the instance on the engine that serves.
  const pool = enginePoolForConfig(config);
  if (pool && pool.primaryUrl() !== engineBaseUrl) return;
  const evicted = reaper.noteUsed({ directory, engineBaseUrl, workspaceId: workspace.id });
  if (evicted) void postEngineRefreshSync(config, workspace);
}

/** Nothing when the instance's engine process is no longer the one that serves. */
function primaryInstanceTarget(
  config: ServerConfig,
  { directory, engineBaseUrl }: EngineInstanceUse,
): EngineTarget | undefined {
  const primary = primaryManagedEngineConnection(config);
  return primary?.baseUrl === engineBaseUrl ? engineAddress(primary, directory) : undefined;
}

/** The engine that serves now; nothing when the server owns none. */
export function primaryManagedEngineConnection(config: ServerConfig): EngineConnection | undefined {
  return enginePoolForConfig(config)
    ?.connections()
    .find(({ role }) => role === "primary");
}

function engineTargets(config: ServerConfig, workspace: WorkspaceInfo): EngineTarget[] {
  const targets = new Map<string, EngineTarget>();
  const own = engineTarget(config, workspace);
  if (own) targets.set(own.baseUrl, own);
  for (const connection of enginePoolForConfig(config)?.connections() ?? []) {
    targets.set(connection.baseUrl, engineAddress(connection, resolveOpencodeDirectory(workspace)));
  }
  return [...targets.values()];
}

/** A number, or why there is none. */
async function probe(
  target: EngineTarget,
  path: string,
  count: (answer: unknown) => number | undefined,
): Promise<number | UnknownReason> {
  try {
    return count(await readEngineJson(target, path, PROBE)) ?? "unreadable";
  } catch {
    return "unreachable";
  }
}

/** Whatever is not idle counts: engines learn new states. Nothing for an answer of another form. */
function countBusySessions(answer: unknown): number | undefined {
  if (!isRecord(answer)) return undefined;
  const sessions = Object.values(answer);
  if (!sessions.every((session) => isRecord(session) && typeof session.type === "string")) return undefined;
  return sessions.filter((session) => isSessionBusy(session) !== false).length;
}

function countWaitingRequests(answer: unknown): number | undefined {
  return Array.isArray(answer) ? answer.length : undefined;
}

function verdictOf(active: number, unknown: boolean): ActivityVerdict {
  if (active > 0) return "busy";
  return unknown ? "unknown" : "idle";
}

function sum(numbers: number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
