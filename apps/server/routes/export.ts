// Gives a workspace's shareable setup to a client.

import { requireClientScope } from "../core/auth.ts";
import { addRoute, type Route } from "../core/route-table.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { exportWorkspace, parseWorkspaceExportSensitiveMode } from "../workspace/resources/export.ts";
import { resolveWorkspace } from "./resolve.ts";
import { shownTo } from "./viewer-redaction.ts";

export function registerExportRoutes(routes: Route[]): void {
  addRoute(routes, "GET", "/workspace/:id/export", "client", async (context) => {
    const { config, params, url } = context;
    const sensitiveMode = parseWorkspaceExportSensitiveMode(url.searchParams.get("sensitive"));
    if (sensitiveMode === "include") requireClientScope(context, "collaborator");
    const workspace = await resolveWorkspace(config, params.id ?? "");
    const document = await exportWorkspace(config, workspace, { sensitiveMode });
    const opencode = shownTo(context, document.opencode);
    return jsonResponse({ ...document, opencode, tidewell: shownTo(context, document.tidewell) });
  });
}
