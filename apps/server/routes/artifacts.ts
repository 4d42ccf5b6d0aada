// Gives clients the files that the agent has left for them, and finds the files that the agent's words mention.

import { ApiError } from "@tidewell/base/errors.ts";
import * as z from "zod";
import { jsonResponse } from "../platform/http/http.ts";
import { resolveWorkspaceArtifactTargets } from "../workspace/files/artifact-targets.ts";
import { listArtifacts, openArtifact } from "../workspace/files/boxes.ts";
import { downloadResponse } from "../workspace/files/download.ts";
import { resolveOutboxEnabled } from "./inbox-outbox-settings.ts";
import { type AddRoute, anyValue } from "./route.ts";

export function registerArtifactRoutes(route: AddRoute): void {
  // With the outbox disabled, the list is empty and not an error, so clients can ask without
  // knowing the setting. Downloading a single artifact answers 404 instead.
  route("GET /workspace/:id/artifacts", async ({ workspace }) =>
    jsonResponse({ items: resolveOutboxEnabled() ? await listArtifacts(workspace.path) : [] }),
  );

  route("GET /workspace/:id/artifacts/:artifactId", async ({ workspace, params }) => {
    if (!resolveOutboxEnabled()) throw new ApiError(404, "outbox_disabled", "Workspace outbox is disabled");
    // `file` may be missing in the result, which becomes a 404 of its own code, distinct from that
    // of a disabled outbox.
    const { path, file } = await openArtifact(workspace.path, params.artifactId);
    if (!file) throw new ApiError(404, "artifact_not_found", "Artifact not found");
    return downloadResponse(file, { path, disposition: "attachment" });
  });

  // The schema demands an object but leaves `targets` unchecked, so its shape is left to the
  // resolving function.
  const body = z.object({ targets: anyValue });
  // A POST because the targets travel in the body. It looks files up and is therefore declared as
  // no write.
  route("POST /workspace/:id/artifacts/resolve", { writes: false, body }, async ({ workspace, body }) =>
    jsonResponse({ items: await resolveWorkspaceArtifactTargets(workspace.path, body.targets) }),
  );
}
