// Asks whether an organisation accepts a session, without signing in.
import { ApiError } from "@tidewell/base/errors.ts";
import { parseCloudProviderOrvikSession } from "../organisation/providers/session.ts";
import { checkSession } from "../organisation/providers/session-check.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import type { AddRoute } from "./route.ts";

export function registerSessionCheckRoute(route: AddRoute): void {
  const rule = { access: "host-token", writes: false } as const;
  route("POST /orvik-session/check", rule, async ({ request }) => {
    const session = parseCloudProviderOrvikSession(await readJsonBody(request));
    if (!session) throw new ApiError(400, "invalid_payload", "baseUrl, token, and orgId are required");
    return jsonResponse({ verdict: await checkSession(session, request.signal) });
  });
}
