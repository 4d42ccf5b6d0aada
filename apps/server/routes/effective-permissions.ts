// Lists what the agent may do in a workspace, rule by rule, with the source of each rule.

import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import { validateEffectiveEngineSnapshot } from "../diagnostics/evidence/agent-context-engine-inspection.ts";
import { effectiveEngineReader } from "../diagnostics/evidence/effective-engine-reader.ts";
import { buildTidewellRuntimeConfigObject } from "../engine/configuration/runtime-config-file.ts";
import { jsonResponse } from "../platform/http/http.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import {
  selectGoverningAgent,
  summarizeEffectivePermissions,
} from "../workspace/permissions/effective-permissions.ts";
import { readOpencodeConfig, readWorkspaceSettings } from "../workspace/records/engine-config-view.ts";
import { opencodeConfigPath } from "../workspace/records/files.ts";
import { settleNewFiles } from "./resolve.ts";
import type { AddRoute } from "./route.ts";

/**
 * Half a minute, for callers of readEngineSnapshot that give no limit of their own.
 */
const ENGINE_READ_LIMIT_MS = 30_000;

export function registerEffectivePermissionRoutes(route: AddRoute): void {
  route("GET /workspace/:id/permissions/effective", async ({ config, workspace }) => {
    const workspaceId = workspace.id;
    // This comes before the engine and the files are read, so that both are seen after new files
    // have been settled.
    await settleNewFiles(config, workspaceId);
    const snapshot = await readEngineSnapshot(config, workspace);
    // An unreadable answer is an error of its own. An empty list of rows would look as if the
    // agent had no rules.
    if (!snapshot) {
      const message = "OpenCode returned an unreadable agent list";
      throw new ApiError(502, "opencode_invalid_response", message, { workspaceId });
    }
    const agent = selectGoverningAgent(snapshot.agents, snapshot.defaultAgent);
    // Without an agent there are no rules to list, so this is a 502 as well, with a code that
    // tells it from an unreadable answer.
    if (!agent) {
      const message = "OpenCode reported no agent for this workspace";
      throw new ApiError(502, "opencode_agent_missing", message, { workspaceId });
    }
    // The paths go into the answer too, so a client can show where the rules of the workspace and
    // the global layer are kept.
    const files = {
      workspace: await opencodeConfigPath(workspace.path),
      global: resolveGlobalOpencodeConfigPath(),
    };
    // The three reads don't depend on each other and run together. If one fails, the whole request
    // fails, so no row is shown with a layer missing.
    const [own, global, injected] = await Promise.all([
      readWorkspaceSettings(workspace.path),
      readOpencodeConfig(files.global),
      buildTidewellRuntimeConfigObject(config),
    ]);
    // The rules themselves come from the engine's agent. These layers serve to find the source of
    // each: the global file, the config that this server builds, or the workspace's own settings.
    const layers = { global: global.permission, tidewell: injected.permission, workspace: own.permission };
    const rows = summarizeEffectivePermissions(agent.permission, layers);
    return jsonResponse({ agent: agent.name, rows, files });
  });
}

/** Reads the agents of the running engine. Returns null when the engine's answer is unreadable. */
export async function readEngineSnapshot(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  limitMs = ENGINE_READ_LIMIT_MS,
) {
  const read = effectiveEngineReader(config, workspace);
  // The time limit starts with the read. The raw answer is checked before it is returned, so
  // callers deal only with a valid snapshot or null.
  return validateEffectiveEngineSnapshot(await read(deadlineSignal(limitMs)));
}
