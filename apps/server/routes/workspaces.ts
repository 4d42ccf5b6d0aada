// The host adds, renames, activates and removes workspaces.
import { basename, resolve } from "node:path";
import { shortId } from "@tidewell/base/digests.ts";
import { z } from "zod";
import type { RouteContext } from "../core/route-table.ts";
import {
  inheritWorkspaceOpencodeConnection,
  resolveWorkspaceOpencodeConnection,
} from "../engine/proxy/connection.ts";
import { enqueueWorkspaceMcpRefreshSync } from "../engine/sync/mcp/mcp-refresh-queue.ts";
import { reloadOtherWorkspaces } from "../engine/sync/reload.ts";
import { endWorkInRemovedWorkspace } from "../engine/sync/removed-workspace.ts";
import { ensureWritable, jsonResponse, readOptionalJsonBody } from "../platform/http/http.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { findWorkspace, resolveWorkspaceWithoutBootstrap } from "../platform/model/workspace-lookup.ts";
import { workspaceIdForPath } from "../platform/model/workspace-records.ts";
import { seedTidewellWorkspaceConfigIfEmpty } from "../platform/store/workspace-config.ts";
import { type AuditEntry, recordAudit } from "../workspace/changes/audit.ts";
import { defaultWorkspaceTidewellConfig } from "../workspace/records/files.ts";
import { forgetWorkspaceFolder, prepareWorkspaceFolder } from "../workspace/records/folder.ts";
import {
  addAuthorizedRoot,
  dropWorkspace,
  persistServerWorkspaceState,
  putWorkspaceFirst,
  renameWorkspace,
} from "../workspace/records/registry.ts";
import { describeRemoteWorkspace } from "../workspace/records/remote-workspace.ts";
import { serializeWorkspace } from "../workspace/records/serialize.ts";
import { parseOptionalBoolean } from "./query.ts";
import { resolveWorkspace } from "./resolve.ts";
import { type AddRoute, anyFields, optionalText, readFields, requiredText } from "./route.ts";
import type { ServerServices } from "./services.ts";

const HOST = { access: "host" } as const;
type HostContext = Pick<RouteContext, "config" | "actor">;

const localFolder = z.object({
  folderPath: requiredText("folderPath is required"),
  name: optionalText,
  preset: optionalText,
});

export function registerWorkspaceRoutes(
  route: AddRoute,
  {
    engineMcpState,
    engineV2Preview,
    watchers,
  }: Pick<ServerServices, "engineMcpState" | "engineV2Preview" | "watchers">,
): void {
  /** The steps behind every lasting change: file, watchers, audit entry. */
  const saveChange = async (context: HostContext, workspace: WorkspaceInfo, entry: HostAuditEntry) => {
    const persisted = await persistServerWorkspaceState(context.config);
    watchers.restart();
    await recordHostAudit(context, workspace, entry);
    return persisted;
  };

  const refreshMcp = (config: ServerConfig, workspace: WorkspaceInfo) => {
    if (!isServedByEngine(config, workspace)) return;
    enqueueWorkspaceMcpRefreshSync(config, engineMcpState, workspace, "workspace_activate").catch(() => {});
  };

  route("POST /workspaces/local", { ...HOST, body: localFolder }, async (context) => {
    const { config, body } = context;
    const workspace = await addLocalFolder(config, body);
    putWorkspaceFirst(config, workspace);
    addAuthorizedRoot(config, workspace.path);
    const persisted = await saveChange(context, workspace, {
      action: "workspace.create",
      target: workspace.path,
      summary: `Created workspace ${workspace.name}`,
    });
    // It is the active one from now on.
    refreshMcp(config, workspace);
    return jsonResponse({ ...listing(context), persisted }, 201);
  });

  route("POST /workspaces/remote", { ...HOST, body: anyFields }, async (context) => {
    const workspace = await describeRemoteWorkspace(context.body);
    putWorkspaceFirst(context.config, workspace);
    const persisted = await saveChange(context, workspace, {
      action: "workspace.create",
      target: auditTarget(workspace),
      summary: `Created remote workspace ${workspace.name}`,
    });
    return jsonResponse({ ...listing(context), persisted }, 201);
  });

  route("PATCH /workspaces/:id/display-name", HOST, async (context) => {
    const { config, params, request } = context;
    const workspace = await findForRegistry(config, params.id);
    const { displayName } = await readFields(request, z.object({ displayName: optionalText }));
    renameWorkspace(config, workspace.id, displayName);
    const persisted = await saveChange(context, workspace, {
      action: "workspace.rename",
      target: auditTarget(workspace),
      summary: `Updated workspace display name${displayName ? ` to ${displayName}` : ""}`,
    });
    return jsonResponse({ ...listing(context), persisted });
  });

  // Without `persist` nothing is stored, which a read-only server allows.
  route("POST /workspaces/:id/activate", { ...HOST, writes: false }, async (context) => {
    const { config, params } = context;
    const { id, workspaceType } = await findForRegistry(config, params.id);
    if (workspaceType !== "remote") await resolveWorkspace(config, id);
    const persist = await wantsPersistence(context);
    if (persist) ensureWritable(config);
    // As it is by now: another request may have renamed or removed it.
    const workspace = findWorkspace(config, id);
    const wasActive = config.workspaces[0]?.id === workspace.id;
    putWorkspaceFirst(config, workspace);
    const entry = { action: "workspace.activate", target: "workspace", summary: "Switched active workspace" };
    const persisted = persist && (await saveChange(context, workspace, entry));
    if (!persist) await recordHostAudit(context, workspace, entry);
    if (!wasActive) refreshMcp(config, workspace);
    const { activeId } = listing(context);
    return jsonResponse({ activeId, workspace: serializeWorkspace(workspace, context.actor), persisted });
  });

  route("DELETE /workspaces/:id", HOST, async (context) => {
    const { config, params } = context;
    const workspace = await findForRegistry(config, params.id);
    const deleted = dropWorkspace(config, workspace);
    void endWorkInRemovedWorkspace(config, workspace);
    if (workspace.workspaceType !== "remote") void engineV2Preview.endWorkIn(workspace.path);
    context.approvals.withdrawWorkspace(workspace.id);
    await forgetWorkspaceFolder(config, workspace.id);
    const persisted = await saveChange(context, workspace, {
      action: "workspace.delete",
      target: "workspace",
      summary: "Deleted workspace from TideWell server",
    });
    const { activeId, workspaces } = listing(context);
    return jsonResponse({ ok: true, deleted, persisted, activeId, items: workspaces, workspaces });
  });
}

