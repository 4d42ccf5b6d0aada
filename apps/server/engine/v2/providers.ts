// Translates the model providers of the managed engine configuration for the second-generation engine. This combines an
// organisation's settings with stored credentials, so only known adapters and addresses are accepted.
import { ensurePlainObject, isRecord, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import { selectSingleKey } from "../../platform/model/credential-name.ts";

/** Replaces the key of a provider that needs none. */
export const UNSET_API_KEY = "tidewell-engine-v2-preview-unset";

export interface EngineV2ProviderSpec {
  id: string;
  name: string;
  baseUrl?: string;
  package?: string;
  settings?: JsonRecord;
  headers?: JsonRecord;
  apiKey: string;
  models: EngineV2Model[];
}

export interface EngineV2Model {
  id: string;
  name: string;
  /** The model's whole record, in the first generation's form. */
  config?: JsonRecord;
}

interface Adapter {
  package: string;
  /**
   * The only origin to which catalog metadata may send a stored credential. Without it, the settings must name the
   * endpoint.
   */
  apiOrigin?: string;
}

/** The adapters, by the package that the first generation uses. */
const ADAPTERS = new Map<unknown, Adapter>([
  ["@ai-sdk/openai", { package: "@opencode-ai/ai/providers/openai", apiOrigin: "https://api.openai.com" }],
  [
    "@ai-sdk/anthropic",
    { package: "@opencode-ai/ai/providers/anthropic", apiOrigin: "https://api.anthropic.com" },
  ],
  [
    "@openrouter/ai-sdk-provider",
    { package: "@opencode-ai/ai/providers/openrouter", apiOrigin: "https://openrouter.ai" },
  ],
  ["@ai-sdk/openai-compatible", { package: "@opencode-ai/ai/providers/openai-compatible" }],
]);

const { compare } = new Intl.Collator();

export function mapRuntimeProvidersToV2Specs(
  providerMap: JsonRecord,
  storedCredentials: ReadonlyMap<string, string> = new Map(),
): { specs: EngineV2ProviderSpec[]; skippedProviderIds: string[] } {
  const specs: EngineV2ProviderSpec[] = [];
  const skippedProviderIds: string[] = [];
  for (const [id, entry] of Object.entries(providerMap)) {
    const spec = isRecord(entry) ? providerSpec(id, entry, storedCredentials) : undefined;
    if (spec) specs.push(spec);
    else skippedProviderIds.push(id);
  }
  return {
    specs: specs.sort((a, b) => compare(a.id, b.id)),
    skippedProviderIds: skippedProviderIds.sort(compare),
  };
}

/**
 * Finds the models of the mirrored providers in a catalog answer. The answer may be a list whose items name their
 * provider, a map keyed by provider, or a single provider's record.
 */
export function catalogModelIds(payload: unknown, mirroredProviderIds: readonly string[]): string[] {
  const mirrored = new Set<unknown>(mirroredProviderIds);
  const found = new Set<string>();
  const visit = (value: unknown, inside: boolean): void => {
    if (Array.isArray(value)) {
      for (const item of value) visit(item, inside);
    } else if (isRecord(value)) {
      const providerId = typeof value.providerID === "string" ? value.providerID : value.providerId;
      const isInside = inside || mirrored.has(providerId);
      if (isInside) {
        if (typeof value.id === "string" && !mirrored.has(value.id)) found.add(value.id);
        for (const id of Object.keys(ensurePlainObject(value.models))) found.add(id);
      }
      for (const [key, member] of Object.entries(value)) visit(member, isInside || mirrored.has(key));
    }
  };
  visit(payload, false);
  return [...found].sort(compare);
}

/** Translates a provider. Returns undefined for one that must not or can't be used. */
function providerSpec(
  id: string,
  entry: JsonRecord,
  storedCredentials: ReadonlyMap<string, string>,
): EngineV2ProviderSpec | undefined {
  const { apiKey: givenKey, baseURL, headers, ...settings } = ensurePlainObject(entry.options);
  const adapter = ADAPTERS.get(entry.npm);
  if (Object.hasOwn(entry, "npm") && !adapter) return undefined;

  const explicitUrl = isFilled(baseURL) ? baseURL : undefined;
  const catalogUrl = explicitUrl === undefined && Object.hasOwn(entry, "api") ? entry.api : undefined;
  if (catalogUrl !== undefined && !isPublishedEndpoint(catalogUrl, adapter?.apiOrigin)) return undefined;
  const baseUrl = explicitUrl ?? catalogUrl;
  if (baseUrl === undefined && !adapter?.apiOrigin) return undefined;

  const envNames = textsIn(entry.env);
  const explicitKey = isFilled(givenKey) && !givenKey.includes("{env:") ? givenKey : undefined;
  const apiKey = explicitKey ?? selectSingleKey(envNames, storedCredentials);
  if (envNames.length > 0 && !apiKey) return undefined;

  return {
    id,
    name: typeof entry.name === "string" ? entry.name : id,
    baseUrl,
    package: adapter?.package,
    ...(Object.keys(settings).length > 0 && { settings }),
    ...(isRecord(headers) && { headers }),
    apiKey: apiKey || UNSET_API_KEY,
    models: providerModels(entry.models),
  };
}

function isFilled(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

/** Whether metadata may send a credential to this address, which must belong to the adapter's own service. */
function isPublishedEndpoint(value: unknown, apiOrigin: string | undefined): value is string {
  if (apiOrigin === undefined || typeof value !== "string" || !URL.canParse(value)) return false;
  const url = new URL(value);
  return url.origin === apiOrigin && !url.username && !url.password;
}

function providerModels(models: unknown): EngineV2Model[] {
  return Object.entries(ensurePlainObject(models))
    .map(([id, config]) => {
      if (!isRecord(config)) return { id, name: id };
      return { id, name: typeof config.name === "string" ? config.name : id, config };
    })
    .sort((a, b) => compare(a.id, b.id));
}
