// The desktop hands the member's session with the organisation over, and asks what came of it.
import { addRoute, type Route } from "../core/route-table.ts";
import { managedDesktopPolicy } from "../organisation/policy/service.ts";
import { type OrvikSession, parseCloudProviderOrvikSession } from "../organisation/providers/session.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject } from "../platform/base/util.ts";
import { ensureWritable, jsonResponse, readJsonBody } from "../platform/http/http.ts";
import { registerProviderOAuthRoute } from "./provider-oauth.ts";
import type { ServerServices } from "./services.ts";

export function registerProviderSyncRoutes(routes: Route[], { config, providerSync }: ServerServices): void {
  const policy = managedDesktopPolicy(config);

  addRoute(routes, "PUT", "/orvik-session/identity", "host-token", async ({ request }) => {
    ensureWritable(config);
    const session = await readSession(request);
    const suspended = providerSync.suspend();
    try {
      await policy.setSession(session);
    } finally {
      await suspended;
    }
    return done();
  });

  addRoute(routes, "PUT", "/orvik-session", "host-token", async ({ request }) => {
    ensureWritable(config);
    const session = await readSession(request);
    await policy.setSession(session);
    await providerSync.setSession(session);
    return done();
  });

  addRoute(routes, "DELETE", "/orvik-session", "host-token", async () => {
    ensureWritable(config);
    policy.clearSession();
    await providerSync.clearSession();
    return done();
  });

  addRoute(routes, "POST", "/cloud-provider-sync/run", "host-token", async ({ request }) => {
    ensureWritable(config);
    const { reason } = ensurePlainObject(await readJsonBody(request));
    if (reason !== undefined && typeof reason !== "string") {
      throw new ApiError(400, "invalid_payload", "reason must be a string");
    }
    return jsonResponse(await providerSync.run(reason));
  });

  addRoute(routes, "GET", "/cloud-provider-sync/status", "client", () => jsonResponse(providerSync.status()));

  registerProviderOAuthRoute(routes, (start) => providerSync.startProviderOAuth(start));
}

async function readSession(request: Request): Promise<OrvikSession> {
  const session = parseCloudProviderOrvikSession(await readJsonBody(request));
  if (session) return session;
  throw new ApiError(400, "invalid_payload", "baseUrl, token, and orgId are required");
}

function done(): Response {
  return new Response(null, { status: 204 });
}
