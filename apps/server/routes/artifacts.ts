// Clients fetch what the agent has left for them, and ask which files its words mean.
import { addRoute, type Route } from "../core/route-table.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import { resolveWorkspaceArtifactTargets } from "../workspace/files/artifact-targets.ts";
import { listArtifacts, openArtifact } from "../workspace/files/boxes.ts";
import { downloadResponse } from "../workspace/files/download.ts";
import { resolveOutboxEnabled } from "./capabilities.ts";
import { resolveWorkspace } from "./resolve.ts";

export function registerArtifactRoutes(routes: Route[]): void {
  addRoute(routes, "GET", "/workspace/:id/artifacts", "client", async ({ config, params }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    return jsonResponse({ items: resolveOutboxEnabled() ? await listArtifacts(workspace.path) : [] });
  });

  addRoute(routes, "GET", "/workspace/:id/artifacts/:artifactId", "client", async ({ config, params }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    if (!resolveOutboxEnabled()) throw new ApiError(404, "outbox_disabled", "Workspace outbox is disabled");
    const { path, file } = await openArtifact(workspace.path, params.artifactId ?? "");
    if (!file) throw new ApiError(404, "artifact_not_found", "Artifact not found");
    return downloadResponse(file, { path, disposition: "attachment" });
  });

  addRoute(
    routes,
    "POST",
    "/workspace/:id/artifacts/resolve",
    "client",
    async ({ config, params, request }) => {
      const workspace = await resolveWorkspace(config, params.id ?? "");
      const { targets } = ensurePlainObject(await readJsonBody(request));
      return jsonResponse({ items: await resolveWorkspaceArtifactTargets(workspace.path, targets) });
    },
  );
}
