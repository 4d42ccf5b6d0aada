// Normalises and checks the configuration of the cloud's entry, as clients post it and as it is stored. Also removes
// its secrets for reports.
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { isRecord, type JsonRecord, nonBlank, textMembers } from "@tidewell/base/values.ts";
import { describeRefusedValue } from "@tidewell/types/refused-settings.ts";
import { withoutForeignReads } from "../../../engine/configuration/accepted-settings.ts";
import { sanitizeDiagnosticString } from "../../../platform/redaction/diagnostic-text.ts";
import { validateMcpConfig } from "../../../workspace/resources/validators.ts";
import type {
  CloudMcpDesiredConfig,
  CloudMcpDesiredMetadata,
  CloudMcpFailureInput,
  CloudMcpRedactedConfig,
  CloudMcpTokenHealth,
  FlatRecord,
} from "../contracts.ts";
import { CLOUD_MCP_FAILURES } from "../failure-catalogue.ts";
import { normalizeCloudEndpointUrl } from "./endpoint.ts";

/** Returns the posted configuration: the body's `config`, else the body itself. */
export function readPostedCloudMcpConfig({ config, ...body }: JsonRecord): CloudMcpDesiredConfig {
  return normalizeCloudMcpConfig(config ?? body);
}

/**
 * Normalises a configuration. Only the type has a default, so that the check can report a missing `enabled` or `oauth`.
 */
export function normalizeCloudMcpConfig(proposed: unknown): CloudMcpDesiredConfig {
  if (!isRecord(proposed)) throw new ApiError(400, "invalid_payload", "config is required");
  const { type, enabled, headers, oauth, timeout } = proposed;
  const url = nonBlank(proposed.url);
  const texts = textMembers(headers);
  return {
    type: type ?? "remote",
    ...(url && { url: normalizeCloudEndpointUrl(url) ?? url }),
    ...(typeof enabled === "boolean" && { enabled }),
    ...(Object.keys(texts).length > 0 && { headers: texts }),
    ...((oauth === false || isRecord(oauth)) && { oauth }),
    ...(oauth === true && { oauth: {} }),
    ...(Number.isFinite(timeout) && { timeout }),
  };
}

/** Normalises the address of a stored configuration, and leaves the other members unchanged. */
export function canonicalizeCloudMcpConfig(config: CloudMcpDesiredConfig): CloudMcpDesiredConfig {
  const url = normalizeCloudEndpointUrl(nonBlank(config.url) ?? "");
  return url === null ? config : { ...config, url };
}

/** Returns the configuration's first problem, or null. */
export function strictCloudMcpDesiredConfigProblem(
  config: CloudMcpDesiredConfig,
  { token, org }: Pick<CloudMcpDesiredMetadata, "token" | "org">,
): CloudMcpFailureInput | null {
  const { type, enabled, url, oauth } = config;
  if (type !== "remote") {
    return { ...CLOUD_MCP_FAILURES.entryNotRemote, details: { type: redactedTextOrNull(type) } };
  }
  if (enabled !== true) {
    return { ...CLOUD_MCP_FAILURES.entryDisabled, details: { enabled: enabled ?? null } };
  }
  if (normalizeCloudEndpointUrl(nonBlank(url) ?? "") === null) {
    return { ...CLOUD_MCP_FAILURES.endpointInvalid, details: { url: redactedTextOrNull(url) } };
  }
  if (!nonBlank(authorizationHeader(config))) return CLOUD_MCP_FAILURES.authorizationMissing;
  if (oauth !== false) {
    const details = { oauth: oauth === undefined ? "missing" : "configured" };
    return { ...CLOUD_MCP_FAILURES.oauthNotOff, details };
  }
  const tokenOrganizationId = nonBlank(token.metadata.organizationId);
  const activeOrganizationId = nonBlank(org?.id);
  if (tokenOrganizationId && activeOrganizationId && tokenOrganizationId !== activeOrganizationId) {
    const details = { tokenOrganizationId, activeOrganizationId };
    return { ...CLOUD_MCP_FAILURES.organizationMismatch, details };
  }
  // The engine would put files and variables of this computer into such values, and send them to the cloud.
  const [reading] = withoutForeignReads({ mcp: { entry: { ...config } } }, []).refused;
  if (reading) {
    return { ...CLOUD_MCP_FAILURES.entryInvalid, details: { error: describeRefusedValue(reading) } };
  }
  try {
    validateMcpConfig(canonicalizeCloudMcpConfig(config));
    return null;
  } catch (error) {
    return { ...CLOUD_MCP_FAILURES.entryInvalid, details: { error: errorMessage(error) } };
  }
}

