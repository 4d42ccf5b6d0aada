// Gives a refreshed engine the cloud's entry again, and logs when its tools are missing.

import { errorMessage } from "@tidewell/base/errors.ts";
import type { McpRefreshFollower } from "../../engine/sync/mcp/mcp-refresh-queue.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "./contracts.ts";
import { markTidewellCloudMcpStale } from "./entry/delivery-state.ts";
import { reconcilePersistedTidewellCloudMcp } from "./reconcile.ts";

/**
 * The follower's two hooks work on the same delivery record: `onRebuilt` only marks it stale,
 * which drops its applied revision, while `follow` runs the reconciliation and turns the outcome
 * into at most one log record.
 */
export function cloudRefreshFollower(config: ServerConfig, logger: ServerLogger): McpRefreshFollower {
  return {
    onRebuilt: (workspace) => markTidewellCloudMcpStale(workspace, resolveOpencodeDirectory(workspace)),
    async follow(workspace, trigger, engineMcpState) {
      // This is asked again after the await, because the signal can fire while the reconciliation
      // runs. Without an `engineMcpState` the answer is false, so the work goes on.
      const isStopping = () => engineMcpState?.stopping.signal.aborted === true;
      if (isStopping()) return;
      const facts = {
        "workspace.id": workspace.id,
        "mcp.name": TIDEWELL_CLOUD_MCP_NAME,
        "mcp.trigger": trigger,
      };
      try {
        const input = { config, workspace, engineMcpState, trigger };
        const { desired, firstFailure } = await reconcilePersistedTidewellCloudMcp(input);
        // A failure matters only while an entry is desired. With `desired.present` false nothing
        // is logged, even if `firstFailure` is set.
        if (!desired.present || !firstFailure) return;
        const message = `Cloud MCP ${trigger} reconciliation left connected service tools unavailable for workspace ${workspace.id}.`;
        logger.log("warn", message, {
          ...facts,
          "mcp.failure.code": firstFailure.code,
          "mcp.failure.stage": firstFailure.stage,
          "mcp.failure.retryable": firstFailure.retryable,
          "mcp.failure.message": firstFailure.message,
        });
      } catch (error) {
        // Work that a shutdown cuts short may throw, so such an error is dropped. Other errors are
        // logged and not thrown again.
        if (isStopping()) return;
        const message = `Cloud MCP ${trigger} reconciliation crashed for workspace ${workspace.id}.`;
        logger.log("error", message, {
          ...facts,
          "mcp.failure.code": "cloud_mcp_reconcile_exception",
          "mcp.failure.message": errorMessage(error),
        });
      }
    },
  };
}
