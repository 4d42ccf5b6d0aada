// The organisation's model providers as the control plane knows them.
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";

export const GATEWAY_PROVIDER_SOURCE = "tidewell_gateway";

export interface ProviderModel {
  id: string;
  name: string;
  /** Becomes the model's entry in the engine's configuration, as far as its keys are known. */
  config: JsonRecord;
  upstreamModelId?: string;
  modelGroupId?: string;
  modelGroupName?: string;
  credentialSetId?: string;
  credentialSetName?: string;
}

export interface CloudProvider {
  id: string;
  /** The engine's type of provider, "anthropic" for instance. */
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

/** A provider of either family with what connects it. */
export interface ProviderConnection extends CloudProvider {
  apiKey?: string;
  /** By variable name. */
  apiKeys?: ReadonlyMap<string, string>;
  memberCredentialState?: MemberCredentialState;
  /** The names in the list's row, which may be the plain ones where `providerConfig` has the scoped ones. */
  declaredEnvNames: string[];
  // Only of the gateway's providers:
  credentialStatus?: GatewayCredentialStatus;
  authUrl?: string;
  authorizationRequests?: GatewayAuthorizationRequest[];
}

export interface ProviderInventory {
  llmProviders: ProviderConnection[];
  /** Absent where the control plane has no gateway, which is not the same as an empty list. */
  inferenceProviders?: ProviderConnection[];
}

/** The variables that the engine reads for a provider: its credential first, as a rule, and settings. */
export function readProviderEnvNames(providerConfig: JsonRecord): string[] {
  return readStringList(providerConfig.env);
}

/** The filled texts of a list, as they are. */
export function readStringList(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  return value.filter((item): item is string => nonBlank(item) !== undefined);
}
