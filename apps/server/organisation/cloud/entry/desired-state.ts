// Reads the cloud's entry that a workspace's engine should have. Its revision tells reports about different states
// apart.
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

/**
 * The key of the revisions. Without it, nobody can test by a shown revision whether they have guessed the credential.
 * The key never leaves the process.
 */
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

/** Returns the entry that all workspaces share, else the workspace's own, which older versions have written. */
export async function readPersistedDesiredConfig(
  config: ServerConfig,
  workspaceId: string,
): Promise<CloudMcpDesiredConfig | undefined> {
  const shared = await readGlobalRuntimeMcpConfig(config, TIDEWELL_CLOUD_MCP_NAME);
  if (isRecord(shared)) return shared;
  const own = await readRuntimeMcpConfig(config, workspaceId, TIDEWELL_CLOUD_MCP_NAME);
  return isRecord(own) ? own : undefined;
}

/**
 * Computes the revision. It changes with the configuration, including the credential, and with the client's details
 * about both.
 */
export function calculateCloudMcpDesiredRevision(
  config: CloudMcpDesiredConfig,
  { token, org, connectCatalogEnabled }: CloudMcpDesiredMetadata,
): string {
  const text = stableText([config, token, org, connectCatalogEnabled]);
  return createHmac("sha256", REVISION_KEY).update(text).digest("hex");
}
