// What has happened in a workspace: the audit trail of its writes, and what the engine has to read again.

import { addRoute, type Route } from "../core/route-table.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { resolveWorkspaceWithoutBootstrap } from "../platform/model/workspace-lookup.ts";
import { readAuditEntries } from "../workspace/changes/audit.ts";
import { resolveWorkspace } from "./resolve.ts";

const DEFAULT_ENTRIES = 50;
const MOST_ENTRIES = 200;

export function registerWorkspaceHistoryRoutes(routes: Route[]): void {
  addRoute(routes, "GET", "/workspace/:id/audit", "client", async ({ config, params, url }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    const limit = entryLimit(url.searchParams.get("limit"));
    return jsonResponse({ items: await readAuditEntries(workspace.path, workspace.id, limit) });
  });

  addRoute(routes, "GET", "/workspace/:id/events", "client", async ({ config, params, reloadEvents }) => {
    const workspace = await resolveWorkspaceWithoutBootstrap(config, params.id ?? "");
    return jsonResponse({ items: reloadEvents.list(workspace.id) });
  });
}

function entryLimit(text: string | null): number {
  const limit = text ? Number(text) : DEFAULT_ENTRIES;
  return Number.isFinite(limit) && limit > 0 ? Math.min(limit, MOST_ENTRIES) : DEFAULT_ENTRIES;
}
