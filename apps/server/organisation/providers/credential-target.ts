// Finds the engine that gets the managed providers' credentials.

import { nonBlank, withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { type EngineAddress, engineAddress } from "../../engine/calls/call.ts";
import { enginePoolForConfig } from "../../engine/process/pool/for-config.ts";
import type { EngineStandbyTarget } from "../../engine/process/pool/types.ts";
import { resolveWorkspaceOpencodeConnection } from "../../engine/proxy/connection.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { findManagedEngineWorkspace } from "../../platform/model/workspace-records.ts";

export type EngineProcess = Pick<EngineStandbyTarget, "generationId" | "baseUrl" | "username" | "password">;

export interface ManagedProviderAuthTarget {
  /** Identifies exactly this engine. Deliveries to one engine say nothing about another. */
  scope: string;
  /** The key under which removable credentials are recorded. */
  ownershipScope: string;
  /** Whether this server has launched the engine. Its credentials then lie in the person's own file. */
  isManaged: boolean;
  address: EngineAddress;
  /** Whether this is still the engine to deliver to. */
  isCurrent: () => boolean;
}

/** The common key of all engines that the server launches, as they share one store of credentials. */
const MANAGED_ENGINE = "managed-engine";

/** Finds the engine, or returns undefined without one. `next` is an engine that doesn't serve yet. */
export function resolveManagedProviderAuthTarget(
  config: ServerConfig,
  next?: EngineProcess,
): ManagedProviderAuthTarget | undefined {
  const workspace = engineWorkspace(config);
  const pool = enginePoolForConfig(config);
  // Go on without a workspace if the engine is our own: it outlives the last workspace, and its credentials must still
  // be removed.
  if (!workspace && !pool) return undefined;
  const isSamePool = () => enginePoolForConfig(config) === pool;
  // Use the engine that is about to serve. The first one starts before there is a pool.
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
    isManaged: true,
    address: username && password ? engineAddress({ baseUrl, username, password }) : { baseUrl },
    isCurrent,
  };
}

/** Describes an engine that another program has started. Only its address identifies it. */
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
  return { scope, ownershipScope: scope, isManaged: false, address, isCurrent };
}

function attachedAddress(config: ServerConfig, workspace: WorkspaceInfo): EngineAddress | undefined {
  const connection = resolveWorkspaceOpencodeConnection(config, workspace);
  const baseUrl = normalBaseUrl(connection.baseUrl);
  return baseUrl ? { ...connection, baseUrl } : undefined;
}

/** Finds a workspace whose engine may get keys. Keys are never sent to another computer. */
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
