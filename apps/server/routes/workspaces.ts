// Lets the host add, rename, activate and remove workspaces.
import { basename, resolve } from "node:path";
import { shortId } from "@tidewell/base/digests.ts";
import { requireTypedFolder } from "@tidewell/base/folder-access.ts";
import * as z from "zod";
import type { RouteContext } from "../core/route-table.ts";
import { enginePoolForConfig } from "../engine/process/pool/for-config.ts";
import { engineTarget } from "../engine/proxy/connection.ts";
import { enqueueWorkspaceMcpRefreshSync } from "../engine/sync/mcp/mcp-refresh-queue.ts";
import { endWorkInRemovedWorkspace, isServedByAnotherName } from "../engine/sync/removed-workspace.ts";
import { ensureWritable, jsonResponse, readOptionalJsonBody } from "../platform/http/http.ts";
import { folderNamedBy } from "../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { authorized, findWorkspace } from "../platform/model/workspace-lookup.ts";
import { pathAsNamed, withRealPath, workspaceIdForPath } from "../platform/model/workspace-records.ts";
import { seedTidewellWorkspaceConfigIfEmpty } from "../platform/store/workspace-config.ts";
import { type AuditEntry, recordAudit } from "../workspace/changes/audit.ts";
import { defaultWorkspaceTidewellConfig } from "../workspace/records/files.ts";
import { forgetWorkspaceFolder, prepareWorkspaceFolder } from "../workspace/records/folder.ts";
import {
  changeWorkspaces,
  followSavedWorkspaces,
  type WorkspaceListEdit,
  withActive,
  withDisplayName,
  withFirst,
  withoutWorkspace,
} from "../workspace/records/registry.ts";
import { describeRemoteWorkspace, withKnownId } from "../workspace/records/remote-workspace.ts";
import { serializeWorkspace } from "../workspace/records/serialize.ts";
import { parseOptionalBoolean } from "./query.ts";
import { resolveWorkspace } from "./resolve.ts";
import { type AddRoute, anyFields, optionalText, readFields } from "./route.ts";
import type { ServerServices } from "./services.ts";

const HOST = { access: "host" } as const;
type HostContext = Pick<RouteContext, "config" | "actor">;

const localFolder = z.object({
  // Keep blanks around the path, which may belong to the folder's name.
  folderPath: z.string("folderPath is required").regex(/\S/, "folderPath is required"),
  name: optionalText,
  preset: optionalText,
  /** True to refuse a missing folder, which is made otherwise. */
  mustExist: z.boolean().optional(),
});

type Services = Pick<
  ServerServices,
  "approvals" | "config" | "engineMcpState" | "engineV2Preview" | "watchers"
>;

export function registerWorkspaceRoutes(route: AddRoute, services: Services): void {
  const { watchers } = services;

  /** Stores a lasting change: updates the list and its file, restarts the watchers, and adds an audit entry. */
  const saveChange = async (
    context: HostContext,
    workspace: WorkspaceInfo,
    edit: WorkspaceListEdit,
    entry: HostAuditEntry,
  ) => {
    const persisted = await changeWorkspaces(context.config, edit);
    watchers.restart();
    await recordHostAudit(context, workspace, entry);
    return persisted;
  };

  route("POST /workspaces/local", { ...HOST, body: localFolder }, async (context) => {
    const { config, body } = context;
    const workspace = await readyLocalFolder(config, body);
    const persisted = await saveChange(context, workspace, withFirst(workspace), {
      action: "workspace.create",
      target: pathAsNamed(workspace),
      summary: `Created workspace ${workspace.name}`,
    });
    await config.onFolderChange?.(pathAsNamed(workspace), true);
    // The new workspace is now the active one.
    refreshMcp(services, workspace);
    return jsonResponse({ ...listing(context), persisted }, 201);
  });

  route("POST /workspaces/remote", { ...HOST, body: anyFields }, async (context) => {
    const described = await describeRemoteWorkspace(context.body);
    const workspace = withKnownId(described, context.config.workspaces);
    const persisted = await saveChange(context, workspace, withFirst(workspace), {
      action: "workspace.create",
      target: auditTarget(workspace),
      summary: `Created remote workspace ${workspace.name}`,
    });
    return jsonResponse({ ...listing(context), persisted }, 201);
  });

  route("PATCH /workspaces/:id/display-name", HOST, async (context) => {
    const { config, params, request } = context;
    const workspace = findForRegistry(config, params.id);
    const { displayName } = await readFields(request, z.object({ displayName: optionalText }));
    const persisted = await saveChange(context, workspace, withDisplayName(workspace.id, displayName), {
      action: "workspace.rename",
      target: auditTarget(workspace),
      summary: `Updated workspace display name${displayName ? ` to ${displayName}` : ""}`,
    });
    return jsonResponse({ ...listing(context), persisted });
  });

  // Without `persist` nothing is stored, so a read-only server allows the request.
  route("POST /workspaces/:id/activate", { ...HOST, writes: false }, async (context) => {
    const { config, params } = context;
    const { id, workspaceType } = findForRegistry(config, params.id);
    if (workspaceType !== "remote") await resolveWorkspace(config, id);
    const persist = await wantsPersistence(context);
    if (persist) ensureWritable(config);
    // Read the workspace again, as another request may have renamed or removed it.
    const workspace = findWorkspace(config, id);
    const wasActive = config.workspaces[0]?.id === workspace.id;
    const edit = withActive(workspace.id);
    const entry = { action: "workspace.activate", target: "workspace", summary: "Switched active workspace" };
    const persisted = persist && (await saveChange(context, workspace, edit, entry));
    if (!persist) {
      Object.assign(config, edit(config));
      await recordHostAudit(context, workspace, entry);
    }
    if (!wasActive) refreshMcp(services, workspace);
    const { activeId } = listing(context);
    return jsonResponse({
      activeId,
      workspace: serializeWorkspace(config, workspace, context.actor),
      persisted,
    });
  });

  route("DELETE /workspaces/:id", HOST, async (context) => {
    const { config, params } = context;
    const workspace = findForRegistry(config, params.id);
    const persisted = await saveChange(context, workspace, withoutWorkspace(workspace), {
      action: "workspace.delete",
      target: "workspace",
      summary: "Deleted workspace from TideWell server",
    });
    await leaveWorkspace(services, workspace);
    const { activeId, workspaces } = listing(context);
    return jsonResponse({ ok: true, deleted: true, persisted, activeId, items: workspaces, workspaces });
  });
}

