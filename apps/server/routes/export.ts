// Gives a workspace's shareable setup to a client.
import { requireClientScope } from "../core/auth.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { exportWorkspace, parseWorkspaceExportSensitiveMode } from "../workspace/resources/export.ts";
import type { AddRoute } from "./route.ts";
import { shownTo } from "./viewer-redaction.ts";

export function registerExportRoutes(route: AddRoute): void {
  route("GET /workspace/:id/export", async (context) => {
    const { config, workspace, url } = context;
    const sensitiveMode = parseWorkspaceExportSensitiveMode(url.searchParams.get("sensitive"));
    // Only the "include" mode needs the higher scope, and a caller without it is refused before
    // the export is put together.
    if (sensitiveMode === "include") requireClientScope(context, "collaborator");
    const document = await exportWorkspace(config, workspace, { sensitiveMode });
    const opencode = shownTo(context, document.opencode);
    // The spread has to come first: the two redacted members then replace those of the document,
    // which would otherwise reach a viewer unchanged.
    return jsonResponse({ ...document, opencode, tidewell: shownTo(context, document.tidewell) });
  });
}
