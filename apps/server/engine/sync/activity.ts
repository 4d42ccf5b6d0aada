// Finds out whether a workspace's engine is busy. An answer that can't be read never counts as idle.

import { ApiError } from "@tidewell/base/errors.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { ACTIVITY_PROBE, engineAddress, servesNothing } from "../calls/call.ts";
import { ClosedFolderError } from "../calls/folder-gate.ts";
import { readListing } from "../calls/heard-requests.ts";
import { hasInstance } from "../calls/instances.ts";
import { busySessions as idsOfBusy, workingSessions } from "../calls/session-state.ts";
import { turnsStartingIn } from "../calls/starting-turns.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";
import { type EngineTarget, engineTarget } from "../proxy/connection.ts";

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

type ProbeKind = "busy" | "waiting";
type UnknownReason = "unreachable" | "unreadable";

const ACTIVITY_PROBES: readonly { path: string; kind: ProbeKind; count: typeof countBusySessions }[] = [
  { path: "/session/status", kind: "busy", count: countBusySessions },
  { path: "/permission", kind: "waiting", count: countWaitingRequests },
  { path: "/question", kind: "waiting", count: countWaitingRequests },
];

/** Asks every engine process that may work for the workspace, replaced engines that finish old work included. */
export async function probeWorkspaceActivity(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<WorkspaceActivity> {
  // Count starting turns before asking the engine, which knows a turn only once it has begun. Otherwise a turn that
  // begins during the questions would be missed.
  const starting = turnsStartingIn(config, resolveOpencodeDirectory(workspace)).length;
  const probes = engineTargets(config, workspace).flatMap((target) =>
    ACTIVITY_PROBES.map(async ({ path, kind, count }) => ({
      kind,
      found: await probe(config, target, path, count),
    })),
  );
  const results = await Promise.all(probes);
  const total = (wanted: ProbeKind) =>
    sum(results.map(({ kind, found }) => (kind === wanted && typeof found === "number" ? found : 0)));
  const busySessions = Math.max(total("busy"), starting);
  const waitingRequests = total("waiting");
  const unknownReason = results.map(({ found }) => found).find((found) => typeof found === "string") ?? null;
  const verdict = verdictOf(busySessions + waitingRequests, unknownReason !== null);
  return { verdict, busySessions, waitingRequests, unknownReason };
}

/** Throws unless the workspace is idle. A change of permissions must not reach a task halfway. */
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

/** Reports nothing but counts, for a host that may want to stop this machine. */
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
 * Whether sessions are at work, which decides between a reload in place and a new process. An engine that doesn't
 * answer counts as busy. The question must not count as a use of the workspace: a use could have MCP entries delivered
 * to an instance that is about to go.
 */
export async function engineHasActiveSessions(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<boolean> {
  const target = engineTarget(config, workspace);
  if (!target) return true;
  try {
    return (await workingSessions(target, ACTIVITY_PROBE)).length > 0;
  } catch (error) {
    return !(error instanceof ClosedFolderError);
  }
}

/** Leaves out our own engines that haven't loaded the folder: nothing runs there, and the question would load it. */
function engineTargets(config: ServerConfig, workspace: WorkspaceInfo): EngineTarget[] {
  const directory = resolveOpencodeDirectory(workspace);
  const engines = enginePoolForConfig(config)?.connections() ?? [];
  const asked = engines.filter(({ baseUrl }) => hasInstance(baseUrl, directory));
  const target = engineTarget(config, workspace);
  const isOthers = target !== null && engines.every(({ baseUrl }) => baseUrl !== target.baseUrl);
  return [...(isOthers ? [target] : []), ...asked.map((engine) => engineAddress(engine, directory))];
}

/** Returns a number, or the reason why there is none. */
async function probe(
  config: ServerConfig,
  target: EngineTarget,
  path: string,
  count: (answer: unknown) => number | undefined,
): Promise<number | UnknownReason> {
  const roleNow = () =>
    enginePoolForConfig(config)
      ?.connections()
      .find(({ baseUrl }) => baseUrl === target.baseUrl)?.role;
  const role = roleNow();
  // A replaced engine is closed once nothing runs on it, which may happen during this question.
  const hasRetired = () => role === "draining" && roleNow() === undefined;
  try {
    return count(await readListing(config, target, path, ACTIVITY_PROBE)) ?? "unreadable";
  } catch (error) {
    return servesNothing(error) || hasRetired() ? 0 : "unreachable";
  }
}

function countBusySessions(answer: unknown): number | undefined {
  return idsOfBusy(answer)?.length;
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
