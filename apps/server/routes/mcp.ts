// The MCP servers of a workspace: plain entries, and managed connections whose sign-in is this server's.
import { homedir } from "node:os";
import { join } from "node:path";
import { addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import { engineMcpSyncStateInState } from "../engine/sync/mcp/mcp-evidence.ts";
import { dropMcpClient, pushMcpEntry, signOutOfEngineMcp } from "../mcp/entries/engine-clients.ts";
import { listMcp, shownMcpItems } from "../mcp/entries/listing.ts";
import { addManagedMcp, readManagedMcpRequest, requireFreeMcpName } from "../mcp/entries/managed-add.ts";
import { addMcp, removeMcp, setMcpEnabled } from "../mcp/entries/workspace-mcp.ts";
import {
  deleteLocalManagedMcp,
  disconnectLocalManagedMcp,
  setLocalManagedMcpEnabled,
} from "../mcp/managed/connections.ts";
import { handleLocalManagedMcpGateway } from "../mcp/managed/gateway.ts";
import {
  completeLocalManagedMcpAuthorization,
  startLocalManagedMcpAuthorization,
} from "../mcp/managed/sign-in.ts";
import { getLocalManagedMcpConnection, listLocalManagedMcpConnectionsSafe } from "../mcp/managed/vault.ts";
import { signOutOfCloud } from "../organisation/cloud/sign-out.ts";
import { ApiError } from "../platform/base/errors.ts";
import { asText, ensurePlainObject } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "../platform/model/cloud-names.ts";
import type { ReloadTrigger, WorkspaceInfo } from "../platform/model/types.ts";
import { redactManagedRuntimeValue } from "../platform/redaction/redaction.ts";
import { tidewellConfigPath } from "../workspace/records/files.ts";
import { validateMcpName, validateUserMcpName } from "../workspace/resources/validators.ts";
import { resolveWorkspace } from "./resolve.ts";
import type { ServerServices } from "./services.ts";
import { beginWrite, recordWrite, requireApproval } from "./write-pattern.ts";

type Services = Pick<ServerServices, "engineMcpState">;

export function registerMcpRoutes(routes: Route[], { engineMcpState }: Services): void {
  const push = ({ config }: RouteContext, workspace: WorkspaceInfo, name: string) =>
    pushMcpEntry(config, engineMcpState, workspace, name);
  const drop = ({ config }: RouteContext, workspace: WorkspaceInfo, name: string) =>
    dropMcpClient(config, engineMcpState, workspace, name);
  const remove = async (context: RouteContext, workspace: WorkspaceInfo, name: string) => {
    const { config } = context;
    if (name === TIDEWELL_CLOUD_MCP_NAME) return signOutOfCloud(config, engineMcpState);
    const removed =
      (await deleteLocalManagedMcp(config, workspace.id, name)) ||
      (await removeMcp(config, workspace.id, name));
    if (removed) await drop(context, workspace, name);
    return removed;
  };

  addRoute(routes, "GET", "/workspace/:id/mcp", "client", async ({ config, params }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    const items = await listMcp(config, workspace.id, workspace.path);
    const managed = await listLocalManagedMcpConnectionsSafe(config, workspace.id);
    const connections = new Map(managed.connections.map((one) => [one.name, redactManagedRuntimeValue(one)]));
    return jsonResponse({
      items: shownMcpItems(items).map((item) => ({
        ...item,
        managedOAuth: connections.get(item.name) ?? null,
      })),
      engineSync: engineMcpSyncStateInState(config, engineMcpState, workspace),
      managedOAuthState: { available: managed.available, recovery: managed.recovery },
    });
  });

  addRoute(routes, "POST", "/workspace/:id/mcp/managed", "client", async (context) => {
    const workspace = await beginWrite(context);
    const request = readManagedMcpRequest(await readJsonBody(context.request));
    const { name } = request;
    await requireFreeMcpName(context.config, workspace, name);
    await approve(context, workspace, "mcp.add", `Add TideWell-managed MCP ${name}`);
    const start = await addManagedMcp(context.config, workspace, request);
    await push(context, workspace, name);
    await record(context, workspace, "mcp.add", `Added TideWell-managed MCP ${name}`, trigger(name, "added"));
    return jsonResponse(start, 201);
  });

  addRoute(routes, "GET", "/workspace/:id/mcp/:name/managed", "client", async ({ config, params }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    const connection = await getLocalManagedMcpConnection(config, workspace.id, params.name ?? "");
    return jsonResponse(redactManagedRuntimeValue(connection));
  });

  addRoute(routes, "POST", "/workspace/:id/mcp/:name/managed/connect", "client", async (context) => {
    const workspace = await beginWrite(context);
    const name = checkedName(context);
    const start = await startLocalManagedMcpAuthorization(context.config, workspace.id, name);
    await push(context, workspace, name);
    return jsonResponse(start);
  });

  // Opened by the provider in the user's browser: the signed state is the only credential.
  addRoute(routes, "GET", "/mcp/oauth/callback", "none", async (context) => {
    const query = context.url.searchParams;
    const state = query.get("state");
    const code = query.get("code");
    if (!state || !code) {
      const message = "OAuth callback is missing code or state";
      throw new ApiError(400, "managed_mcp_oauth_callback_invalid", message);
    }
    const { config } = context;
    const issuer = query.get("iss") ?? undefined;
    const { connection, workspaceId } = await completeLocalManagedMcpAuthorization(
      config,
      state,
      code,
      issuer,
    );
    const workspace = config.workspaces.find(({ id }) => id === workspaceId);
    if (workspace) await push(context, workspace, connection.name);
    return connectedPage(connection.name);
  });

  for (const method of ["POST", "GET", "DELETE"]) {
    addRoute(routes, method, "/mcp/managed/:workspaceId/:name", "none", ({ config, params, request }) =>
      handleLocalManagedMcpGateway(config, request, params.workspaceId ?? "", params.name ?? ""),
    );
  }

  addRoute(routes, "POST", "/workspace/:id/mcp", "client", async (context) => {
    const workspace = await beginWrite(context);
    const body = ensurePlainObject(await readJsonBody(context.request));
    const name = asText(body.name);
    validateUserMcpName(name);
    if (!body.config) throw new ApiError(400, "invalid_payload", "MCP config is required");
    await approve(context, workspace, "mcp.add", `Add MCP ${name}`);
    const { action } = await addMcp(context.config, workspace.id, name, ensurePlainObject(body.config));
    await push(context, workspace, name);
    await record(context, workspace, "mcp.add", `Added MCP ${name}`, trigger(name, action));
    return itemsOf(context, workspace);
  });

  addRoute(routes, "DELETE", "/workspace/:id/mcp/:name", "client", async (context) => {
    const workspace = await beginWrite(context);
    const name = context.params.name ?? "";
    await approve(context, workspace, "mcp.remove", `Remove MCP ${name}`);
    const removed = await remove(context, workspace, name);
    const event = removed ? trigger(name, "removed") : undefined;
    await record(context, workspace, "mcp.remove", `Removed MCP ${name}`, event);
    return itemsOf(context, workspace);
  });

  addRoute(routes, "POST", "/workspace/:id/mcp/:name/enabled", "client", async (context) => {
    const workspace = await beginWrite(context);
    const { config, params, request } = context;
    const name = params.name ?? "";
    const { enabled } = ensurePlainObject(await readJsonBody(request));
    if (typeof enabled !== "boolean") {
      throw new ApiError(400, "invalid_payload", "enabled must be a boolean");
    }
    const action = enabled ? "mcp.enable" : "mcp.disable";
    const verb = enabled ? "Enable" : "Disable";
    await approve(context, workspace, action, `${verb} MCP ${name}`);
    const applied =
      (await setLocalManagedMcpEnabled(config, workspace.id, name, enabled)) ||
      (await setMcpEnabled(config, workspace.id, name, enabled));
    if (!applied) throw new ApiError(404, "mcp_not_found", `MCP ${name} not found in workspace config`);
    await push(context, workspace, name);
    await record(context, workspace, action, `${verb}d MCP ${name}`, trigger(name, "updated"));
    return itemsOf(context, workspace);
  });

  addRoute(routes, "DELETE", "/workspace/:id/mcp/:name/auth", "client", async (context) => {
    const workspace = await beginWrite(context);
    const name = checkedName(context);
    const action = "mcp.auth.remove";
    if (await disconnectLocalManagedMcp(context.config, workspace.id, name)) {
      await drop(context, workspace, name);
      await push(context, workspace, name);
      await record(context, workspace, action, `Logged out TideWell-managed MCP ${name}`);
      return jsonResponse({ ok: true });
    }
    const target = join(homedir(), ".config/opencode/mcp-auth.json");
    const summary = `Logout MCP ${name}`;
    await requireApproval(context, { workspaceId: workspace.id, action, summary, paths: [target] });
    await signOutOfEngineMcp(context.config, workspace, name);
    await recordWrite(context, workspace, { action, target, summary: `Logged out MCP ${name}` });
    return jsonResponse({ ok: true });
  });
}

function checkedName({ params }: RouteContext): string {
  const name = (params.name ?? "").trim();
  validateMcpName(name);
  return name;
}

async function approve(
  context: RouteContext,
  workspace: WorkspaceInfo,
  action: string,
  summary: string,
): Promise<void> {
  const paths = [tidewellConfigPath(workspace.path)];
  await requireApproval(context, { workspaceId: workspace.id, action, summary, paths });
}

async function record(
  context: RouteContext,
  workspace: WorkspaceInfo,
  action: string,
  summary: string,
  event?: ReloadTrigger,
): Promise<void> {
  const target = tidewellConfigPath(workspace.path);
  const reload = event && ({ reason: "mcp", trigger: event } as const);
  await recordWrite(context, workspace, { action, target, summary, ...(reload && { reload }) });
}

function trigger(name: string, action: "added" | "removed" | "updated"): ReloadTrigger {
  return { type: "mcp", name, action };
}

async function itemsOf({ config }: RouteContext, workspace: WorkspaceInfo): Promise<Response> {
  return jsonResponse({ items: shownMcpItems(await listMcp(config, workspace.id, workspace.path)) });
}

/** The name is made of letters, digits, "_" and "-" alone. */
function connectedPage(name: string): Response {
  const html = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Connected</title>
<style>body { font: 16px system-ui, sans-serif; max-width: 560px; margin: 4rem auto; padding: 0 1rem }</style>
<h1>Connected</h1>
<p>${name} is ready in TideWell. You can close this window.</p>
<script>setTimeout(() => window.close(), 1200)</script>
</html>
`;
  const headers = { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" };
  return new Response(html, { headers });
}
