// Lets the host issue and revoke the scoped tokens of its clients.

import { ApiError } from "@tidewell/base/errors.ts";
import * as z from "zod";
import { isTokenScope } from "../core/tokens.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { type AddRoute, optionalText } from "./route.ts";

const wanted = z.object({ scope: optionalText, label: optionalText });

export function registerTokenRoutes(route: AddRoute): void {
  route("GET /tokens", { access: "host" }, async ({ tokens }) =>
    jsonResponse({ items: await tokens.list() }),
  );

  route("POST /tokens", { access: "host", body: wanted }, async ({ tokens, body }) => {
    const { scope, label } = body;
    if (!isTokenScope(scope)) {
      throw new ApiError(400, "invalid_scope", "Token scope must be owner, collaborator, or viewer");
    }
    return jsonResponse(await tokens.create(scope, { label }), 201);
  });

  route("DELETE /tokens/:id", { access: "host" }, async ({ params, tokens }) => {
    if (!(await tokens.revoke(params.id))) throw new ApiError(404, "token_not_found", "Token not found");
    return jsonResponse({ ok: true });
  });
}
