// Cloud models store their "Fast" choice as one compact marker. The first-generation engine does not know
// it and gets the variants written out.
import { isRecord, type JsonRecord } from "../../platform/base/util.ts";

const CATALOG_FAST_VARIANT = "__tidewell_catalog_fast_v1";

/** The id of the Fast variant for a reasoning effort, or for the model's own default. */
export function fastVariantId(effort?: string): string {
  return effort ? `${effort}-fast` : "fast";
}

/** A new map; models without the marker come back unchanged. */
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
  const { [CATALOG_FAST_VARIANT]: marker, ...others } = model.variants;
  if (!isRecord(marker) || marker.disabled !== true || !marker.tidewellNativeFast) return model;
  if (!Array.isArray(marker.reasoningEfforts)) return model;
  const efforts = marker.reasoningEfforts.filter((effort) => typeof effort === "string");
  const variants = Object.fromEntries([
    ...efforts.map((effort) => [effort, { reasoningEffort: effort }]),
    ...efforts.map((effort) => [fastVariantId(effort), { reasoningEffort: effort, serviceTier: "priority" }]),
    [fastVariantId(), { serviceTier: "priority" }],
  ]);
  return { ...model, variants: { ...variants, ...others } };
}

function mapValues<From, To>(record: Record<string, From>, change: (value: From) => To): Record<string, To> {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));
}
