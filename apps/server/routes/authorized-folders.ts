// Reads and replaces the list of folders that the agent may reach outside the workspace.

import { addRoute, type Route } from "../core/route-table.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import {
  writeGlobalRuntimeOpencodeConfig,
  writeRuntimeOpencodeConfig,
} from "../platform/store/engine-config.ts";
import { mergeOpencodeConfigs, runtimeExternalDirectory } from "../platform/store/engine-config-merge.ts";
import { buildConfigTrigger } from "../workspace/changes/reload-events.ts";
import {
  mergeAuthorizedFoldersIntoExternalDirectory,
  normalizeAuthorizedFolderPath,
  parseAuthorizedFoldersPayload,
  readAuthorizedFoldersFromOpencodeConfig,
} from "../workspace/permissions/authorized-folders.ts";
import { readEffectiveOpencodeConfig } from "../workspace/records/engine-config-view.ts";
import { tidewellConfigPath } from "../workspace/records/files.ts";
import { resolveWorkspace } from "./resolve.ts";
import { beginWrite, recordWrite, requireApproval } from "./write-pattern.ts";

const ACTION = "config.authorized_folders.write";

export function registerAuthorizedFolderRoutes(routes: Route[]): void {
  addRoute(routes, "GET", "/workspace/:id/authorized-folders", "client", async ({ config, params }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    const effective = await readEffectiveOpencodeConfig(config, workspace);
    const { folders, hiddenEntries } = readAuthorizedFoldersFromOpencodeConfig(effective, workspace.path);
    const workspaceRoot = normalizeAuthorizedFolderPath(workspace.path);
    return jsonResponse({ folders, hiddenCount: hiddenEntries.length, workspaceRoot });
  });

  addRoute(routes, "PUT", "/workspace/:id/authorized-folders", "client", async (context) => {
    const { config, request } = context;
    const workspace = await beginWrite(context);
    const body = ensurePlainObject(await readJsonBody(request));
    const wanted = parseAuthorizedFoldersPayload(body.folders, workspace.path);
    const target = tidewellConfigPath(workspace.path);
    const summary = "Update authorized folders";
    await requireApproval(context, { workspaceId: workspace.id, action: ACTION, summary, paths: [target] });

    const effective = await readEffectiveOpencodeConfig(config, workspace);
    const { config: written } = await writeGlobalRuntimeOpencodeConfig(config, (current) => {
      // With the row as it is now: another client may have changed it meanwhile.
      const known = mergeOpencodeConfigs(effective, current);
      // In the engine's order, which reads the managed rules before those of the workspace's file.
      const rules = { ...runtimeExternalDirectory(current), ...runtimeExternalDirectory(known) };
      const folders = mergeAuthorizedFoldersIntoExternalDirectory(wanted, rules);
      return { ...current, permission: { ...current.permission, external_directory: folders } };
    });
    await writeRuntimeOpencodeConfig(config, workspace.id, withoutExternalDirectory);

    const reload = { reason: "config", trigger: buildConfigTrigger(target) } as const;
    const timestamp = Date.now();
    await recordWrite(context, workspace, {
      action: ACTION,
      target,
      summary: "Updated authorized folders",
      timestamp,
      reload,
    });
    const { folders, hiddenEntries } = readAuthorizedFoldersFromOpencodeConfig(written, workspace.path);
    return jsonResponse({ folders, hiddenCount: hiddenEntries.length, updatedAt: timestamp });
  });
}

/** A folder taken from the list must not survive in the workspace's own row. */
function withoutExternalDirectory(row: JsonRecord): JsonRecord {
  const { permission, ...others } = row;
  if (!isRecord(permission)) return row;
  const { external_directory: _folders, ...rules } = permission;
  return Object.keys(rules).length > 0 ? { ...others, permission: rules } : others;
}
