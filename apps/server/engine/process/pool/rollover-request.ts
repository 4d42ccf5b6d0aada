// Describes what a rollover is asked to do, and merges requests that come while another one is being done.
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import type { RolloverInput } from "./types.ts";

export interface RolloverRequest {
  reason: string;
  /** The workspaces whose folders should read the new configuration. That of the latest request comes last. */
  workspaces: WorkspaceInfo[];
  manual: boolean;
  awaitPostRefreshSync: boolean;
  forceStandby: boolean;
  triesRefused: boolean;
  /** True if the request was parked before, and the log says so already. */
  parked?: boolean;
}

export function requestFor(input: RolloverInput): RolloverRequest {
  return {
    reason: input.reason,
    workspaces: [input.workspace],
    manual: input.manual === true,
    awaitPostRefreshSync: input.awaitPostRefreshSync !== false,
    forceStandby: input.forceStandby === true,
    triesRefused: input.triesRefused === true,
  };
}

/** Merges two requests into one that does the work of both. The later one gives the reason. */
export function merge(earlier: RolloverRequest | undefined, later: RolloverRequest): RolloverRequest {
  if (!earlier) return later;
  const known = new Set(later.workspaces.map(directoryKey));
  return {
    reason: later.reason,
    workspaces: [
      ...earlier.workspaces.filter((workspace) => !known.has(directoryKey(workspace))),
      ...later.workspaces,
    ],
    manual: earlier.manual || later.manual,
    awaitPostRefreshSync: earlier.awaitPostRefreshSync || later.awaitPostRefreshSync,
    forceStandby: earlier.forceStandby || later.forceStandby,
    triesRefused: earlier.triesRefused || later.triesRefused,
  };
}

/**
 * Changes a request if no process starts with the present settings. The primary then stays, and reads as many changes
 * as it can.
 */
export function withoutNewProcess(config: ServerConfig, request: RolloverRequest): RolloverRequest {
  if (!request.forceStandby) return request;
  return { ...request, workspaces: localWorkspaces(config), manual: true, forceStandby: false };
}

export function localWorkspaces({ workspaces }: ServerConfig): WorkspaceInfo[] {
  return workspaces.filter(({ workspaceType }) => workspaceType !== "remote");
}

/** Names the folder of a workspace. Several workspaces can share one. */
export function directoryKey(workspace: WorkspaceInfo): string {
  return workspace.directory?.trim() || workspace.path;
}
