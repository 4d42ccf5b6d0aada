// Normalises addresses of the cloud's MCP endpoint, and decides which of them may serve every workspace.

import { LOOPBACK_HOSTS, parseUrl } from "@tidewell/base/http-url.ts";
import { withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { buildSettings } from "@tidewell/types";
import { readLinkedOrvikOrigin } from "./linked-origin.ts";

/** The end of the path in each of these addresses. */
export const AGENT_PATH = "/mcp/agent";
/** The path by which older clients reached the endpoint through the web app. */
const LEGACY_WEB_APP_PATH = "/api/orvik/mcp/agent";

/** Returns the normal form, or null for an address that can't be the endpoint. */
export function normalizeCloudEndpointUrl(text: string): string | null {
  const url = parseUrl(text);
  if (!url || !/^https?:$/.test(url.protocol) || url.search || url.hash) return null;
  url.pathname = withoutTrailingSlashes(url.pathname);
  if (!url.pathname.endsWith(AGENT_PATH)) return null;
  const { api, webApp } = buildSettings().legacyCloud;
  const isLegacy = url.protocol === "https:" && url.hostname === new URL(webApp).hostname;
  if (isLegacy && url.pathname === LEGACY_WEB_APP_PATH) {
    url.hostname = new URL(api).hostname;
    url.pathname = AGENT_PATH;
  }
  return url.href;
}

/**
 * Whether a collaborator may set this address for all workspaces. An address that can't be the endpoint is accepted
 * here: the check of the configuration refuses it with a reason.
 */
export async function isTrustedCloudMcpEndpointForGlobalPersist(rawUrl: string): Promise<boolean> {
  const normalized = normalizeCloudEndpointUrl(rawUrl);
  if (normalized === null) return true;
  const { hostname, protocol, origin } = new URL(normalized);
  if (LOOPBACK_HOSTS.has(hostname)) return true;
  if (protocol !== "https:") return false;
  const { cloud, legacyCloud } = buildSettings();
  return origin === cloud.api || origin === legacyCloud.api || origin === (await readLinkedOrvikOrigin());
}
