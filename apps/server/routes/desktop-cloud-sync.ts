// The desktop tells what the organisation offers, and asks which installed resources have changed since.
import { addRoute, type Route } from "../core/route-table.ts";
import { readInstalledCloudPlugins } from "../extensions/plugins/registry.ts";
import { normalizeResourceSnapshot } from "../organisation/providers/cloud-resources.ts";
import {
  type DesktopCloudSyncResult,
  readDesktopCloudSyncState,
  syncDesktopCloudResources,
} from "../organisation/providers/resource-changes.ts";
import { ApiError } from "../platform/base/errors.ts";
import { KeyedChain } from "../platform/base/keyed-chain.ts";
import { ensurePlainObject } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import { findWorkspace } from "../platform/model/workspace-lookup.ts";
import { writeTidewellWorkspaceConfig } from "../platform/store/workspace-config.ts";
import { tidewellConfigPath } from "../workspace/records/files.ts";
import { readTidewellConfigForWorkspace } from "../workspace/records/tidewell-document.ts";
import { resolveWorkspace } from "./resolve.ts";
import { beginWrite, recordWrite } from "./write-pattern.ts";

const PATH = "/workspace/:id/desktop-cloud-sync";

/** One after another, for all workspaces of all servers in this process. */
const syncs = new KeyedChain<"sync">();

export function registerDesktopCloudSyncRoutes(routes: Route[]): void {
  addRoute(routes, "GET", PATH, "client", async ({ config, params }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    return jsonResponse(readDesktopCloudSyncState(await readTidewellConfigForWorkspace(config, workspace)));
  });

  addRoute(routes, "POST", PATH, "client", async (context) => {
    const { config, request } = context;
    const workspace = await beginWrite(context);
    const snapshot = normalizeResourceSnapshot(ensurePlainObject(await readJsonBody(request)).snapshot);
    if (!snapshot) throw new ApiError(400, "invalid_payload", "snapshot is required");

    return syncs.run("sync", async () => {
      // It may have been removed while this waited for its turn.
      findWorkspace(config, workspace.id);
      // Seeds the document: once there is one, nobody looks at the legacy file any more.
      await readTidewellConfigForWorkspace(config, workspace);
      const installed = await readInstalledCloudPlugins(config, workspace.id);
      let result: DesktopCloudSyncResult | undefined;
      await writeTidewellWorkspaceConfig(config, workspace.id, (current) => {
        // Marketplaces and plugins are not kept in the document.
        const { providers } = ensurePlainObject(current.cloudImports);
        const tidewell = { ...current, cloudImports: { ...installed, providers } };
        result = syncDesktopCloudResources({ tidewell, snapshot });
        return { ...current, desktopCloudSync: result.state };
      });
      await recordWrite(context, workspace, {
        action: "desktop_cloud_sync.update",
        target: tidewellConfigPath(workspace.path),
        summary: "Updated desktop cloud sync state",
      });
      return jsonResponse({ changes: result?.changes, state: result?.state });
    });
  });
}
