// A lease is the host's record that an App's page came from one launch. Without a live one the page can't act, and
// whatever changes its server's configuration or credential ends it.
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
  /** Only where the page may be refreshed by calling its tool again. */
  resourceDigest?: string;
  /** Fixed at the launch; using the lease doesn't extend it. */
  expiresAt: number;
}

export interface McpAppDescriptor extends McpAppPresentation {
  serverName: string;
  toolName: string;
  resourceUri: string;
  html: string;
  /** Only for a page that may act. */
  launchId?: string;
  refresh?: { resourceDigest: string; expiresAt: number };
}

export interface LaunchInput extends AppHostInput {
  /** Without it the page is only shown. */
  context?: McpAppLaunchContext;
}

export const MAX_LIVE_LAUNCHES = 256;
export const LAUNCH_TTL_MS = 30 * 60_000;

const launchesByServer = perConfigState(() => new Map<string, McpAppLaunchLease>());

/** The oldest first. Expired ones go at each look. */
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

/** False when there is no such lease of the workspace. */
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

/** Of the server's entry as it stands, and of all that may have been exchanged behind it. Never leaves the host. */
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

/** Equal for documents that look and may do the same, however the server wrote them. */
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
