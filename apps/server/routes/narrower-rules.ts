// Lists the rules that take precedence over a workspace's run mode, and removes single ones.
import { basename, dirname } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import {
  globalEngineConfigEnabled,
  globalOpencodeConfigDir,
  resolveGlobalOpencodeConfigPath,
} from "@tidewell/paths";
import { withEngineDirectoryFence } from "../engine/process/engine-directory-fence.ts";
import { requireWorkspaceRunModeIdle } from "../engine/sync/activity.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { buildConfigTrigger } from "../workspace/changes/reload-events.ts";
import { agentFilesIn } from "../workspace/permissions/agent-files.ts";
import {
  type NarrowerRule,
  removeNarrowerRule,
  requireNarrowerRule,
  rulesInForce,
} from "../workspace/permissions/narrower-rules.ts";
import { folderSettingsFiles, readOpencodeConfig } from "../workspace/records/engine-config-view.ts";
import { opencodeConfigPath } from "../workspace/records/files.ts";
import { clientWrite } from "./client-write.ts";
import type { AddRoute } from "./route.ts";
import { confirmRunMode, refreshLater, unconfirmedFiles } from "./run-mode-refresh.ts";
import type { ServerServices } from "./services.ts";

/**
 * Both routes work the list out anew from the settings files on each request. A deletion therefore
 * looks its id up in the files as they are now, and not in an earlier listing.
 */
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
    // Only a rule listed with a file of its own is turned away here, with 409. An id that the list
    // lacks gets past this test as well, and is left to requireNarrowerRule.
    if (rule?.file) {
      const message = `This rule belongs to the folder. Change it in ${rule.file}.`;
      throw new ApiError(409, "permission_rule_of_folder", message);
    }
    const { keyPath, action } = requireNarrowerRule(await readOpencodeConfig(path), params.ruleId);
    // Checked before anyone is asked, so that no approval is sought for a removal that a busy
    // workspace would refuse anyway.
    await requireWorkspaceRunModeIdle(config, workspace);
    return clientWrite(context, {
      action: "config.write",
      target: path,
      ask: {
        summary: "Remove a permission rule, so that the general choice decides",
        details: `${keyPath.join(" › ")}: ${action}${globalEngineConfigEnabled() ? ", in all workspaces" : ""}`,
      },
      async act() {
        // Work may have begun while the approval was waiting, so the idle check is repeated inside
        // the fence, directly before the file changes.
        await withEngineDirectoryFence(config, workspace, async () => {
          await requireWorkspaceRunModeIdle(config, workspace);
          await removeNarrowerRule(path, params.ruleId);
        });
        // Reached only once the removal has succeeded, as a failure in the fence skips it.
        unconfirmedFiles(config).add(path);
        return {
          summary: "Removed a permission rule",
          reload: { reason: "config", trigger: buildConfigTrigger(path) },
          async answer() {
            // A deferred refresh doesn't fail the request, since the rule is already gone from the
            // file. The retry isn't awaited, so the answer goes out at once with refreshPending
            // set.
            const isPending = (await confirmRunMode(config, workspace, services, path)) === "deferred";
            if (isPending) void refreshLater(config, workspace, services, path);
            return { items: await listRules(workspace.path, path), refreshPending: isPending };
          },
        };
      },
    });
  });
}

async function listRules(workspaceRoot: string, chosenIn: string): Promise<NarrowerRule[]> {
  const read = async (path: string) => ({ path, settings: await readOpencodeConfig(path) });
  const files = await folderSettingsFiles(workspaceRoot);
  // The names depend on the order of the array: global settings first, then the chosen file, then
  // the folder's files, however many there are.
  const [own, chosen, ...brought] = await Promise.all(
    [resolveGlobalOpencodeConfigPath(), chosenIn, ...files].map(read),
  );
  if (!own || !chosen) return [];
  // The set keeps a folder with several settings files from being searched twice:
  // /w/.opencode/a.json and /w/.opencode/b.json yield /w/.opencode once, while /w/a.json yields
  // /w, which the filter drops.
  const folders = new Set(files.map(dirname).filter((folder) => basename(folder) === ".opencode"));
  const agents = await Promise.all([globalOpencodeConfigDir(), ...folders].map(agentFilesIn));
  // The global folder was put first above, so its agents can be split off here from those of the
  // workspace's folders.
  const [ownAgents = [], ...others] = agents;
  const ownSettings = ownAgents.map(({ settings }) => settings);
  return rulesInForce(own, ownSettings, chosen, [...brought, ...others.flat()]);
}