function listing({ config, actor }: HostContext) {
  const workspaces = config.workspaces.map((workspace) => serializeWorkspace(workspace, actor));
  return { activeId: config.workspaces[0]?.id ?? null, workspaces };
}

/**
 * A remote record is taken as it is; a local one must lie under an authorized root. Its folder may be gone, or on a
 * drive that is not plugged in.
 */
async function findForRegistry(config: ServerConfig, id: string): Promise<WorkspaceInfo> {
  const workspace = findWorkspace(config, id);
  if (workspace.workspaceType !== "remote") return resolveWorkspaceWithoutBootstrap(config, id);
  return { ...workspace, path: workspace.path?.trim() ?? "" };
}

async function addLocalFolder(
  config: ServerConfig,
  { folderPath, name, preset = "starter" }: z.output<typeof localFolder>,
): Promise<WorkspaceInfo> {
  const path = resolve(folderPath);
  const id = workspaceIdForPath(path);
  const isServed = config.workspaces.some((workspace) => workspace.id === id);
  if (!isServed) await forgetWorkspaceFolder(config, id);
  const { changed } = await prepareWorkspaceFolder(config, { id, path });
  // Settings that the folder has brought hold for all workspaces.
  if (changed) void reloadOtherWorkspaces(config, { id }, "workspace_create");
  await seedTidewellWorkspaceConfigIfEmpty(config, id, defaultWorkspaceTidewellConfig(path, preset));
  return {
    id,
    name: name ?? (basename(path) || "Workspace"),
    path,
    preset,
    workspaceType: "local",
    ...inheritWorkspaceOpencodeConnection(config),
  };
}

async function wantsPersistence({ url, request }: Pick<RouteContext, "url" | "request">): Promise<boolean> {
  const query = parseOptionalBoolean(url.searchParams.get("persist"), "persist");
  return query ?? (await readOptionalJsonBody(request)).persist === true;
}

function isServedByEngine(config: ServerConfig, workspace: WorkspaceInfo): boolean {
  if (workspace.workspaceType === "remote") return false;
  return Boolean(resolveWorkspaceOpencodeConnection(config, workspace).baseUrl?.trim());
}

type HostAuditEntry = Pick<AuditEntry, "action" | "target" | "summary">;

function recordHostAudit(
  { actor = { type: "host" } }: HostContext,
  workspace: WorkspaceInfo,
  entry: HostAuditEntry,
): Promise<void> {
  const facts = { id: shortId(), workspaceId: workspace.id, actor, timestamp: Date.now() };
  return recordAudit(workspace.path, { ...facts, ...entry });
}

function auditTarget({ path, baseUrl }: WorkspaceInfo): string {
  return path || baseUrl || "workspace";
}
