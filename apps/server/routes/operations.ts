// Lets the host and clients ask whether the engine is busy, and reload its configuration.
import { describeRuntimeActivity } from "../engine/sync/activity.ts";
import { reloadOpencodeEngine, reloadOtherWorkspaces } from "../engine/sync/reload.ts";
import { jsonResponse, readOptionalJsonBody } from "../platform/http/http.ts";
import type { AddRoute } from "./route.ts";
import type { ServerServices } from "./services.ts";

export function registerOperationRoutes(
  route: AddRoute,
  { engineMcpState }: Pick<ServerServices, "engineMcpState">,
): void {
  route("GET /runtime/activity", { access: "host-token" }, async ({ config }) => {
    const response = jsonResponse(await describeRuntimeActivity(config));
    response.headers.set("Cache-Control", "no-store");
    return response;
  });

  const rule = { writes: false, scope: "collaborator" } as const;
  route("POST /workspace/:id/engine/reload", rule, async ({ config, workspace, request }) => {
    const { allWorkspaces } = await readOptionalJsonBody(request);
    const reason = "operation_route";
    // Also answer "ok" if a busy engine reads the change later, as the pool takes care of that.
    await reloadOpencodeEngine(config, workspace, engineMcpState, { reason, manual: true });
    if (allWorkspaces === true) void reloadOtherWorkspaces(config, workspace, reason);
    return jsonResponse({ ok: true });
  });
}
