// Describes the server: health, status, capabilities, the caller, and the workspaces.
import { jsonResponse } from "../platform/http/http.ts";
import type { Actor, ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { OPENCODE_VERSION, SERVER_VERSION } from "../platform/model/versions.ts";
import { serializeWorkspace } from "../workspace/records/serialize.ts";
import { buildCapabilities } from "./capabilities.ts";
import { resolveWorkspace } from "./resolve.ts";
import type { AddRoute } from "./route.ts";
import type { ServerServices } from "./services.ts";

export function registerCoreRoutes(route: AddRoute, services: ServerServices): void {
  const { config, isReady } = services;
  // The body has the same fields in both cases. A server that isn't ready answers 503 with ok:
  // false, so a probe may look at the status or at the body.
  const health = () => {
    const ok = isReady();
    return jsonResponse({ ok, ...versionsAndUptime(config) }, ok ? 200 : 503);
  };
  // The capabilities are built anew for each request, from the config as it is then.
  const capabilities = () => jsonResponse(buildCapabilities(config));

  route("GET /health", { access: "none" }, health);
  // The id isn't looked up, so an unknown workspace gets the same answer as a known one.
  route("GET /w/:id/health", { access: "none" }, health);
  // Under /w/:id the caller sees a server with a single workspace: the count is fixed at 1 and the
  // one named is the active one, however many the config holds.
  route("GET /w/:id/status", async ({ params, actor }) => {
    const workspace = await resolveWorkspace(config, params.id);
    return jsonResponse(statusBody(config, { workspace, workspaceCount: 1, actor }));
  });
  route("GET /w/:id/capabilities", capabilities);
  route("GET /w/:id/workspaces", async ({ params, actor }) => {
    const workspace = await resolveWorkspace(config, params.id);
    return jsonResponse({ items: [serializeWorkspace(config, workspace, actor)], activeId: workspace.id });
  });
  // Without an id, the first workspace in the config counts as the active one. If there are none,
  // workspaces[0] is undefined, and the answer has a count of 0 and null for the workspace and its
  // id.
  route("GET /status", ({ actor }) => {
    const { workspaces } = config;
    return jsonResponse(
      statusBody(config, { workspace: workspaces[0], workspaceCount: workspaces.length, actor }),
    );
  });
  route("GET /whoami", ({ actor }) => jsonResponse({ ok: true, actor: actor ?? null }));
  route("GET /capabilities", capabilities);
  route("GET /workspaces", ({ actor }) => {
    const items = config.workspaces.map((workspace) => serializeWorkspace(config, workspace, actor));
    // The same list goes out under two names, so a client may read either. With no workspaces,
    // both are empty and activeId is null.
    return jsonResponse({ items, workspaces: items, activeId: config.workspaces[0]?.id ?? null });
  });
}

/**
 * Shared by health and status. The uptime is worked out at each call from the wall clock, so
 * setting the system clock shifts it.
 */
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
  // The caller picks the workspace and the count, as only it knows whether the request was for one
  // workspace or the whole server. The actor is passed on because the workspace is serialized for
  // whoever asks.
  const { workspace, workspaceCount, actor } = selected;
  return {
    ok: true,
    ...versionsAndUptime(config),
    readOnly: config.readOnly,
    approval: config.approval,
    corsOrigins: config.corsOrigins,
    workspaceCount,
    activeWorkspaceId: workspace?.id ?? null,
    workspace: workspace ? serializeWorkspace(config, workspace, actor) : null,
    authorizedRoots: config.authorizedRoots,
    server: { host: config.host, port: config.port, configPath: config.configPath ?? null },
    tokenSource: { client: config.tokenSource, host: config.hostTokenSource },
  };
}
