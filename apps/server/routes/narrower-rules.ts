// Lists the rules that take precedence over a workspace's run mode, and removes single ones.
import { ApiError } from "@tidewell/base/errors.ts";
import { globalEngineConfigEnabled } from "@tidewell/paths";
import { withEngineDirectoryFence } from "../engine/process/engine-directory-fence.ts";
import { requireWorkspaceRunModeIdle } from "../engine/sync/activity.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { buildConfigTrigger } from "../workspace/changes/reload-events.ts";
import { tellRunMode } from "../workspace/permissions/decided-run-modes.ts";
import {
  type NarrowerRule,
  narrowerRules,
  removeNarrowerRule,
  requireNarrowerRule,
  rulesOfFolder,
} from "../workspace/permissions/narrower-rules.ts";
import { wishesOf } from "../workspace/permissions/own-wishes.ts";
import { readWorkspaceRunMode } from "../workspace/permissions/run-mode.ts";
import { keptSettingsFiles, readOpencodeConfig } from "../workspace/records/engine-config-view.ts";
import { opencodeConfigPath } from "../workspace/records/files.ts";
import { clientWrite } from "./client-write.ts";
import type { AddRoute } from "./route.ts";
import { confirmRunMode, refreshLater, unconfirmedFiles } from "./run-mode-refresh.ts";
import type { ServerServices } from "./services.ts";

export function registerNarrowerRuleRoutes(
  route: AddRoute,
  services: Pick<ServerServices, "engineMcpState">,
): void {
  route("GET /workspace/:id/permissions/rules", async ({ workspace }) => {
    const path = await opencodeConfigPath(workspace.path);
    return jsonResponse({ path, items: await listRules(workspace.path, path) });
  });

  route("DELETE /workspace/:id/permissions/rules/:ruleId", async (context) => {
    const { config, workspace, params } = context;
    const path = await opencodeConfigPath(workspace.path);
    const rule = (await listRules(workspace.path, path)).find(({ id }) => id === params.ruleId);
    if (rule?.file) {
      const message = `This rule belongs to the folder. Change it in ${rule.file}.`;
      throw new ApiError(409, "permission_rule_of_folder", message);
    }
    const { keyPath, action } = requireNarrowerRule(await readOpencodeConfig(path), params.ruleId);
    await requireWorkspaceRunModeIdle(config, workspace);
    return clientWrite(context, {
      action: "config.write",
      target: path,
      ask: {
        summary: "Remove a permission rule, so that the general choice decides",
        details: `${keyPath.join(" › ")}: ${action}${globalEngineConfigEnabled() ? ", in all workspaces" : ""}`,
      },
      async act() {
        await withEngineDirectoryFence(config, workspace, async () => {
          await requireWorkspaceRunModeIdle(config, workspace);
          await tellRunMode(config, path, (await readWorkspaceRunMode(workspace.path)).mode);
          await removeNarrowerRule(path, params.ruleId);
        });
        unconfirmedFiles(config).add(path);
        return {
          summary: "Removed a permission rule",
          reload: { reason: "config", trigger: buildConfigTrigger(path) },
          async answer() {
            const isPending = (await confirmRunMode(config, workspace, services, path)) === "deferred";
            if (isPending) void refreshLater(config, workspace, services, path);
            return { items: await listRules(workspace.path, path), refreshPending: isPending };
          },
        };
      },
    });
  });
}

async function listRules(workspaceRoot: string, path: string): Promise<NarrowerRule[]> {
  return [...narrowerRules(await readOpencodeConfig(path)), ...(await rulesKeptIn(workspaceRoot, path))];
}

/** Returns the rules that a folder has for itself, beside those in `path`, which hold in all workspaces. */
async function rulesKeptIn(workspaceRoot: string, path: string): Promise<NarrowerRule[]> {
  const wishes = wishesOf((await readOpencodeConfig(path)).permission);
  const files = await keptSettingsFiles(workspaceRoot);
  const rules = files.map(async (file) => rulesOfFolder(file, await readOpencodeConfig(file), wishes));
  return (await Promise.all(rules)).flat();
}
