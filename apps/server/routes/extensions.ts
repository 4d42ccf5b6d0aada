// Serves the actions that the server carries out for its clients.

import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import { hasClientScope } from "../core/auth.ts";
import {
  callExperimentalExtensionAction,
  listExperimentalExtensionActions,
} from "../extensions/actions/registry.ts";
import { type ConnectSnapshotOptions, getConnectSnapshot } from "../organisation/cloud/connect-snapshot.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import type { AddRoute } from "./route.ts";
import type { ServerServices } from "./services.ts";

export function registerExtensionRoutes(route: AddRoute, { config, env }: ServerServices): void {
  route("GET /experimental/extensions/actions", ({ url }) => {
    const actions = listExperimentalExtensionActions(url.searchParams.get("extensionId") ?? "");
    return jsonResponse({ ok: true, schemaVersion: 1, actions });
  });

  route("POST /experimental/extensions/call", { writes: false }, async (context) => {
    // The route isn't declared as a write, so the handler checks the scope itself, before it reads
    // the body.
    if (!hasClientScope(context, "collaborator")) {
      throw new ApiError(403, "forbidden", "Viewer tokens cannot call extension actions");
    }
    const { request } = context;
    const body = await readJsonBody(request);
    // The same body serves twice: here it tells which workspace and model the snapshot is for, and
    // below it is the call itself.
    const connectSnapshot = await getConnectSnapshot(config, snapshotOptionsFromBody(body));
    const services = { config, env, connectSnapshot, signal: request.signal };
    return jsonResponse(await callExperimentalExtensionAction(services, body));
  });
}

/** Returns the workspace whose link to the cloud counts. The call's context takes precedence over the call itself. */
function snapshotOptionsFromBody(value: unknown): ConnectSnapshotOptions {
  const body = ensurePlainObject(value);
  const context = ensurePlainObject(body.context);
  // Takes the first value that isn't blank. With a `workspaceId` of " " in the context and "w1" in
  // the body, the result is "w1".
  const first = (...values: unknown[]) => values.map(nonBlank).find(Boolean);
  const provider = first(context.provider, body.provider);
  const model = first(context.model, body.model);
  // Provider and model are chosen separately, so one may come from the context and the other from
  // the body. If either is missing, `providerModel` is left out altogether.
  return {
    workspaceId: first(context.workspaceId, context.workspaceID, body.workspaceId),
    directory: first(context.worktree, context.directory, body.directory),
    ...(provider && model && { providerModel: { provider, model } }),
  };
}
