// Keeps a lease for each launch of an App, which proves where the App's page comes from. Without a live lease the page
// can't act. A change of its server's configuration or credential ends the lease.
import { hashToken } from "@tidewell/base/digests.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "../../platform/model/cloud-names.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { readRuntimeMcpConfigRevisions } from "../../platform/store/engine-config.ts";
import { localManagedMcpAppIdentity } from "../managed/connections.ts";
import type { McpAppPresentation } from "./document.ts";
import type { AppHostInput, McpAppLaunchContext, OrganisationConnections } from "./host.ts";
import { type McpTool, toolRequiresApproval, toolVisibility } from "./tools.ts";

export interface McpAppLaunchLease {
  workspaceId: string;
  workspaceRoot: string;
  sessionId: string | null;
  engine: EngineKind;
  serverName: string;
  /** The tool that showed the page. */
  toolName: string;
  resourceUri: string;
  fingerprint: string;
  /** The digest of the page. Only set if the page may be refreshed by calling its tool again. */
  resourceDigest?: string;
  /** Fixed at the launch. Using the lease doesn't extend it. */
  expiresAt: number;
}

export interface McpAppDescriptor extends McpAppPresentation {
  serverName: string;
  toolName: string;
  resourceUri: string;
  html: string;
  /** The id of the lease. Only set if the page may act. */
  launchId?: string;
  refresh?: { resourceDigest: string; expiresAt: number };
}

export interface LaunchInput extends AppHostInput {
  /** The place to show the page. Without it the page can't act. */
  context?: McpAppLaunchContext;
}

export const MAX_LIVE_LAUNCHES = 256;
export const LAUNCH_TTL_MS = 30 * 60_000;

const launchesByServer = perConfigState(() => new Map<string, McpAppLaunchLease>());

/** Returns the live leases, the oldest first. Expired ones are removed. */
export function liveLaunches(serverConfig: ServerConfig): Map<string, McpAppLaunchLease> {
  const launches = launchesByServer(serverConfig);
  const now = Date.now();
  for (const [id, { expiresAt }] of launches) if (expiresAt <= now) launches.delete(id);
  return launches;
}

export function bindLaunch(
  { serverConfig, workspaceId, workspaceRoot, context }: Omit<LaunchInput, "connections">,
  descriptor: McpAppDescriptor,
  fingerprint: string,
  launchTool: McpTool,
): McpAppDescriptor {
  if (!context || context.readOnly) return descriptor;
  const launches = liveLaunches(serverConfig);
  for (const oldest of launches.keys()) {
    if (launches.size < MAX_LIVE_LAUNCHES) break;
    launches.delete(oldest);
  }
  const { sessionId, engine = "v1" } = context;
  const { serverName, toolName, resourceUri } = descriptor;
  const launchId = crypto.randomUUID();
  const expiresAt = Date.now() + LAUNCH_TTL_MS;
  const mayRefresh =
    sessionId === null && toolVisibility(launchTool, "app") && !toolRequiresApproval(launchTool);
  const resourceDigest = mayRefresh ? mcpAppResourceDigest(descriptor) : undefined;
  launches.set(launchId, {
    ...{ workspaceId, workspaceRoot, sessionId, engine, serverName, toolName, resourceUri },
    ...{ fingerprint, expiresAt, resourceDigest },
  });
  return {
    ...descriptor,
    launchId,
    refresh: resourceDigest ? { resourceDigest, expiresAt } : undefined,
  };
}

/** Ends a lease. Returns false if the workspace has no such lease. */
export function releaseMcpAppLaunch(
  serverConfig: ServerConfig,
  workspaceId: string,
  launchId: string,
): boolean {
  const launches = liveLaunches(serverConfig);
  return launches.get(launchId)?.workspaceId === workspaceId && launches.delete(launchId);
}

interface FingerprintInput extends Pick<AppHostInput, "serverConfig" | "workspaceId"> {
  connections: Pick<OrganisationConnections, "hostNamePrefix" | "credentialRevision">;
}

/**
 * Computes a digest of the server's present entry, and of credentials that may have been exchanged behind it. It must
 * never leave the host.
 */
export async function launchFingerprint(
  { serverConfig, workspaceId, connections }: FingerprintInput,
  serverName: string,
  config: unknown,
): Promise<string> {
  const url = isRecord(config) && typeof config.url === "string" ? config.url : "";
  const isConnection = serverName.startsWith(connections.hostNamePrefix);
  const entryName = isConnection ? TIDEWELL_CLOUD_MCP_NAME : serverName;
  const managed = await localManagedMcpAppIdentity(serverConfig, workspaceId, serverName, url);
  const privateRevision = isConnection
    ? await connections.credentialRevision(serverConfig, workspaceId)
    : null;
  const runtimeRevisions = readRuntimeMcpConfigRevisions(serverConfig, workspaceId, entryName);
  return hashToken(JSON.stringify({ config, managed, runtimeRevisions, privateRevision }));
}

/**
 * Computes a digest of a page. Pages with the same content and permissions have the same digest, however the server
 * wrote the permissions.
 */
export function mcpAppResourceDigest({
  html,
  csp,
  prefersBorder,
}: McpAppPresentation & { html: string }): string {
  const { connectDomains, resourceDomains, frameDomains, baseUriDomains } = csp;
  const sorted = {
    connectDomains: connectDomains.toSorted(),
    resourceDomains: resourceDomains.toSorted(),
    frameDomains: frameDomains.toSorted(),
    baseUriDomains: baseUriDomains.toSorted(),
  };
  return hashToken(JSON.stringify({ html, csp: sorted, prefersBorder }));
}
