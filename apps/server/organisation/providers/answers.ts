// Reads the control plane's answers about model providers. One malformed row makes the whole answer invalid, as a
// partly understood list could take providers away. Invalid answers give undefined.
import {
  ensurePlainObject,
  isRecord,
  type JsonRecord,
  nonBlank,
  parseJsonOrNothing,
} from "@tidewell/base/values.ts";
import {
  type CloudProvider,
  GATEWAY_PROVIDER_SOURCE,
  type GatewayAuthorizationRequest,
  type InferenceProvider,
  type ProviderConnection,
  type ProviderModel,
  readProviderEnvNames,
} from "./connection.ts";
import { ownPrefix } from "./provider-variables.ts";

/**
 * Matches 26 characters. The first is at most 7, as 26 characters of 5 bits hold 130 bits and a
 * ULID has only 128. The letters i, l, o and u are left out, and capitals don't match.
 */
const ULID = "[0-7][0-9a-hjkmnp-tv-z]{25}";
const GATEWAY_MODEL_ID = new RegExp(`^gwm_${ULID}_${ULID}_${ULID}$`);
const CREDENTIAL_SET_ID = new RegExp(`^gcs_${ULID}$`);
const GATEWAY_KEY_PREFIX = "tw_gw_";

/**
 * The lists below are searched with `find`, so a text from the answer gets its narrow type only if
 * it is one of these, and is otherwise undefined.
 */
const CREDENTIAL_STATUSES = ["ready", "member_auth_required", "org_credential_missing"] as const;
const MEMBER_STATES = ["missing", "active", "blocked", "stale", "error"] as const;
/**
 * `parseModel` copies these where they are texts, but `isGatewayModel` requires them all.
 */
const MODEL_DETAILS = [
  "upstreamModelId",
  "modelGroupId",
  "modelGroupName",
  "credentialSetId",
  "credentialSetName",
] as const;

/**
 * An empty list gives an empty array, but an answer without the list gives undefined, so callers
 * can tell "no providers" from "not understood".
 */
export function parseProviderList(answer: unknown): CloudProvider[] | undefined {
  return eachOnce(allParsed(ensurePlainObject(answer).llmProviders, (row) => parseProvider(row, "lpr_")));
}

/** Reads the connection of a provider. The answer must concern the provider in `listed`. */
export function parseProviderConnection(
  answer: unknown,
  listed: CloudProvider,
): ProviderConnection | undefined {
  const row = ensurePlainObject(ensurePlainObject(answer).llmProvider);
  const provider = parseProvider(row, "lpr_");
  // This also covers a row that didn't parse, as undefined never equals the listed id.
  if (provider?.id !== listed.id) return undefined;
  const member = row.memberCredential;
  const memberCredentialState = MEMBER_STATES.find((state) => isRecord(member) && member.state === state);
  // A missing member credential is fine. One that is present with an unknown state makes the whole
  // connection invalid.
  if (member !== undefined && !memberCredentialState) return undefined;
  const apiKeys = parseApiKeys(row.apiKeys);
  // `declaredEnvNames` comes from the listed row, as this answer's own `providerConfig` may name
  // the variables differently.
  return {
    ...provider,
    ...(typeof row.apiKey === "string" && { apiKey: row.apiKey }),
    apiKeys,
    memberCredentialState,
    declaredEnvNames: readProviderEnvNames(listed.providerConfig),
  };
}

export function parseInferenceProviderList(answer: unknown): InferenceProvider[] | undefined {
  return eachOnce(allParsed(ensurePlainObject(answer).inferenceProviders, parseInferenceProvider));
}

/**
 * Reads the connection of a gateway provider. Returns "unscoped" if the credentials don't belong to exactly this
 * provider.
 */
export function parseInferenceProviderConnection(
  answer: unknown,
  listed: InferenceProvider,
): ProviderConnection | "unscoped" | undefined {
  const row = ensurePlainObject(ensurePlainObject(answer).inferenceProvider);
  const provider = parseInferenceProvider(row);
  if (provider?.id !== listed.id) return undefined;
  const apiKey = nonBlank(row.apiKey);
  const apiKeys = parseApiKeys(row.apiKeys);
  // Missing keys count as "unscoped" too. Undefined is kept for a malformed row or one about
  // another provider.
  if (!apiKey || !apiKeys || !areScoped(provider, apiKey, apiKeys)) return "unscoped";
  return { ...provider, apiKey, apiKeys, declaredEnvNames: [] };
}

export function isCredentialSetId(value: unknown): value is string {
  return typeof value === "string" && CREDENTIAL_SET_ID.test(value);
}

/**
 * Builds on `parseProvider` and adds the stricter rules of the gateway: one unsuitable model or
 * authorization request rejects the row.
 */
function parseInferenceProvider(row: unknown): InferenceProvider | undefined {
  const provider = parseProvider(row, "ipr_");
  if (!provider || !isRecord(row) || !provider.models.every(isGatewayModel)) return undefined;
  const credentialStatus = CREDENTIAL_STATUSES.find((status) => row.credentialStatus === status);
  // Only a missing field counts as no requests. Null is passed on, is not an array, and so makes
  // the row invalid.
  const requests = row.authorizationRequests === undefined ? [] : row.authorizationRequests;
  const authorizationRequests = allParsed(requests, parseAuthorizationRequest);
  if (!credentialStatus || !authorizationRequests) return undefined;
  // `source` follows the spread, so it replaces whatever source the row gave.
  return {
    ...provider,
    source: GATEWAY_PROVIDER_SOURCE,
    credentialStatus,
    ...(typeof row.authUrl === "string" && nonBlank(row.authUrl) && { authUrl: row.authUrl }),
    authorizationRequests,
  };
}

