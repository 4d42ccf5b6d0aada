// Decides whether the stored credential may be sent to the cloud's endpoint for a probe. The list of trusted origins
// only admits or refuses: a probe always goes to the configured address.

import { isLoopbackName, parseUrl } from "@tidewell/base/http-url.ts";
import { isRecord, type JsonRecord, parseList, withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { buildSettings } from "@tidewell/types";
import { diagnosticCloudMcpPath } from "../text-safety.ts";
import type { CloudCatalogProbeInput, CloudProbeRefusalCode, CloudTrustSource } from "./contracts.ts";

export interface PreparedCloudProbe {
  endpoint: string;
  authorization: string;
}

const TRUSTED_ORIGINS_VARIABLE = "TIDEWELL_AGENT_DIAGNOSTICS_TRUSTED_ORIGINS";
const MAX_ENDPOINT_LENGTH = 2048;
const MAX_AUTHORIZATION_LENGTH = 8192;
const BEARER = /^Bearer [\w.~+/-]+=*$/;
const REQUEST_ID = /^[\w.:-]{1,128}$/;

/** Returns the address and credential of the probe, or the first reason against it. */
export function prepareCloudProbe(input: CloudCatalogProbeInput): CloudProbeRefusalCode | PreparedCloudProbe {
  const { workspaceType, runtimeConfigAvailable, config, linkedOrvikOrigin, requestId } = input;
  if (workspaceType !== "local") return "remote_workspace_unavailable";
  if (!runtimeConfigAvailable) return "runtime_config_unavailable";
  if (!isRecord(config)) return "cloud_mcp_missing";
  if (config.type !== "remote") return "cloud_mcp_not_remote";
  if (config.enabled !== true) return "cloud_mcp_disabled";
  const endpoint = safeCatalogEndpoint(config.url);
  if (!endpoint) return "invalid_endpoint";
  if (resolveTrustSource(endpoint, linkedOrvikOrigin) === "untrusted") return "untrusted_endpoint";
  const values = authorizationValues(config);
  if (values.length > 1) return "duplicate_authorization";
  const [authorization] = values;
  if (!isBearer(authorization)) return "credential_missing";
  return REQUEST_ID.test(requestId) ? { endpoint: endpoint.href, authorization } : "invalid_endpoint";
}

/**
 * Returns undefined for an address that must not get a credential, isn't written in its normal form, or has a path that
 * a report can't show.
 */
export function safeCatalogEndpoint(value: unknown): URL | undefined {
  const text = typeof value === "string" ? value.trim() : "";
  if (text.length > MAX_ENDPOINT_LENGTH || /[?#]/.test(text)) return undefined;
  const url = parseUrl(text);
  if (!url || !isProtected(url) || diagnosticCloudMcpPath(url.pathname) === null) return undefined;
  // Compare the texts: user information, a default port or capitals in the host make them differ.
  return text.slice(0, -url.pathname.length) === url.origin ? url : undefined;
}

export function resolveTrustSource(
  { hostname, origin }: URL,
  linkedOrigin: string | null,
): Exclude<CloudTrustSource, "not-evaluated"> {
  const { webApp, api } = buildSettings().cloud;
  if (isLoopbackName(hostname)) return "loopback";
  if (origin === webApp || origin === api) return "builtin-cloud";
  if (origin === linkedOrigin) return "linked-orvik-origin";
  // Compared as texts, so an entry only counts if it is written as an origin.
  const listed = parseList(process.env[TRUSTED_ORIGINS_VARIABLE]).map(withoutTrailingSlashes);
  return listed.includes(origin) ? "administrator-env" : "untrusted";
}

function isProtected({ protocol, hostname }: URL): boolean {
  return protocol === "https:" || (protocol === "http:" && isLoopbackName(hostname));
}

function authorizationValues({ headers }: JsonRecord): unknown[] {
  const entries = Object.entries(isRecord(headers) ? headers : {});
  return entries.filter(([name]) => name.toLowerCase() === "authorization").map(([, value]) => value);
}

function isBearer(value: unknown): value is string {
  return typeof value === "string" && value.length <= MAX_AUTHORIZATION_LENGTH && BEARER.test(value);
}
