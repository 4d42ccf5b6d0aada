// What the engine of a workspace should run for the cloud, and the revision by which reports tell one state of it
// from another.
import { createHmac, randomBytes } from "node:crypto";
import { isRecord } from "@tidewell/base/values.ts";
import { stableText } from "../../../engine/sync/mcp/mcp-fingerprint.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { readGlobalRuntimeMcpConfig, readRuntimeMcpConfig } from "../../../platform/store/engine-config.ts";
import {
  type CloudMcpDesiredConfig,
  type CloudMcpDesiredMetadata,
  type CloudMcpDesiredState,
  TIDEWELL_CLOUD_MCP_NAME,
} from "../contracts.ts";
import { cloudMcpDeliveryState } from "./delivery-state.ts";
import {
  canonicalizeCloudMcpConfig,
  defaultDesiredMetadata,
  redactedConfig,
  strictCloudMcpDesiredConfigProblem,
} from "./desired-config.ts";

/** Without it nobody can find out by a shown revision which credential was meant. It never leaves the process. */
const REVISION_KEY = randomBytes(64);

export interface DesiredStateQuery {
  config: ServerConfig;
  workspace: Pick<WorkspaceInfo, "id">;
  directory: string | null;
}

export async function readDesiredState(query: DesiredStateQuery): Promise<CloudMcpDesiredState> {
  const { workspace, directory } = query;
  const stored = await readPersistedDesiredConfig(query.config, workspace.id);
  if (!stored) {
    const metadata = defaultDesiredMetadata(null, false);
    return { present: false, revision: null, config: null, redactedConfig: null, metadata };
  }
  const config = canonicalizeCloudMcpConfig(stored);
  const metadata =
    cloudMcpDeliveryState.latestMetadata(workspace, directory) ?? defaultDesiredMetadata(config, true);
  const validationProblem = strictCloudMcpDesiredConfigProblem(config, metadata);
  return {
    present: true,
    revision: calculateCloudMcpDesiredRevision(config, metadata),
    config,
    redactedConfig: redactedConfig(config),
    metadata,
    validationProblem: validationProblem ?? undefined,
  };
}

/** The one entry of all workspaces, else the workspace's own, which older versions wrote. */
export async function readPersistedDesiredConfig(
  config: ServerConfig,
  workspaceId: string,
): Promise<CloudMcpDesiredConfig | undefined> {
  const shared = await readGlobalRuntimeMcpConfig(config, TIDEWELL_CLOUD_MCP_NAME);
  if (isRecord(shared)) return shared;
  const own = await readRuntimeMcpConfig(config, workspaceId, TIDEWELL_CLOUD_MCP_NAME);
  return isRecord(own) ? own : undefined;
}

/** Changes with the configuration, its credential included, and with what the client said of both. */
export function calculateCloudMcpDesiredRevision(
  config: CloudMcpDesiredConfig,
  { token, org, connectCatalogEnabled }: CloudMcpDesiredMetadata,
): string {
  const text = stableText([config, token, org, connectCatalogEnabled]);
  return createHmac("sha256", REVISION_KEY).update(text).digest("hex");
}
