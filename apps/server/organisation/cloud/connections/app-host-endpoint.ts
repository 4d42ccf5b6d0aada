// Decides which addresses may receive the credential of the server's App host. The host opens the organisation's
// connections with it, and the model never sees it.

import { isLoopbackName, parseUrl } from "@tidewell/base/http-url.ts";
import { buildSettings } from "@tidewell/types";
import type { CloudMcpDesiredConfig } from "../contracts.ts";
import { AGENT_PATH } from "../entry/endpoint.ts";
import { readLinkedOrvikOrigin } from "../entry/linked-origin.ts";

/**
 * Returns the cloud's address if it may get the credential. Call this at each use, as the organisation's link may have
 * changed.
 */
export async function trustedAppHostCloudEndpoint(cloudMcp: CloudMcpDesiredConfig): Promise<URL | null> {
  const url = parseUrl(cloudMcp.url);
  if (!url || hasUser(url) || hasQuery(url)) return null;
  const isTrusted =
    builtinClouds().some(({ api, webApp }) => url.origin === api || url.origin === webApp) ||
    (process.env.TIDEWELL_DEV_MODE === "1" && isLoopbackName(url.hostname)) ||
    (await readLinkedOrvikOrigin()) === url.origin;
  return isTrusted ? url : null;
}

/** Returns the only origin that may get a credential supplied with this address. */
export function credentialOrigin(endpointUrl: unknown): string | null {
  const url = parseUrl(endpointUrl);
  return url && !hasUser(url) ? url.origin : null;
}

/**
 * Returns the address at which the App host reaches a connection, or null if it is not allowed. A member may use the
 * cloud through the web app's address. Connections then name the API's address, and are reached through the web app as
 * well.
 */
export function normalizeAppHostProxyUrl(
  connection: { connectionId: string; url: string },
  cloudMcpUrl: string,
): string | null {
  const cloud = parseUrl(cloudMcpUrl);
  const url = parseUrl(connection.url);
  if (!cloud || !url || hasUser(cloud) || hasUser(url) || hasQuery(url)) return null;
  if (url.origin === cloud.origin) return url.href;

  const isGateway = builtinClouds().some(({ api, webApp }) => cloud.origin === webApp && url.origin === api);
  const path = `${AGENT_PATH}/connections/${encodeURIComponent(connection.connectionId)}`;
  if (!isGateway || hasQuery(cloud) || !cloud.pathname.endsWith(AGENT_PATH) || url.pathname !== path) {
    return null;
  }
  return cloud.origin + cloud.pathname.slice(0, -AGENT_PATH.length) + path;
}

function builtinClouds() {
  const { cloud, legacyCloud } = buildSettings();
  return [cloud, legacyCloud];
}

function hasUser(url: URL): boolean {
  return url.username !== "" || url.password !== "";
}

function hasQuery(url: URL): boolean {
  return url.search !== "" || url.hash !== "";
}
