// The mailbox between the agent's UI-control tools and the app window, over HTTP.

import { requireClientScope } from "../core/auth.ts";
import { addRoute, type Route } from "../core/route-table.ts";
import { parseFlag } from "../platform/base/env.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject, nonBlank } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";

export function registerUiControlRoutes(routes: Route[]): void {
  addRoute(routes, "POST", "/ui-control/requests", "client", async (context) => {
    requireClientScope(context, "collaborator");
    const body = ensurePlainObject(await readJsonBody(context.request));
    const kind = nonBlank(body.kind);
    if (!kind) throw new ApiError(400, "invalid_payload", "kind is required");
    return jsonResponse(await context.uiControl.request(kind, body.input ?? null));
  });

  addRoute(routes, "GET", "/ui-control/pending", "client", async (context) => {
    requireClientScope(context, "collaborator");
    const wait = parseFlag(context.url.searchParams.get("wait")) ?? false;
    return jsonResponse({ items: await context.uiControl.pending({ signal: context.request.signal, wait }) });
  });

  addRoute(routes, "POST", "/ui-control/requests/:id/reply", "client", async (context) => {
    requireClientScope(context, "collaborator");
    const { result = null } = ensurePlainObject(await readJsonBody(context.request));
    return jsonResponse({ ok: context.uiControl.reply(context.params.id ?? "", result) });
  });
}
