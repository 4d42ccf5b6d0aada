// The host issues and revokes the scoped tokens of its clients.

import { addRoute, type Route } from "../core/route-table.ts";
import { isTokenScope } from "../core/tokens.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject, nonBlank } from "../platform/base/util.ts";
import { ensureWritable, jsonResponse, readJsonBody } from "../platform/http/http.ts";

export function registerTokenRoutes(routes: Route[]): void {
  addRoute(routes, "GET", "/tokens", "host", async ({ tokens }) => {
    return jsonResponse({ items: await tokens.list() });
  });

  addRoute(routes, "POST", "/tokens", "host", async ({ config, request, tokens }) => {
    ensureWritable(config);
    const body = ensurePlainObject(await readJsonBody(request));
    const scope = nonBlank(body.scope);
    if (!isTokenScope(scope)) {
      throw new ApiError(400, "invalid_scope", "Token scope must be owner, collaborator, or viewer");
    }
    return jsonResponse(await tokens.create(scope, { label: nonBlank(body.label) }), 201);
  });

  addRoute(routes, "DELETE", "/tokens/:id", "host", async ({ config, params, tokens }) => {
    ensureWritable(config);
    if (!(await tokens.revoke(params.id ?? ""))) {
      throw new ApiError(404, "token_not_found", "Token not found");
    }
    return jsonResponse({ ok: true });
  });
}
