// The organisation's desktop policy for clients: what it says, and its verdict on one action.
import { addRoute, type Route } from "../core/route-table.ts";
import { managedPolicyActionSchema } from "../organisation/policy/actions.ts";
import { managedDesktopPolicy } from "../organisation/policy/service.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject, isRecord } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";

export function registerManagedPolicyRoutes(routes: Route[]): void {
  addRoute(routes, "GET", "/managed-policy", "client", async ({ config }) =>
    jsonResponse({ policy: await managedDesktopPolicy(config).current() }),
  );

  addRoute(routes, "POST", "/managed-policy/evaluate", "policy", async ({ config, request }) => {
    const { action, input } = ensurePlainObject(await readJsonBody(request));
    const known = managedPolicyActionSchema.safeParse(action);
    if (!known.success || !isRecord(input)) {
      throw new ApiError(400, "invalid_payload", "A supported policy action and input are required");
    }
    await managedDesktopPolicy(config).assert(known.data, input);
    return jsonResponse({ allowed: true });
  });
}
