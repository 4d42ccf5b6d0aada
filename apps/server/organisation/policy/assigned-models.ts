// Checks in the control plane's two catalogs whether the organisation has assigned a model to its member.
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { GATEWAY_PROVIDER_SOURCE } from "../providers/connection.ts";
import { TIDEWELL_PROVIDER_SOURCE } from "../providers/engine-entry.ts";

export interface ModelChoice {
  providerId: string;
  modelId: string;
}

/** Reads a path of the control plane. Returns null if the resource does not exist. */
type ReadCatalog = (path: string, allowNotFound: boolean) => Promise<unknown>;

/**
 * One entry in either catalog is enough, but the same entry must grant the model and belong to the
 * provider. A failed read rejects instead of returning false.
 */
export async function isAssignedModel(
  { providerId, modelId }: ModelChoice,
  orgId: string,
  read: ReadCatalog,
): Promise<boolean> {
  // Only the second catalog may be missing. It then reads as null and grants nothing.
  const [models, gateway] = await Promise.all([
    read("/v1/llm-providers?scope=usable", false),
    read("/v1/inference-providers?scope=usable", true),
  ]);
  // An entry that names no organisation passes, one that names another does not.
  const isGranted = (entry: JsonRecord) =>
    (entry.organizationId === undefined || entry.organizationId === orgId) &&
    Array.isArray(entry.models) &&
    entry.models.some((model) => isRecord(model) && model.id === modelId);
  return (
    entriesOf(models, "llmProviders").some((entry) => isGranted(entry) && isLlmProvider(entry, providerId)) ||
    (gateway !== null &&
      entriesOf(gateway, "inferenceProviders").some(
        (entry) => isGranted(entry) && isGatewayProvider(entry, providerId),
      ))
  );
}

function entriesOf(catalog: unknown, field: string): JsonRecord[] {
  const list = isRecord(catalog) ? catalog[field] : undefined;
  // Throws so that a malformed answer isn't mistaken for a model that is not assigned.
  if (!Array.isArray(list)) throw new Error(`The control plane's answer has no ${field}`);
  return list.filter(isRecord);
}

/**
 * An entry with the source `TIDEWELL_PROVIDER_SOURCE` is matched by the id `tidewell`, not by its
 * own. Others need their exact id, such as `lpr_1`.
 */
function isLlmProvider({ id, source }: JsonRecord, providerId: string): boolean {
  if (!/^(?:lpr_|tidewell$)/i.test(providerId)) return false;
  return providerId === (source === TIDEWELL_PROVIDER_SOURCE ? "tidewell" : id);
}

function isGatewayProvider({ id, source, status }: JsonRecord, providerId: string): boolean {
  return (
    providerId.startsWith("ipr_") &&
    providerId === id &&
    source === GATEWAY_PROVIDER_SOURCE &&
    status === "active"
  );
}
