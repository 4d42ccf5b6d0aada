// The host decides on the writes of its clients. A client never decides on its own.

import { addRoute, type Route } from "../core/route-table.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";

export function registerApprovalRoutes(routes: Route[]): void {
  addRoute(routes, "GET", "/approvals", "host", ({ approvals }) =>
    jsonResponse({ items: approvals.pending() }),
  );

  addRoute(routes, "POST", "/approvals/:id", "host", async ({ approvals, params, request }) => {
    const { reply } = ensurePlainObject(await readJsonBody(request));
    if (reply !== "allow" && reply !== "deny") {
      throw new ApiError(400, "invalid_payload", "reply must be allow or deny");
    }
    const result = approvals.respond(params.id ?? "", reply);
    if (!result) throw new ApiError(404, "approval_not_found", "Approval request not found");
    return jsonResponse({ ok: true, ...result });
  });
}
