// Writes out the "Fast" variants of cloud models for the engines. The models store them as one compact marker, which
// the engines don't know.
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";

const CATALOG_FAST_VARIANT = "__tidewell_catalog_fast_v1";

/** The engine's package whose service has the faster tier. */
const FAST_PACKAGE = "@ai-sdk/openai";

/** Returns the marker for a model of the catalog, or undefined if the model has no "Fast" variants. */
export function catalogFastVariants(model: JsonRecord, npm: unknown): JsonRecord | undefined {
  const reasoningEfforts = listedEfforts(model.reasoning_options);
  if (npm !== FAST_PACKAGE || !reasoningEfforts || !hasFastTier(model.experimental)) return undefined;
  return { [CATALOG_FAST_VARIANT]: { disabled: true, tidewellNativeFast: 1, reasoningEfforts } };
}

function listedEfforts(options: unknown): string[] | undefined {
  const effort = Array.isArray(options) && options.find((one) => isRecord(one) && one.type === "effort");
  if (!effort || !Array.isArray(effort.values)) return undefined;
  return effort.values.filter((value: unknown) => typeof value === "string");
}

/** Whether a request of the model's fast mode uses the faster tier, as far as the catalog tells. */
function hasFastTier(experimental: unknown): boolean {
  const modes = ensurePlainObject(ensurePlainObject(experimental).modes);
  const provider = ensurePlainObject(ensurePlainObject(modes.fast).provider);
  return ensurePlainObject(provider.body).service_tier === "priority";
}

/** The id of the Fast variant for a reasoning effort, or for the model's own default. */
export function fastVariantId(effort?: string): string {
  return effort ? `${effort}-fast` : "fast";
}

/** Returns a new map. Models without the marker are unchanged. */
export function materializeLegacyFastProviders(
  providers: Record<string, JsonRecord>,
): Record<string, JsonRecord> {
  return mapValues(providers, (provider) => {
    if (!isRecord(provider.models)) return provider;
    return { ...provider, models: mapValues(provider.models, writeOutVariants) };
  });
}

function writeOutVariants(model: unknown): unknown {
  if (!isRecord(model) || !isRecord(model.variants)) return model;
  return { ...model, variants: writtenOutVariants(model.variants) };
}

/** Writes out the variants of one model. */
export function writtenOutVariants(variants: JsonRecord): JsonRecord {
  const { [CATALOG_FAST_VARIANT]: marker, ...others } = variants;
  if (!isRecord(marker) || marker.disabled !== true || !marker.tidewellNativeFast) return variants;
  if (!Array.isArray(marker.reasoningEfforts)) return variants;
  const efforts = marker.reasoningEfforts.filter((effort) => typeof effort === "string");
  const writtenOut = Object.fromEntries([
    ...efforts.map((effort) => [effort, { reasoningEffort: effort }]),
    ...efforts.map((effort) => [fastVariantId(effort), { reasoningEffort: effort, serviceTier: "priority" }]),
    [fastVariantId(), { serviceTier: "priority" }],
  ]);
  return { ...writtenOut, ...others };
}

function mapValues<From, To>(record: Record<string, From>, change: (value: From) => To): Record<string, To> {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));
}
