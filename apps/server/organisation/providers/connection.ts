// Defines the organisation's model providers as the control plane describes them.
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";

export const GATEWAY_PROVIDER_SOURCE = "tidewell_gateway";

export interface ProviderModel {
  id: string;
  name: string;
  /** The model's settings. Those with known keys become its entry in the engine's configuration. */
  config: JsonRecord;
  upstreamModelId?: string;
  modelGroupId?: string;
  modelGroupName?: string;
  credentialSetId?: string;
  credentialSetName?: string;
}

export interface CloudProvider {
  id: string;
  /** The engine's type of provider, such as "anthropic". */
  providerId: string;
  name: string;
  source?: string;
  updatedAt?: string;
  providerConfig: JsonRecord;
  models: ProviderModel[];
}

export type GatewayCredentialStatus = "ready" | "member_auth_required" | "org_credential_missing";
export type MemberCredentialState = "missing" | "active" | "blocked" | "stale" | "error";

/** A credential that the member still has to allow. */
export interface GatewayAuthorizationRequest {
  credentialSetId: string;
  name: string;
  authUrl: string;
}

export interface InferenceProvider extends CloudProvider {
  credentialStatus: GatewayCredentialStatus;
  authUrl?: string;
  authorizationRequests: GatewayAuthorizationRequest[];
}

/** A provider of either kind, with its credentials. */
export interface ProviderConnection extends CloudProvider {
  apiKey?: string;
  /** Keys by the name of their variable. */
  apiKeys?: ReadonlyMap<string, string>;
  memberCredentialState?: MemberCredentialState;
  /**
   * The names in the list's row. They may be plain ones where `providerConfig` has names with the provider's prefix.
   */
  declaredEnvNames: string[];
  // Only set for the gateway's providers:
  credentialStatus?: GatewayCredentialStatus;
  authUrl?: string;
  authorizationRequests?: GatewayAuthorizationRequest[];
}

export interface ProviderInventory {
  llmProviders: ProviderConnection[];
  /** Undefined if the control plane has no gateway, which differs from an empty list. */
  inferenceProviders?: ProviderConnection[];
}

/** Returns the variables that the engine reads for a provider: usually the credential first, then settings. */
export function readProviderEnvNames(providerConfig: JsonRecord): string[] {
  return readStringList(providerConfig.env);
}

/** Returns the texts in a list that are not blank, unchanged. */
export function readStringList(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  return value.filter((item): item is string => nonBlank(item) !== undefined);
}