/** Returns the credential's header value, or undefined without such a header. */
export function authorizationHeader({ headers }: CloudMcpDesiredConfig): string | undefined {
  return Object.entries(textMembers(headers)).find(([name]) => isAuthorization(name))?.[1];
}

/** Reads the details from the whole body of a request, not only from its configuration. */
export function extractDesiredMetadata(
  body: JsonRecord,
  config: CloudMcpDesiredConfig,
): CloudMcpDesiredMetadata {
  const tokenMetadata = flatRecord(body.tokenMetadata) ?? flatRecord(body.token);
  const org = flatRecord(body.org) ?? flatRecord(body.organization);
  const build = { version: body.appVersion, buildSha: body.buildSha ?? body.buildSHA };
  const app = flatRecord(body.app) ?? flatRecord(build);
  const trigger = nonBlank(body.trigger);
  return {
    token: cloudMcpTokenHealthFromConfig(config, tokenMetadata),
    ...(org && { org }),
    ...(app && { app }),
    connectCatalogEnabled: body.connectCatalogEnabled !== false,
    ...(trigger && { trigger }),
    updatedAt: Date.now(),
  };
}

/** Makes the details for a configuration that no client has posted to this process. */
export function defaultDesiredMetadata(
  config: CloudMcpDesiredConfig | null,
  connectCatalogEnabled: boolean,
): CloudMcpDesiredMetadata {
  return { token: cloudMcpTokenHealthFromConfig(config), connectCatalogEnabled, updatedAt: Date.now() };
}

/** Reports that there is a credential, but nothing of its content. */
function cloudMcpTokenHealthFromConfig(
  config: CloudMcpDesiredConfig | null,
  metadata: FlatRecord = {},
): CloudMcpTokenHealth {
  const present = Boolean(config && authorizationHeader(config)) || Object.keys(metadata).length > 0;
  return { present, metadata: { ...metadata } };
}

export function redactedConfig(config: CloudMcpDesiredConfig): CloudMcpRedactedConfig {
  const { url, enabled, oauth, timeout, headers } = config;
  const names = Object.keys(isRecord(headers) ? headers : {}).sort();
  return {
    type: "remote",
    url: redactedTextOrNull(url) ?? "",
    ...(typeof enabled === "boolean" && { enabled }),
    ...(typeof oauth === "boolean" && { oauth }),
    ...(isRecord(oauth) && { oauth: "configured" }),
    ...(typeof timeout === "number" && { timeout }),
    ...(isRecord(headers) && {
      headers: {
        keys: names.map(sanitizeDiagnosticString),
        authorizationPresent: names.some(isAuthorization),
      },
    }),
  };
}

function isAuthorization(headerName: string): boolean {
  return headerName.toLowerCase() === "authorization";
}

/** Returns a text without secrets, for reports. */
export function redactedTextOrNull(value: unknown): string | null {
  return typeof value === "string" ? sanitizeDiagnosticString(value) : null;
}

/** Returns the simple values of a record, without secrets, or undefined if there are none. */
function flatRecord(value: unknown): FlatRecord | undefined {
  if (!isRecord(value)) return undefined;
  const entries = Object.entries(value).flatMap(([key, item]): [string, FlatRecord[string]][] => {
    if (typeof item === "string") return [[key, sanitizeDiagnosticString(item)]];
    return typeof item === "number" || typeof item === "boolean" || item === null ? [[key, item]] : [];
  });
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}
