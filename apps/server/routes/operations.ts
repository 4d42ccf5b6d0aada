// What the host and clients do with the running engine: ask whether it is at work, and have it read its
// configuration again.

import { requireClientScope } from "../core/auth.ts";
import { addRoute, type Route } from "../core/route-table.ts";
import { describeRuntimeActivity } from "../engine/sync/activity.ts";
import { reloadOpencodeEngine } from "../engine/sync/reload.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { resolveWorkspace } from "./resolve.ts";
import type { ServerServices } from "./services.ts";

export function registerOperationRoutes(
  routes: Route[],
  { engineMcpState }: Pick<ServerServices, "engineMcpState">,
): void {
  addRoute(routes, "GET", "/runtime/activity", "host-token", async ({ config }) => {
    const response = jsonResponse(await describeRuntimeActivity(config));
    response.headers.set("Cache-Control", "no-store");
    return response;
  });

  addRoute(routes, "POST", "/workspace/:id/engine/reload", "client", async (context) => {
    const { config, params } = context;
    requireClientScope(context, "collaborator");
    const workspace = await resolveWorkspace(config, params.id ?? "");
    // Also ok when a busy engine takes the change up later: the pool sees to that.
    await reloadOpencodeEngine(config, workspace, engineMcpState, {
      reason: "operation_route",
      manual: true,
    });
    return jsonResponse({ ok: true });
  });
}
