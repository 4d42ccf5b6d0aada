// Reads and replaces the list of folders that the agent may reach outside the workspace.

import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import * as z from "zod";
import { jsonResponse } from "../platform/http/http.ts";
import type { WorkspaceInfo } from "../platform/model/types.ts";
import { pathAsNamed } from "../platform/model/workspace-records.ts";
import {
  readEffectiveRuntimeOpencodeConfig,
  readRuntimeOpencodeConfig,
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
import { readOpencodeConfig } from "../workspace/records/engine-config-view.ts";
import { opencodeConfigPath, tidewellConfigPath } from "../workspace/records/files.ts";
import { clientWrite } from "./client-write.ts";
import { type AddRoute, anyValue } from "./route.ts";

export function registerAuthorizedFolderRoutes(route: AddRoute): void {
  route("GET /workspace/:id/authorized-folders", async ({ config, workspace }) => {
    // The two sources don't depend on each other, so they are read at the same time and merged
    // afterwards.
    const [file, managed] = await Promise.all([
      // Leave out the settings that a repository brings for itself, as they can't allow any folder.
      opencodeConfigPath(workspace.path).then(readOpencodeConfig),
      readEffectiveRuntimeOpencodeConfig(config, workspace.id),
    ]);
    const { folders, hiddenEntries } = readAuthorizedFoldersFromOpencodeConfig(
      mergeOpencodeConfigs(file, managed),
      ...namesOf(workspace),
    );
    const workspaceRoot = normalizeAuthorizedFolderPath(workspace.path);
    // Clients learn how many entries are hidden, but not which ones.
    return jsonResponse({ folders, hiddenCount: hiddenEntries.length, workspaceRoot });
  });

  const body = z.object({ folders: anyValue });
  route("PUT /workspace/:id/authorized-folders", { body }, (context) => {
    const { config, workspace } = context;
    // Parsed before `clientWrite` starts, so a payload that the parser refuses never reaches the
    // host as a question.
    const wanted = parseAuthorizedFoldersPayload(context.body.folders, ...namesOf(workspace));
    // This path stands for the changed data in the approval, the audit log and the reload trigger.
    // The rules themselves go through the two runtime config writers below.
    const target = tidewellConfigPath(workspace.path);
    return clientWrite(context, {
      action: "config.authorized_folders.write",
      target,
      ask: { summary: "Update authorized folders", details: wanted.join("\n") || "None" },
      // Runs after the host's approval. The folders move from the workspace's own row into the
      // global one in three steps: read the row, write the global rules, then clear the row.
      // Clearing comes last, so if the global write fails, the row still holds its rules.
      async act() {
        const moved = await readRuntimeOpencodeConfig(config, workspace.id);
        const { config: written } = await writeGlobalRuntimeOpencodeConfig(config, (current) => {
          // Keep no rule of the folder's own files, as these would hold in all workspaces.
          const rules = { ...runtimeExternalDirectory(current), ...runtimeExternalDirectory(moved) };
          // In `rules`, an entry of the workspace's row replaces a global one with the same key,
          // as it is spread later. The wanted folders are then merged into that result.
          const folders = mergeAuthorizedFoldersIntoExternalDirectory(wanted, rules);
          // Replaces `external_directory` alone. Other permissions and settings of the global
          // config are carried over.
          return { ...current, permission: { ...current.permission, external_directory: folders } };
        });
        // Passed as an updater, so it works on the row as it is at this moment and not on the copy
        // in `moved`.
        await writeRuntimeOpencodeConfig(config, workspace.id, withoutExternalDirectory);
        // The answer is read back from the config that was written, not from `wanted`, so it shows
        // what the stored rules mean.
        const { folders, hiddenEntries } = readAuthorizedFoldersFromOpencodeConfig(
          written,
          ...namesOf(workspace),
        );
        return {
          summary: "Updated authorized folders",
          reload: { reason: "config", trigger: buildConfigTrigger(target) },
          // `updatedAt` is the time of the audit entry, which `clientWrite` hands over after all
          // other steps.
          answer: (updatedAt) => ({ folders, hiddenCount: hiddenEntries.length, updatedAt }),
        };
      },
    });
  });
}

/** Returns the names of the workspace's own folder, which needs no permission. */
const namesOf = (workspace: WorkspaceInfo) => [workspace.path, pathAsNamed(workspace)];

/** Removes the folders from the workspace's own row, where a removed one would otherwise stay allowed. */
function withoutExternalDirectory(row: JsonRecord): JsonRecord {
  const { permission, ...others } = row;
  // A `permission` that is missing or no object has no folder rules to remove, so the row stays as
  // it is.
  if (!isRecord(permission)) return row;
  const { external_directory: _folders, ...rules } = permission;
  // Drops a `permission` that would be left empty. `{ a: 1, permission: { external_directory: {} }
  // }` becomes `{ a: 1 }`, while a further rule beside the folders would keep `permission` in
  // place.
  return Object.keys(rules).length > 0 ? { ...others, permission: rules } : others;
}
