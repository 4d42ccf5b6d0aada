// Reports each use of a workspace's engine, so that the workspace's instance isn't disposed of as idle.
import { perConfig } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";

export type EngineUseListener = (
  config: ServerConfig,
  workspace: WorkspaceInfo,
  engineBaseUrl: string,
) => void;

const listeners = perConfig<EngineUseListener>();

/** The listener itself calls engines through this folder, so it can't be imported here. */
export function setEngineUseListener(config: ServerConfig, listener: EngineUseListener): void {
  listeners.set(config, listener);
}

/** Called for every request to a workspace's engine. */
export function noteEngineUse(config: ServerConfig, workspace: WorkspaceInfo, engineBaseUrl: string): void {
  listeners.get(config)?.(config, workspace, engineBaseUrl);
}
