// What the server says of itself: health, status, capabilities, who is asking, its workspaces.

import { addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import { jsonResponse } from "../platform/http/http.ts";
import type { Actor, ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { OPENCODE_VERSION, SERVER_VERSION } from "../platform/model/versions.ts";
import { serializeWorkspace } from "../workspace/records/serialize.ts";
import { buildCapabilities } from "./capabilities.ts";
import { resolveWorkspace } from "./resolve.ts";
import type { ServerServices } from "./services.ts";

export function registerCoreRoutes(routes: Route[], services: ServerServices): void {
  const { config, isReady } = services;
  const health = () => {
    const ok = isReady();
    return jsonResponse({ ok, ...versionsAndUptime(config) }, ok ? 200 : 503);
  };
  const capabilities = () => jsonResponse(buildCapabilities(config));

  addRoute(routes, "GET", "/health", "none", health);
  addRoute(routes, "GET", "/w/:id/health", "none", health);
  addRoute(routes, "GET", "/w/:id/status", "client", async (context) => {
    const workspace = await mountedWorkspace(context);
    return jsonResponse(statusBody(config, { workspace, workspaceCount: 1, actor: context.actor }));
  });
  addRoute(routes, "GET", "/w/:id/capabilities", "client", capabilities);
  addRoute(routes, "GET", "/w/:id/workspaces", "client", async (context) => {
    const workspace = await mountedWorkspace(context);
    return jsonResponse({ items: [serializeWorkspace(workspace, context.actor)], activeId: workspace.id });
  });
  addRoute(routes, "GET", "/status", "client", ({ actor }) => {
    const { workspaces } = config;
    return jsonResponse(
      statusBody(config, { workspace: workspaces[0], workspaceCount: workspaces.length, actor }),
    );
  });
  addRoute(routes, "GET", "/whoami", "client", ({ actor }) =>
    jsonResponse({ ok: true, actor: actor ?? null }),
  );
  addRoute(routes, "GET", "/capabilities", "client", capabilities);
  addRoute(routes, "GET", "/workspaces", "client", ({ actor }) => {
    const items = config.workspaces.map((workspace) => serializeWorkspace(workspace, actor));
    return jsonResponse({ items, workspaces: items, activeId: config.workspaces[0]?.id ?? null });
  });
}

function versionsAndUptime(config: ServerConfig) {
  return {
    version: SERVER_VERSION,
    opencodeVersion: OPENCODE_VERSION,
    uptimeMs: Date.now() - config.startedAt,
  };
}

function statusBody(
  config: ServerConfig,
  selected: { workspace?: WorkspaceInfo; workspaceCount: number; actor?: Actor | undefined },
) {
  const { workspace, workspaceCount, actor } = selected;
  return {
    ok: true,
    ...versionsAndUptime(config),
    readOnly: config.readOnly,
    approval: config.approval,
    corsOrigins: config.corsOrigins,
    workspaceCount,
    activeWorkspaceId: workspace?.id ?? null,
    workspace: workspace ? serializeWorkspace(workspace, actor) : null,
    authorizedRoots: config.authorizedRoots,
    server: { host: config.host, port: config.port, configPath: config.configPath ?? null },
    tokenSource: { client: config.tokenSource, host: config.hostTokenSource },
  };
}

function mountedWorkspace({ config, params }: RouteContext): Promise<WorkspaceInfo> {
  return resolveWorkspace(config, params.id ?? "");
}