/** Follows changes of the list by other servers that share the files, and by people who edit `server.json`. */
export function followWorkspaces(services: Services): () => void {
  return followSavedWorkspaces(services.config, ({ added, removed }) => {
    services.watchers.restart();
    for (const workspace of added) refreshMcp(services, workspace);
    for (const workspace of removed) leaveWorkspace(services, workspace).catch(() => {});
  });
}

/** Ends the work in a workspace that was removed from the list. */
async function leaveWorkspace(
  { config, approvals, engineV2Preview }: Services,
  workspace: WorkspaceInfo,
): Promise<void> {
  if (!isServedByAnotherName(config, workspace)) {
    void endWorkInRemovedWorkspace(config, workspace);
    if (workspace.workspaceType !== "remote") void engineV2Preview.endWorkIn(workspace.path);
  }
  approvals.withdrawWorkspace(workspace.id);
  if (!config.readOnly) await forgetWorkspaceFolder(config, workspace.id);
  if (workspace.workspaceType !== "remote") await config.onFolderChange?.(pathAsNamed(workspace), false);
}

function refreshMcp({ config, engineMcpState }: Services, workspace: WorkspaceInfo): void {
  if (workspace.workspaceType === "remote" || !engineTarget(config, workspace)) return;
  enqueueWorkspaceMcpRefreshSync(config, engineMcpState, workspace, "workspace_activate").catch(() => {});
}

function listing({ config, actor }: HostContext) {
  const workspaces = config.workspaces.map((workspace) => serializeWorkspace(config, workspace, actor));
  return { activeId: config.workspaces[0]?.id ?? null, workspaces };
}

/**
 * Finds a workspace for a change of its record. A remote one is always accepted; a local one must lie under an
 * authorized root. Its folder may be missing, or be on a drive that is unplugged or hangs.
 */
function findForRegistry(config: ServerConfig, id: string): WorkspaceInfo {
  const workspace = findWorkspace(config, id);
  if (workspace.workspaceType !== "remote") return authorized(config, workspace);
  return { ...workspace, path: workspace.path?.trim() ?? "" };
}

async function readyLocalFolder(
  config: ServerConfig,
  { folderPath, name, preset = "starter", mustExist }: z.output<typeof localFolder>,
): Promise<WorkspaceInfo> {
  const path = resolve(await folderNamedBy(folderPath));
  if (mustExist) await requireTypedFolder(path);
  const id = workspaceIdForPath(path);
  const isServed = config.workspaces.some((workspace) => workspace.id === id);
  if (!isServed) await forgetWorkspaceFolder(config, id);
  const { changed } = await prepareWorkspaceFolder(config, { id, path });
  // The folder's settings now hold for all workspaces.
  if (changed) enginePoolForConfig(config)?.renewSoon("workspace_create");
  await seedTidewellWorkspaceConfigIfEmpty(config, id, defaultWorkspaceTidewellConfig(path, preset));
  const workspace = await withRealPath({
    id,
    name: name ?? (basename(path) || "Workspace"),
    path,
    preset,
    workspaceType: "local",
  });
  // A late request may have loaded the folder again after its removal. The engine would keep those old settings.
  if (!isServedByAnotherName(config, workspace)) await endWorkInRemovedWorkspace(config, workspace);
  return workspace;
}

async function wantsPersistence({ url, request }: Pick<RouteContext, "url" | "request">): Promise<boolean> {
  const query = parseOptionalBoolean(url.searchParams.get("persist"), "persist");
  return query ?? (await readOptionalJsonBody(request)).persist === true;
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

function auditTarget(workspace: WorkspaceInfo): string {
  return pathAsNamed(workspace) || workspace.baseUrl || "workspace";
}
