// Notes how far the last sign-out has come, so that the next start can finish it if the server was killed.

import { textsIn } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../../platform/model/types.ts";
import {
  readTidewellWorkspaceConfig,
  writeTidewellWorkspaceConfig,
} from "../../../platform/store/workspace-config.ts";

export interface CloudSignOut {
  /** True if data with the member's credential may still be stored. */
  isUnfinished: boolean;
  /** MCP entries whose clients an engine may still have. */
  clients: string[];
}

/** The record's id among the documents of workspaces. No workspace has this id. */
const RECORD_ID = "__cloud_sign_out__";

export async function readCloudSignOut(config: ServerConfig): Promise<CloudSignOut> {
  const { isUnfinished, clients } = await readTidewellWorkspaceConfig(config, RECORD_ID);
  return { isUnfinished: isUnfinished === true, clients: textsIn(clients) };
}

export async function noteCloudSignOut(config: ServerConfig, change: Partial<CloudSignOut>): Promise<void> {
  await writeTidewellWorkspaceConfig(config, RECORD_ID, (record) => ({ ...record, ...change }));
}
