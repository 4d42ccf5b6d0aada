// Gets the member's session with the organisation from the desktop, and reports the results of the provider sync.

import { ApiError } from "@tidewell/base/errors.ts";
import * as z from "zod";
import { signOutOfCloud } from "../organisation/cloud/sign-out.ts";
import { managedDesktopPolicy } from "../organisation/policy/service.ts";
import { type OrvikSession, parseCloudProviderOrvikSession } from "../organisation/providers/session.ts";
import { readSignOuts } from "../organisation/providers/sign-outs.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import { registerProviderOAuthRoute } from "./provider-oauth.ts";
import type { AddRoute } from "./route.ts";
import type { ServerServices } from "./services.ts";

const HOST = { access: "host-token" } as const;

export function registerProviderSyncRoutes(route: AddRoute, services: ServerServices): void {
  const { config, engineMcpState, providerSync } = services;
  const policy = managedDesktopPolicy(config);

  route("PUT /orvik-session/identity", HOST, async ({ request }) => {
    const session = await readSession(request);
    const suspended = providerSync.suspend();
    try {
      await policy.setSession(session);
    } finally {
      await suspended;
    }
    return done();
  });

  route("PUT /orvik-session", HOST, async ({ request }) => {
    const session = await readSession(request);
    await policy.setSession(session);
    await providerSync.setSession(session);
    return done();
  });

  route("DELETE /orvik-session", HOST, async () => {
    // Begin with the provider sync: if the sign-out can't be recorded, nothing else may change.
    await providerSync.clearSession();
    policy.clearSession();
    // Sign out of the cloud here, too. If the last workspace's folder can't be reached, no client could ask for it.
    await signOutOfCloud(config, engineMcpState);
    return done();
  });

  const run = z.object({ reason: z.string("reason must be a string").optional() });
  route("POST /cloud-provider-sync/run", { ...HOST, body: run }, async ({ body }) =>
    jsonResponse(await providerSync.run(body.reason)),
  );

  route("GET /cloud-provider-sync/status", async () => {
    const { count: signOuts } = await readSignOuts(config);
    return jsonResponse({ ...providerSync.status(), isRunning: providerSync.isRunning, signOuts });
  });

  registerProviderOAuthRoute(route, (start) => providerSync.startProviderOAuth(start));
}

async function readSession(request: Request): Promise<OrvikSession> {
  const session = parseCloudProviderOrvikSession(await readJsonBody(request));
  if (session) return session;
  throw new ApiError(400, "invalid_payload", "baseUrl, token, and orgId are required");
}

function done(): Response {
  return new Response(null, { status: 204 });
}
