// Which engine the managed providers' credentials go to.

import { nonBlank, withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { type EngineAddress, engineAddress } from "../../engine/calls/call.ts";
import { enginePoolForConfig } from "../../engine/process/pool/for-config.ts";
import type { EngineStandbyTarget } from "../../engine/process/pool/types.ts";
import { resolveWorkspaceOpencodeConnection } from "../../engine/proxy/connection.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { findManagedEngineWorkspace } from "../../platform/model/workspace-records.ts";

export type EngineProcess = Pick<EngineStandbyTarget, "generationId" | "baseUrl" | "username" | "password">;

export interface ManagedProviderAuthTarget {
  /** This very engine: what was delivered to it says nothing of another one. */
  scope: string;
  /** Under which it is recorded whose credentials may be removed again. */
  ownershipScope: string;
  address: EngineAddress;
  /** Whether it is still the one to deliver to. */
  isCurrent: () => boolean;
}

/** All engines that the server launches share one store of credentials. */
const MANAGED_ENGINE = "managed-engine";

/** Returns undefined while there is no engine. `next` is one that doesn't serve yet. */
export function resolveManagedProviderAuthTarget(
  config: ServerConfig,
  next?: EngineProcess,
): ManagedProviderAuthTarget | undefined {
  const workspace = engineWorkspace(config);
  const pool = enginePoolForConfig(config);
  // An engine of our own outlives the last workspace, and must still give back what it was given.
  if (!workspace && !pool) return undefined;
  const isSamePool = () => enginePoolForConfig(config) === pool;
  // An engine that is about to serve; the first one comes before there is a pool.
  if (next) return processTarget(workspace, next, isSamePool);
  if (!pool) return workspace && attachedTarget(config, workspace, isSamePool);
  const primary = () => pool.connections().find(({ role }) => role === "primary");
  const serving = primary();
  if (!serving) return undefined;
  return processTarget(workspace, serving, () => {
    const now = primary();
    return isSamePool() && now !== undefined && isSameProcess(now, serving);
  });
}

function processTarget(
  workspace: WorkspaceInfo | undefined,
  { generationId, ...engine }: EngineProcess,
  isCurrent: () => boolean,
): ManagedProviderAuthTarget | undefined {
  const baseUrl = normalBaseUrl(engine.baseUrl);
  if (!baseUrl) return undefined;
  const username = engine.username.trim();
  const password = engine.password.trim();
  return {
    scope: scopeOf(workspace, `generation:${generationId}`),
    ownershipScope: MANAGED_ENGINE,
    address: username && password ? engineAddress({ baseUrl, username, password }) : { baseUrl },
    isCurrent,
  };
}

/** An engine that somebody else has started is known by its address only. */
function attachedTarget(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  isSamePool: () => boolean,
): ManagedProviderAuthTarget | undefined {
  const address = attachedAddress(config, workspace);
  if (!address) return undefined;
  const scope = scopeOf(workspace, `endpoint:${address.baseUrl}`);
  const isCurrent = () => {
    const now = engineWorkspace(config);
    if (!isSamePool() || now?.id !== workspace.id) return false;
    const { baseUrl, authHeader } = attachedAddress(config, now) ?? {};
    return baseUrl === address.baseUrl && authHeader === address.authHeader;
  };
  return { scope, ownershipScope: scope, address, isCurrent };
}

function attachedAddress(config: ServerConfig, workspace: WorkspaceInfo): EngineAddress | undefined {
  const connection = resolveWorkspaceOpencodeConnection(config, workspace);
  const baseUrl = normalBaseUrl(connection.baseUrl);
  return baseUrl ? { ...connection, baseUrl } : undefined;
}

/** Keys never go to another computer. */
function engineWorkspace({ workspaces }: ServerConfig): WorkspaceInfo | undefined {
  return (
    findManagedEngineWorkspace(workspaces) ??
    workspaces.find(({ workspaceType }) => workspaceType !== "remote")
  );
}

function scopeOf(workspace: WorkspaceInfo | undefined, engine: string): string {
  return `workspace:${workspace?.id}\0${engine}`;
}

function normalBaseUrl(text: string | undefined): string | undefined {
  return withoutTrailingSlashes(nonBlank(text) ?? "") || undefined;
}

function isSameProcess(first: EngineProcess, second: EngineProcess): boolean {
  return (["generationId", "baseUrl", "username", "password"] as const).every(
    (field) => first[field] === second[field],
  );
}
