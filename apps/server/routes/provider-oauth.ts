// Lets the host begin a member's consent for one of the organisation's providers. The page opens the returned address.

import { ApiError } from "@tidewell/base/errors.ts";
import { isRecord } from "@tidewell/base/values.ts";
import type { ProviderOAuthStart } from "../organisation/providers/oauth-start.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import type { AddRoute } from "./route.ts";

const BODY_MEMBERS = ["orgId", "credentialSetId"];

export function registerProviderOAuthRoute(
  route: AddRoute,
  startOAuth: (start: ProviderOAuthStart) => Promise<{ authorizationUrl: string }>,
): void {
  const pattern = "POST /cloud-provider-sync/providers/:id/oauth/start";
  route(pattern, { access: "host-token" }, async ({ config, params, request, url }) => {
    const origin = request.headers.get("Origin");
    // Refuse foreign pages, which must not begin a consent in the member's name.
    const allowed = [url.origin, ...config.corsOrigins];
    if (origin !== null && !allowed.includes(origin) && !allowed.includes("*")) {
      throw new ApiError(403, "invalid_origin", "This origin cannot start provider authorization");
    }
    const [mediaType] = (request.headers.get("Content-Type") ?? "").split(";");
    if (mediaType?.trim() !== "application/json") {
      throw new ApiError(415, "invalid_content_type", "A JSON request is required");
    }
    const { orgId, credentialSetId } = parseBody(await readJsonBody(request));
    const start = { providerId: params.id, orgId, credentialSetId };
    return jsonResponse(await startOAuth(start).catch(refusedByOrganisation));
  });
}

/** Makes the refusal. It also covers a consent that isn't needed, and a cloud that can't be reached. */
function refusedByOrganisation(failure: unknown): never {
  if (failure instanceof ApiError) throw failure;
  const message = "The organisation's cloud did not begin this authorization. Try again later.";
  throw new ApiError(502, "provider_authorization_refused", message);
}

function parseBody(body: unknown): { orgId: string; credentialSetId: string | undefined } {
  if (isRecord(body) && Object.keys(body).every((name) => BODY_MEMBERS.includes(name))) {
    const { orgId, credentialSetId } = body;
    const isText = credentialSetId === undefined || typeof credentialSetId === "string";
    if (typeof orgId === "string" && isText) return { orgId, credentialSetId };
  }
  const message = "Only the active orgId and optional credentialSetId are accepted";
  throw new ApiError(400, "invalid_payload", message);
}
