// Plugins of a workspace: from the organisation's marketplaces, or from a public repository.
import { join } from "node:path";
import { requireClientScope } from "../core/auth.ts";
import { addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import { syncRuntimeMcpToOpencodeEngine } from "../engine/sync/mcp/mcp-registration.ts";
import { resolveClaudePluginBundle } from "../extensions/plugins/bundle.ts";
import { type InstalledCloudPlugin, readCloudPluginResolved } from "../extensions/plugins/contracts.ts";
import {
  installCloudPlugin,
  type PluginInstallation,
  removeCloudPlugin,
  requireInstalledPlugin,
} from "../extensions/plugins/install.ts";
import { readInstalledCloudPlugins } from "../extensions/plugins/registry.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject, nonBlank } from "../platform/base/util.ts";
import { ensureWritable, jsonResponse, readJsonBody } from "../platform/http/http.ts";
import type { ReloadReason, ReloadTrigger, WorkspaceInfo } from "../platform/model/types.ts";
import { emitReloadEvent } from "../workspace/changes/reload-events.ts";
import { tidewellConfigPath } from "../workspace/records/files.ts";
import { resolveWorkspace } from "./resolve.ts";
import type { ServerServices } from "./services.ts";
import { beginWrite, recordWrite, requireApproval } from "./write-pattern.ts";

const PATH = "/workspace/:id/cloud-plugins";

/** What clients are told of each kind of component. */
const RELOADS = new Map<string, { reason: ReloadReason; type: ReloadTrigger["type"] }>([
  ["mcp", { reason: "mcp", type: "mcp" }],
  ["skill", { reason: "skills", type: "skill" }],
  ["agent", { reason: "agents", type: "agent" }],
  ["command", { reason: "commands", type: "command" }],
]);

export function registerCloudPluginRoutes(routes: Route[], { engineMcpState }: ServerServices): void {
  const install = async (
    context: RouteContext,
    workspace: WorkspaceInfo,
    plugin: Pick<PluginInstallation, "marketplace" | "resolved">,
    summary: string,
  ) => {
    const { config } = context;
    const place = { serverConfig: config, workspaceId: workspace.id, workspaceRoot: workspace.path };
    const result = await installCloudPlugin({ ...place, ...plugin });
    await record(context, workspace, { action: "install", summary, item: result.item });
    const options = { serverState: engineMcpState, throwOnFailure: false };
    await syncRuntimeMcpToOpencodeEngine(config, workspace, options).catch(() => {});
    return result;
  };

  addRoute(routes, "GET", PATH, "client", async ({ config, params }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    const { marketplaces, plugins } = await readInstalledCloudPlugins(config, workspace.id);
    return jsonResponse({ marketplaces, plugins });
  });

  addRoute(routes, "POST", PATH, "client", async (context) => {
    const workspace = await beginWrite(context);
    const body = ensurePlainObject(await readJsonBody(context.request));
    const resolved = readCloudPluginResolved(body.resolved);
    const marketplaceId = nonBlank(body.marketplaceId);
    const { name, updatedAt } = ensurePlainObject(body.marketplace);
    const marketplace = marketplaceId
      ? {
          id: marketplaceId,
          name: typeof name === "string" ? name : marketplaceId,
          updatedAt: typeof updatedAt === "string" ? updatedAt : null,
        }
      : null;
    const title = `cloud plugin ${resolved.plugin.name}`;
    await approve(context, workspace, "install", `Install ${title}`);
    return jsonResponse(await install(context, workspace, { resolved, marketplace }, `Installed ${title}`));
  });

  // A preview changes nothing, so it is open to viewers and on a read-only server.
  addRoute(routes, "POST", "/workspace/:id/claude-plugins", "client", async (context) => {
    const { config, params, request } = context;
    const workspace = await resolveWorkspace(config, params.id ?? "");
    const body = ensurePlainObject(await readJsonBody(request));
    const url = nonBlank(body.url);
    if (!url) throw new ApiError(400, "invalid_payload", "GitHub URL is required");
    const source = { url, ref: nonBlank(body.ref), signal: request.signal };
    const { resolved, preview } = await resolveClaudePluginBundle(source);
    if (body.dryRun === true) return jsonResponse({ preview });

    ensureWritable(config);
    requireClientScope(context, "collaborator");
    const title = `Claude plugin ${preview.name} from`;
    const { owner, repo } = preview.source;
    await approve(context, workspace, "install", `Install ${title} ${owner}/${repo}`);
    const result = await install(context, workspace, { resolved }, `Installed ${title} ${url}`);
    return jsonResponse({ ...result, preview });
  });

  // The engine is not told: it keeps the removed servers until its next reload, which clients learn to ask for.
  addRoute(routes, "DELETE", `${PATH}/:pluginId`, "client", async (context) => {
    const workspace = await beginWrite(context);
    const { config, params } = context;
    const pluginId = params.pluginId ?? "";
    await requireInstalledPlugin(config, workspace.id, pluginId);
    await approve(context, workspace, "remove", `Remove cloud plugin ${pluginId}`);
    const item = await removeCloudPlugin({
      serverConfig: config,
      workspaceId: workspace.id,
      workspaceRoot: workspace.path,
      pluginId,
    });
    const summary = `Removed cloud plugin ${item.name}`;
    await record(context, workspace, { action: "remove", summary, item });
    return jsonResponse({ item, warnings: [] });
  });
}

function approve(
  context: RouteContext,
  { id, path }: WorkspaceInfo,
  action: "install" | "remove",
  summary: string,
): Promise<void> {
  const paths = [tidewellConfigPath(path), join(path, ".opencode")];
  return requireApproval(context, { workspaceId: id, action: `cloud_plugins.${action}`, summary, paths });
}

async function record(
  context: RouteContext,
  workspace: WorkspaceInfo,
  { action, summary, item }: { action: "install" | "remove"; summary: string; item: InstalledCloudPlugin },
): Promise<void> {
  for (const { objectType, title } of item.files) {
    const { reason, type } = RELOADS.get(objectType) ?? { reason: "config", type: "config" };
    const trigger = { type, name: title, action: action === "install" ? "added" : "removed" } as const;
    emitReloadEvent(context.reloadEvents, workspace, reason, trigger);
  }
  const target = tidewellConfigPath(workspace.path);
  await recordWrite(context, workspace, { action: `cloud_plugins.${action}`, target, summary });
}
