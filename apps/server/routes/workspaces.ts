// The host adds, renames, activates and removes workspaces.
import { basename, resolve } from "node:path";
import { addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import {
  inheritWorkspaceOpencodeConnection,
  resolveWorkspaceOpencodeConnection,
} from "../engine/proxy/connection.ts";
import { enqueueWorkspaceMcpRefreshSync } from "../engine/sync/mcp/mcp-refresh-queue.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject, type JsonRecord, nonBlank, shortId } from "../platform/base/util.ts";
import { ensureWritable, jsonResponse, readJsonBody, readOptionalJsonBody } from "../platform/http/http.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { findWorkspace, resolveWorkspaceWithoutBootstrap } from "../platform/model/workspace-lookup.ts";
import { workspaceIdForPath, workspaceIdForRemote } from "../platform/model/workspace-records.ts";
import { seedTidewellWorkspaceConfigIfEmpty } from "../platform/store/workspace-config.ts";
import { type AuditEntry, recordAudit } from "../workspace/changes/audit.ts";
import { defaultWorkspaceTidewellConfig, ensureWorkspaceFiles } from "../workspace/records/files.ts";
import {
  addAuthorizedRoot,
  dropWorkspace,
  persistServerWorkspaceState,
  putWorkspaceFirst,
  renameWorkspace,
} from "../workspace/records/registry.ts";
import {
  discoverTidewellWorkspace,
  parseTidewellWorkspaceIdFromUrl,
  stripTidewellWorkspaceMount,
  tidewellRemoteWorkspaceId,
  tidewellWorkspaceDisplayName,
} from "../workspace/records/remote-discovery.ts";
import { serializeWorkspace } from "../workspace/records/serialize.ts";
import { resolveWorkspace } from "./resolve.ts";
import type { ServerServices } from "./services.ts";
import { parseOptionalBoolean } from "./write-pattern.ts";

export function registerWorkspaceRoutes(
  routes: Route[],
  { engineMcpState, watchers }: Pick<ServerServices, "engineMcpState" | "watchers">,
): void {
  /** The steps behind every lasting change: file, watchers, audit entry. */
  const saveChange = async (context: RouteContext, workspace: WorkspaceInfo, entry: HostAuditEntry) => {
    const persisted = await persistServerWorkspaceState(context.config);
    watchers.restart();
    await recordHostAudit(context, workspace, entry);
    return persisted;
  };

  addRoute(routes, "POST", "/workspaces/local", "host", async (context) => {
    const { config } = context;
    ensureWritable(config);
    const workspace = await prepareLocalWorkspace(
      config,
      ensurePlainObject(await readJsonBody(context.request)),
    );
    putWorkspaceFirst(config, workspace);
    addAuthorizedRoot(config, workspace.path);
    const persisted = await saveChange(context, workspace, {
      action: "workspace.create",
      target: workspace.path,
      summary: `Created workspace ${workspace.name}`,
    });
    return jsonResponse({ ...listing(context), persisted }, 201);
  });

  addRoute(routes, "POST", "/workspaces/remote", "host", async (context) => {
    ensureWritable(context.config);
    const workspace = await describeRemoteWorkspace(ensurePlainObject(await readJsonBody(context.request)));
    putWorkspaceFirst(context.config, workspace);
    const persisted = await saveChange(context, workspace, {
      action: "workspace.create",
      target: auditTarget(workspace),
      summary: `Created remote workspace ${workspace.name}`,
    });
    return jsonResponse({ ...listing(context), persisted }, 201);
  });

  addRoute(routes, "PATCH", "/workspaces/:id/display-name", "host", async (context) => {
    const { config, params, request } = context;
    ensureWritable(config);
    const workspace = await resolveWorkspaceForRegistry(config, params.id ?? "");
    const displayName = nonBlank(ensurePlainObject(await readJsonBody(request)).displayName);
    renameWorkspace(config, workspace.id, displayName);
    const persisted = await saveChange(context, workspace, {
      action: "workspace.rename",
      target: auditTarget(workspace),
      summary: `Updated workspace display name${displayName ? ` to ${displayName}` : ""}`,
    });
    return jsonResponse({ ...listing(context), persisted });
  });

  addRoute(routes, "POST", "/workspaces/:id/activate", "host", async (context) => {
    const { config, params } = context;
    const { id } = await resolveWorkspaceForRegistry(config, params.id ?? "");
    const persist = await wantsPersistence(context);
    if (persist) ensureWritable(config);
    // As it is by now: another request may have renamed or removed it.
    const workspace = findWorkspace(config, id);
    const wasActive = config.workspaces[0]?.id === workspace.id;
    putWorkspaceFirst(config, workspace);
    const entry = { action: "workspace.activate", target: "workspace", summary: "Switched active workspace" };
    const persisted = persist && (await saveChange(context, workspace, entry));
    if (!persist) await recordHostAudit(context, workspace, entry);
    if (!wasActive && isServedByEngine(config, workspace)) {
      enqueueWorkspaceMcpRefreshSync(config, engineMcpState, workspace, "workspace_activate").catch(() => {});
    }
    const { activeId } = listing(context);
    return jsonResponse({ activeId, workspace: serializeWorkspace(workspace, context.actor), persisted });
  });

  addRoute(routes, "DELETE", "/workspaces/:id", "host", async (context) => {
    const { config, params } = context;
    ensureWritable(config);
    // Its folder may be gone, or on a drive that is not plugged in; it is neither needed nor made again.
    const workspace = await findForRegistry(config, params.id ?? "");
    const deleted = dropWorkspace(config, workspace);
    context.approvals.withdrawWorkspace(workspace.id);
    const persisted = await saveChange(context, workspace, {
      action: "workspace.delete",
      target: "workspace",
      summary: "Deleted workspace from TideWell server",
    });
    const { activeId, workspaces } = listing(context);
    return jsonResponse({ ok: true, deleted, persisted, activeId, items: workspaces, workspaces });
  });
}

function listing({ config, actor }: RouteContext) {
  const workspaces = config.workspaces.map((workspace) => serializeWorkspace(workspace, actor));
  return { activeId: config.workspaces[0]?.id ?? null, workspaces };
}

/** A remote record is taken as it is; a local one must lie under an authorized root. */
async function findForRegistry(config: ServerConfig, id: string): Promise<WorkspaceInfo> {
  const workspace = findWorkspace(config, id);
  if (workspace.workspaceType !== "remote") return resolveWorkspaceWithoutBootstrap(config, id);
  return { ...workspace, path: workspace.path?.trim() ?? "" };
}

async function resolveWorkspaceForRegistry(config: ServerConfig, id: string): Promise<WorkspaceInfo> {
  const workspace = await findForRegistry(config, id);
  return workspace.workspaceType === "remote" ? workspace : resolveWorkspace(config, id);
}

async function prepareLocalWorkspace(config: ServerConfig, body: JsonRecord): Promise<WorkspaceInfo> {
  const folderPath = nonBlank(body.folderPath);
  if (!folderPath) throw new ApiError(400, "invalid_payload", "folderPath is required");
  const path = resolve(folderPath);
  const preset = nonBlank(body.preset) ?? "starter";
  await ensureWorkspaceFiles(path, preset);
  const id = workspaceIdForPath(path);
  await seedTidewellWorkspaceConfigIfEmpty(config, id, defaultWorkspaceTidewellConfig(path, preset));
  const workspace: WorkspaceInfo = {
    id,
    name: nonBlank(body.name) ?? (basename(path) || "Workspace"),
    path,
    preset,
    workspaceType: "local",
  };
  return { ...workspace, ...inheritWorkspaceOpencodeConnection(config) };
}

async function describeRemoteWorkspace(body: JsonRecord): Promise<WorkspaceInfo> {
  const baseUrl = nonBlank(body.baseUrl);
  if (!baseUrl) throw new ApiError(400, "invalid_payload", "baseUrl is required");
  if (!/^https?:\/\//i.test(baseUrl)) {
    throw new ApiError(400, "invalid_payload", "baseUrl must start with http:// or https://");
  }
  const directory = nonBlank(body.directory);
  const displayName = nonBlank(body.displayName);
  const common = {
    preset: "remote",
    workspaceType: "remote" as const,
    path: directory ?? "",
    directory,
    displayName,
    tidewellToken: nonBlank(body.tidewellToken),
    sandboxBackend: nonBlank(body.sandboxBackend),
    sandboxRunId: nonBlank(body.sandboxRunId),
    sandboxContainerName: nonBlank(body.sandboxContainerName),
  };
  if (body.remoteType === "opencode") {
    const id = workspaceIdForRemote(baseUrl, directory);
    return { id, name: displayName ?? "Remote workspace", remoteType: "opencode", baseUrl, ...common };
  }
  const remote = await identifyTidewellWorkspace(body, baseUrl, directory);
  return {
    id: tidewellRemoteWorkspaceId(remote.hostUrl, remote.workspaceId),
    name: displayName ?? remote.name ?? "Remote workspace",
    remoteType: "tidewell",
    baseUrl: remote.hostUrl,
    tidewellHostUrl: remote.hostUrl,
    tidewellWorkspaceId: remote.workspaceId,
    tidewellWorkspaceName: remote.name,
    ...common,
  };
}

/** From the body, else from the URLs, else by asking the other server. */
async function identifyTidewellWorkspace(body: JsonRecord, baseUrl: string, directory?: string) {
  const givenHostUrl = nonBlank(body.tidewellHostUrl);
  const hostUrl = stripTidewellWorkspaceMount(givenHostUrl ?? baseUrl) ?? baseUrl;
  const name = nonBlank(body.tidewellWorkspaceName);
  const workspaceId =
    nonBlank(body.tidewellWorkspaceId) ??
    parseTidewellWorkspaceIdFromUrl(givenHostUrl) ??
    parseTidewellWorkspaceIdFromUrl(baseUrl);
  if (workspaceId) return { hostUrl, workspaceId, name };

  const token = nonBlank(body.tidewellToken) ?? "";
  // The host token serves this one question and is never stored.
  const hostToken = nonBlank(body.tidewellHostToken) ?? "";
  const found = await discoverTidewellWorkspace({ hostUrl, token, hostToken, directory });
  const foundId = nonBlank(found?.id);
  if (!found || !foundId) {
    const message = directory
      ? `TideWell server has no workspace matching ${directory}.`
      : "TideWell server returned no workspaces.";
    throw new ApiError(400, "tidewell_workspace_not_found", message);
  }
  return { hostUrl, workspaceId: foundId, name: tidewellWorkspaceDisplayName(found) };
}

async function wantsPersistence({ url, request }: RouteContext): Promise<boolean> {
  const query = parseOptionalBoolean(url.searchParams.get("persist"), "persist");
  return query ?? (await readOptionalJsonBody(request)).persist === true;
}

function isServedByEngine(config: ServerConfig, workspace: WorkspaceInfo): boolean {
  if (workspace.workspaceType === "remote") return false;
  return Boolean(resolveWorkspaceOpencodeConnection(config, workspace).baseUrl?.trim());
}

type HostAuditEntry = Pick<AuditEntry, "action" | "target" | "summary">;

function recordHostAudit(
  { actor = { type: "host" } }: RouteContext,
  workspace: WorkspaceInfo,
  entry: HostAuditEntry,
): Promise<void> {
  const facts = { id: shortId(), workspaceId: workspace.id, actor, timestamp: Date.now() };
  return recordAudit(workspace.path, { ...facts, ...entry });
}

function auditTarget({ path, baseUrl }: WorkspaceInfo): string {
  return path || baseUrl || "workspace";
}
