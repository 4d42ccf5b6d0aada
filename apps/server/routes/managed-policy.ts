// Tells clients the organisation's desktop policy, and whether it allows an action.

import { ApiError } from "@tidewell/base/errors.ts";
import * as z from "zod";
import { managedPolicyActionSchema } from "../organisation/policy/actions.ts";
import { managedDesktopPolicy } from "../organisation/policy/service.ts";
import { jsonResponse } from "../platform/http/http.ts";
import type { AddRoute } from "./route.ts";

/**
 * A body that fails the schema, such as one with an unknown action, becomes undefined instead of a
 * validation error. The handler can then give the same 400 answer to a missing body and to a
 * malformed one.
 */
const question = z
  .object({ action: managedPolicyActionSchema, input: z.record(z.string(), z.unknown()) })
  .optional()
  .catch(undefined);

export function registerManagedPolicyRoutes(route: AddRoute): void {
  route("GET /managed-policy", async ({ config }) =>
    jsonResponse({ policy: await managedDesktopPolicy(config).current() }),
  );

  const rule = { access: "policy", writes: false, body: question } as const;
  route("POST /managed-policy/evaluate", rule, async ({ config, body }) => {
    if (!body) throw new ApiError(400, "invalid_payload", "A supported policy action and input are required");
    // A refusal has to be thrown here, as the next line answers `allowed: true` whatever the
    // policy is. Clients therefore see a refusal as an error, not as `allowed: false`.
    await managedDesktopPolicy(config).assert(body.action, body.input);
    return jsonResponse({ allowed: true });
  });
}