function parseProvider(row: unknown, idPrefix: string): CloudProvider | undefined {
  if (!isRecord(row)) return undefined;
  const id = nonBlank(row.id);
  const providerId = nonBlank(row.providerId);
  const name = nonBlank(row.name);
  const models = allParsed(row.models, parseModel);
  // The prefix is compared without regard to case, so "LPR_1" passes for "lpr_", but the id keeps
  // its capitals.
  if (!id?.toLowerCase().startsWith(idPrefix) || !providerId || !name || !models) return undefined;
  // A config that can't be read becomes an empty object and doesn't reject the provider, unlike a
  // bad id, name or model.
  const providerConfig = parseJsonRecord(row.providerConfig);
  return { id, providerId, name, ...textsOf(row, ["source", "updatedAt"]), providerConfig, models };
}

function parseModel(value: unknown): ProviderModel | undefined {
  if (!isRecord(value)) return undefined;
  const id = nonBlank(value.id);
  const name = nonBlank(value.name);
  // The config must be present as an object or text. Text that holds no JSON object is still
  // accepted, and gives an empty config.
  if (!id || !name || !(isRecord(value.config) || typeof value.config === "string")) return undefined;
  return { id, name, config: parseJsonRecord(value.config), ...textsOf(value, MODEL_DETAILS) };
}

function isGatewayModel(model: ProviderModel): boolean {
  const isComplete = MODEL_DETAILS.every((detail) => model[detail]);
  // The config must repeat the model's id, so a gateway model with an empty config is refused
  // here.
  return isComplete && GATEWAY_MODEL_ID.test(model.id) && model.config.id === model.id;
}

function parseAuthorizationRequest(value: unknown): GatewayAuthorizationRequest | undefined {
  if (!isRecord(value)) return undefined;
  const credentialSetId = nonBlank(value.credentialSetId);
  const name = nonBlank(value.name);
  const authUrl = nonBlank(value.authUrl);
  if (!isCredentialSetId(credentialSetId) || !name || !authUrl) return undefined;
  return { credentialSetId, name, authUrl };
}

/**
 * Whether the credentials belong to the provider. Otherwise one provider could set the key of another, or an unrelated
 * variable.
 */
function areScoped(
  provider: InferenceProvider,
  apiKey: string,
  apiKeys: ReadonlyMap<string, string>,
): boolean {
  const scope = ownPrefix(provider);
  // The set drops repeated names, which would otherwise spoil the comparison of sizes. Equal
  // sizes, with each name found in `apiKeys`, mean that there is no key for an undeclared
  // variable: two names and three keys fail.
  const names = new Set(readProviderEnvNames(provider.providerConfig));
  return (
    apiKey.startsWith(GATEWAY_KEY_PREFIX) &&
    names.size > 0 &&
    names.size === apiKeys.size &&
    [...names].every((name) => name.startsWith(scope) && apiKeys.get(name) === apiKey)
  );
}

/**
 * Leaves out blank keys, and returns undefined instead of an empty map, so callers need only one
 * test for "no keys".
 */
function parseApiKeys(value: unknown): ReadonlyMap<string, string> | undefined {
  const keys = Object.entries(ensurePlainObject(value)).filter(
    (entry): entry is [string, string] => nonBlank(entry[1]) !== undefined,
  );
  return keys.length > 0 ? new Map(keys) : undefined;
}

/** Reads an object, which may also come as JSON text. Returns an empty one for all other values. */
function parseJsonRecord(value: unknown): JsonRecord {
  return ensurePlainObject(typeof value === "string" ? parseJsonOrNothing(value) : value);
}

function allParsed<T>(list: unknown, parse: (item: unknown) => T | undefined): T[] | undefined {
  if (!Array.isArray(list)) return undefined;
  // Failed items are dropped only to compare the lengths: three rows with one bad one leave two,
  // and the result is undefined.
  const parsed = list.map(parse).filter((item) => item !== undefined);
  return parsed.length === list.length ? parsed : undefined;
}

/** Removes repeated providers. A provider that is listed twice would look like two that claim the same credential. */
function eachOnce<T extends CloudProvider>(providers: T[] | undefined): T[] | undefined {
  // A map keeps the first position of an id but its last value, so rows a1, b, a2 with the ids a,
  // b, a become a2, b.
  return providers && [...new Map(providers.map((provider) => [provider.id, provider])).values()];
}

/** Returns the members that are texts, unchanged. */
function textsOf<Name extends string>(
  record: JsonRecord,
  names: readonly Name[],
): { [name in Name]?: string } {
  const texts: { [name in Name]?: string } = {};
  for (const name of names) {
    const value = record[name];
    // Other values leave the name out entirely, so spreading the result adds no undefined members.
    // Empty texts are kept.
    if (typeof value === "string") texts[name] = value;
  }
  return texts;
}
