// Makes the engine's configuration entry for one of the organisation's providers. It contains no credential.

import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { catalogFastVariants } from "../../engine/configuration/fast-variants.ts";
import {
  type ProviderConnection,
  type ProviderModel,
  readProviderEnvNames,
  readStringList,
} from "./connection.ts";

/** The source of the product's own model service. */
export const TIDEWELL_PROVIDER_SOURCE = "tidewell";

/** The settings of a model that the engine understands. */
const MODEL_KEYS = [
  "family",
  "release_date",
  "attachment",
  "reasoning",
  "temperature",
  "tool_call",
  "interleaved",
  "cost",
  "limit",
  "modalities",
  "status",
  "options",
  "headers",
  "provider",
  "variants",
];

/** Compares ids in the same order on every system, whatever its language is. */
export const { compare: compareIds } = new Intl.Collator("en");

export function buildProviderConfig(connection: ProviderConnection): JsonRecord {
  const { providerId: id, name, source, providerConfig, models } = connection;
  const npm = nonBlank(providerConfig.npm);
  const api = nonBlank(providerConfig.api);
  const whitelist = readStringList(providerConfig.whitelist);
  const blacklist = readStringList(providerConfig.blacklist);
  return {
    id,
    name,
    env: readProviderEnvNames(providerConfig),
    ...((models.length > 0 || source !== TIDEWELL_PROVIDER_SOURCE) && {
      models: buildModels(models, providerConfig.npm),
    }),
    ...(npm && { npm }),
    ...(api && { api }),
    ...(isRecord(providerConfig.options) && { options: providerConfig.options }),
    ...(whitelist.length > 0 && { whitelist }),
    ...(blacklist.length > 0 && { blacklist }),
  };
}

export function buildModelConfig(model: ProviderModel, npm: unknown): JsonRecord {
  const { id, config } = model;
  const known = MODEL_KEYS.filter((key) => Object.hasOwn(config, key)).map((key) => [key, config[key]]);
  const variants = catalogFastVariants(config, npm);
  return { id, name: displayName(model), ...Object.fromEntries(known), ...(variants && { variants }) };
}

function buildModels(models: readonly ProviderModel[], npm: unknown): JsonRecord {
  const sorted = [...models].sort((a, b) => compareIds(a.id, b.id));
  return Object.fromEntries(sorted.map((model) => [model.id, buildModelConfig(model, npm)]));
}

/** Returns the model's name without the group and credential set, which older control planes append. */
function displayName({ name, modelGroupName, credentialSetName }: ProviderModel): string {
  if (!modelGroupName || !credentialSetName) return name;
  const label = ` (${modelGroupName} / ${credentialSetName})`;
  return name.endsWith(label) ? name.slice(0, -label.length) : name;
}
