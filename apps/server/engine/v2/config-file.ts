// Writes the only configuration file of the second-generation engine. The engine watches the file, and it is always
// written whole.
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { writtenOutVariants } from "../configuration/fast-variants.ts";
import type { EngineV2Model, EngineV2ProviderSpec } from "./providers.ts";
import { gatewayBase } from "./quota.ts";

/**
 * Written into the document as its $schema value. Nothing in this module reads it back.
 */
const CONFIG_SCHEMA_URL = "https://opencode.example/config.json";
const DEFAULT_PACKAGE = "@opencode-ai/ai/providers/openai-compatible";
/**
 * Stands in only when a model's limit is not a record. The two are not merged, so a limit that has
 * just a context is written without an output.
 */
const DEFAULT_LIMIT = { context: 128_000, output: 8192 };

export interface EngineV2PermissionRule {
  action: string;
  resource: string;
  effect: string;
}

/**
 * Asked anew at each write. Undefined leaves the permissions key out of the file, while an empty
 * list is written as an empty list.
 */
export type EngineV2PermissionSource = () => Promise<EngineV2PermissionRule[] | undefined>;

export interface EngineV2ConfigInput {
  providers: readonly EngineV2ProviderSpec[];
  /** The folder of the plugin that explains the gateway's usage-limit answers. */
  gatewayQuotaPluginDirectory?: string;
  permissions?: EngineV2PermissionRule[];
  skills: readonly string[];
}

/** Holds the engine's present configuration, and writes its file. */
export class EngineV2ConfigFile {
  readonly #path: string;
  readonly #pluginDirectory: string;
  readonly #permissions: EngineV2PermissionSource | undefined;
  readonly #writes = new KeyedChain();
  /**
   * Keyed by id, so a provider that is injected again replaces its former entry instead of
   * standing beside it.
   */
  #providers = new Map<string, EngineV2ProviderSpec>();
  #skills: string[] = [];

  constructor(configDirectory: string, pluginDirectory: string, permissions?: EngineV2PermissionSource) {
    this.#path = join(configDirectory, "opencode.json");
    this.#pluginDirectory = pluginDirectory;
    this.#permissions = permissions;
  }

  /**
   * The map changes at once, before the write has its turn. If the write fails, the provider stays
   * in memory and goes out with the next one.
   */
  injectProvider(spec: EngineV2ProviderSpec): Promise<void> {
    this.#providers.set(spec.id, spec);
    return this.write();
  }

  /**
   * Replaces the whole set: a provider that was injected earlier and is not among the specs
   * disappears from the file.
   */
  setProviders(specs: readonly EngineV2ProviderSpec[]): Promise<void> {
    this.#providers = new Map(specs.map((spec) => [spec.id, spec]));
    return this.write();
  }

  setSkills(directories: readonly string[]): Promise<void> {
    this.#skills = [...directories];
    return this.write();
  }

  /**
   * Writes the file. Each write uses the configuration of the moment when it begins, so the last one always holds
   * everything.
   */
  write(): Promise<void> {
    return this.#writes.run(this.#path, async () => {
      // The permissions are awaited before the providers and skills are read, because the members
      // are evaluated in order. A provider that is set during that wait is therefore already in
      // this file.
      const document = renderOpencodeV2Config({
        permissions: await this.#permissions?.(),
        providers: [...this.#providers.values()],
        gatewayQuotaPluginDirectory: this.#pluginDirectory,
        skills: this.#skills,
      });
      // The provider settings contain API keys, so only the owner may read the file.
      await writeFileAtomic(this.#path, jsonFileText(document), { mode: 0o600 });
    });
  }
}

/**
 * Builds the document without touching the disk. Optional parts are spread in, so an absent value
 * or an empty skills list leaves no key behind.
 */
export function renderOpencodeV2Config(input: EngineV2ConfigInput): JsonRecord {
  const { providers, gatewayQuotaPluginDirectory, permissions, skills } = input;
  return {
    $schema: CONFIG_SCHEMA_URL,
    providers: Object.fromEntries(providers.map((provider) => [provider.id, providerEntry(provider)])),
    ...(gatewayQuotaPluginDirectory && gatewayPlugins(providers, gatewayQuotaPluginDirectory)),
    ...(permissions && { permissions }),
    ...(skills.length > 0 && { skills: [...skills] }),
  };
}

/**
 * Converts a model's variants into this engine's list. Disabled variants are left out, as they would come back as
 * enabled ones.
 */
export function nativeModelVariants(variants: JsonRecord): JsonRecord[] {
  return Object.entries(writtenOutVariants(variants)).flatMap(([id, variant]) => {
    if (!isRecord(variant) || variant.disabled === true) return [];
    // Takes the flag out even when it is false, so that it does not end up among the provider
    // options. A variant high with { effort: "high", disabled: false } becomes { id: "high",
    // settings: { providerOptions: { effort: "high" } } }.
    const { disabled: _disabled, ...providerOptions } = variant;
    return [{ id, settings: { providerOptions } }];
  });
}

/**
 * The later members of settings win over equal keys in the provider's own settings. An empty
 * baseUrl leaves a baseURL from there in place, but apiKey replaces it even when undefined. The
 * name inside settings is the id, the outer one is the provider's name.
 */
function providerEntry(provider: EngineV2ProviderSpec): JsonRecord {
  const { id, name, settings, baseUrl, apiKey, headers, models } = provider;
  return {
    name,
    package: provider.package ?? DEFAULT_PACKAGE,
    settings: { ...settings, ...(baseUrl && { baseURL: baseUrl }), apiKey, name: id },
    headers,
    models: Object.fromEntries(models.map((model) => [model.id, modelEntry(model)])),
  };
}

/**
 * Takes over only config values of the expected type. A model without a config still gets tools,
 * text in both directions and the default limit.
 */
function modelEntry({ name, config = {} }: EngineV2Model): JsonRecord {
  const { id, limit, family, options, variants, headers, status } = config;
  return {
    name,
    ...(typeof id === "string" && { modelID: id }),
    capabilities: capabilities(config),
    limit: isRecord(limit) ? limit : DEFAULT_LIMIT,
    ...(typeof family === "string" && { family }),
    ...(isRecord(options) && { settings: options }),
    ...(isRecord(variants) && { variants: nativeModelVariants(variants) }),
    ...(isRecord(headers) && { headers }),
    ...(status === "deprecated" && { disabled: true }),
  };
}

function capabilities({ tool_call: tools, modalities, reasoning }: JsonRecord): JsonRecord {
  const { input = ["text"], output = ["text"] } = ensurePlainObject(modalities);
  // The set keeps reasoning from appearing twice: ["text"] becomes ["text", "reasoning"], and
  // ["text", "reasoning"] stays as it is. An output that is no list counts as ["text"].
  const reasoningOutput = () => [...new Set([...(Array.isArray(output) ? output : ["text"]), "reasoning"])];
  return {
    tools: typeof tools === "boolean" ? tools : true,
    input,
    output: reasoning === true ? reasoningOutput() : output,
  };
}

function gatewayPlugins(providers: readonly EngineV2ProviderSpec[], directory: string): JsonRecord {
  // Keeps only the providers for which gatewayBase finds a base, as pairs of id and address.
  const bases = providers.flatMap(({ id, baseUrl }) => {
    const base = gatewayBase(id, baseUrl);
    return base ? [[id, base.href]] : [];
  });
  // Without a gateway the caller spreads an empty object, so the document has no plugins key.
  if (bases.length === 0) return {};
  const options = { providers: Object.fromEntries(bases) };
  return { plugins: [{ package: pathToFileURL(directory).href, options }] };
}
