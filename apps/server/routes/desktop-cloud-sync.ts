// Gets the organisation's offers from the desktop, and answers which installed resources have changed since.

import { ApiError } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import * as z from "zod";
import { readInstalledCloudPlugins } from "../extensions/plugins/registry.ts";
import { normalizeResourceSnapshot } from "../organisation/providers/cloud-resources.ts";
import {
  type DesktopCloudSyncResult,
  readDesktopCloudSyncState,
  syncDesktopCloudResources,
} from "../organisation/providers/resource-changes.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { writeTidewellWorkspaceConfig } from "../platform/store/workspace-config.ts";
import { tidewellConfigPath } from "../workspace/records/files.ts";
import { readTidewellConfigForWorkspace } from "../workspace/records/tidewell-document.ts";
import { clientWrite } from "./client-write.ts";
import { type AddRoute, anyValue } from "./route.ts";

/** Runs syncs one after another, for all workspaces of all servers in this process. */
const syncs = new KeyedChain<"sync">();

export function registerDesktopCloudSyncRoutes(route: AddRoute): void {
  route("GET /workspace/:id/desktop-cloud-sync", async ({ config, workspace }) =>
    jsonResponse(readDesktopCloudSyncState(await readTidewellConfigForWorkspace(config, workspace))),
  );

  const body = z.object({ snapshot: anyValue });
  route("POST /workspace/:id/desktop-cloud-sync", { body }, (context) => {
    const { config, workspace, body } = context;
    const snapshot = normalizeResourceSnapshot(body.snapshot);
    if (!snapshot) throw new ApiError(400, "invalid_payload", "snapshot is required");

    return clientWrite(context, {
      action: "desktop_cloud_sync.update",
      target: tidewellConfigPath(workspace.path),
      within: (work) => syncs.run("sync", work),
      async act() {
        // Create the document first, as the legacy file is ignored once there is one.
        await readTidewellConfigForWorkspace(config, workspace);
        const installed = await readInstalledCloudPlugins(config, workspace.id);
        let result: DesktopCloudSyncResult | undefined;
        await writeTidewellWorkspaceConfig(config, workspace.id, (current) => {
          // Add the installed marketplaces and plugins, which are not stored in the document.
          const { providers } = ensurePlainObject(current.cloudImports);
          const tidewell = { ...current, cloudImports: { ...installed, providers } };
          result = syncDesktopCloudResources({ tidewell, snapshot });
          return { ...current, desktopCloudSync: result.state };
        });
        return {
          summary: "Updated desktop cloud sync state",
          answer: () => ({ changes: result?.changes, state: result?.state }),
        };
      },
    });
  });
}
