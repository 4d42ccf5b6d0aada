// Lets the host decide about the writes of its clients. A client can't approve its own writes.

import { ApiError } from "@tidewell/base/errors.ts";
import * as z from "zod";
import { jsonResponse } from "../platform/http/http.ts";
import type { AddRoute } from "./route.ts";

const decision = z.object({ reply: z.enum(["allow", "deny"], "reply must be allow or deny") });

export function registerApprovalRoutes(route: AddRoute): void {
  route("GET /approvals", { access: "host" }, ({ approvals }) =>
    jsonResponse({ items: approvals.pending() }),
  );

  const rule = { access: "host", writes: false, body: decision } as const;
  route("POST /approvals/:id", rule, ({ approvals, params, body }) => {
    const result = approvals.respond(params.id, body.reply);
    if (!result) throw new ApiError(404, "approval_not_found", "Approval request not found");
    return jsonResponse({ ok: true, ...result });
  });
}
