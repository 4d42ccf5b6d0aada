// How far the last sign-out has come, for a server that was killed in the midst of it.

import { textsIn } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../../platform/model/types.ts";
import {
  readTidewellWorkspaceConfig,
  writeTidewellWorkspaceConfig,
} from "../../../platform/store/workspace-config.ts";

export interface CloudSignOut {
  /** Something with the member's credential may still be stored. */
  isUnfinished: boolean;
  /** MCP entries whose clients an engine may still have. */
  clients: string[];
}

/** Beside the documents of workspaces, under an id that no workspace has. */
const RECORD_ID = "__cloud_sign_out__";

export async function readCloudSignOut(config: ServerConfig): Promise<CloudSignOut> {
  const { isUnfinished, clients } = await readTidewellWorkspaceConfig(config, RECORD_ID);
  return { isUnfinished: isUnfinished === true, clients: textsIn(clients) };
}

export async function noteCloudSignOut(config: ServerConfig, change: Partial<CloudSignOut>): Promise<void> {
  await writeTidewellWorkspaceConfig(config, RECORD_ID, (record) => ({ ...record, ...change }));
}
