// Shows and switches the second-generation engine.

import { requireClientScope } from "../core/auth.ts";
import { addRoute, type Route } from "../core/route-table.ts";
import { ApiError } from "../platform/base/errors.ts";
import { isRecord } from "../platform/base/util.ts";
import { ensureWritable, jsonResponse, readJsonBody } from "../platform/http/http.ts";
import type { ServerServices } from "./services.ts";

export function registerEngineV2Routes(
  routes: Route[],
  { engineV2Preview }: Pick<ServerServices, "engineV2Preview">,
): void {
  addRoute(routes, "GET", "/experimental/engine-v2-preview/status", "client", () =>
    jsonResponse(engineV2Preview.status()),
  );

  addRoute(routes, "PUT", "/experimental/engine-v2-preview", "client", async (context) => {
    ensureWritable(context.config);
    requireClientScope(context, "collaborator");
    const { enabled, chatRouting } = parseChoice(await readJsonBody(context.request));
    if (enabled !== undefined) await engineV2Preview.setEnabled(enabled);
    if (chatRouting !== undefined) await engineV2Preview.setChatRouting(chatRouting);
    return jsonResponse(engineV2Preview.status());
  });
}

function parseChoice(body: unknown): { enabled?: boolean; chatRouting?: boolean } {
  if (!isRecord(body) || (body.enabled === undefined && body.chatRouting === undefined)) {
    throw invalidPayload("enabled or chatRouting must be provided");
  }
  const { enabled, chatRouting } = body;
  if (enabled !== undefined && typeof enabled !== "boolean") {
    throw invalidPayload("enabled must be a boolean");
  }
  if (chatRouting !== undefined && typeof chatRouting !== "boolean") {
    throw invalidPayload("chatRouting must be a boolean");
  }
  return { ...(enabled !== undefined && { enabled }), ...(chatRouting !== undefined && { chatRouting }) };
}

function invalidPayload(message: string): ApiError {
  return new ApiError(400, "invalid_payload", message);
}
