// Checks whether the chosen model gets the cloud's tools. Many engines leave MCP tools out of a model's list. In that
// case, the model's general ability to call tools decides.

import { isRecord } from "@tidewell/base/values.ts";
import type { EngineClient } from "../../../engine/proxy/client.ts";
import {
  type CloudMcpFailure,
  type ExperimentalProviderTools,
  type PresentMissingSplit,
  type ProviderProjection,
  type SelectedModel,
  TIDEWELL_CLOUD_EXPECTED_TOOLS,
} from "../contracts.ts";
import { CLOUD_MCP_FAILURES } from "../failure-catalogue.ts";
import { failure, thrownOpencodeFailure } from "../failures.ts";
import { splitPresentMissing } from "./direct-probe.ts";
import { readEngine } from "./engine-reads.ts";

/**
 * Failures made here carry this stage, and `usableByModel` recognises them by it. Both must use
 * the same value.
 */
const STAGE = "provider_projection";
const TOOLS_PATH = "/experimental/tool";
/**
 * Lists the usable providers. "/provider" would list all existing ones, which takes megabytes and stops the engine for
 * seconds.
 */
const PROVIDERS_PATH = "/config/providers";

const CATALOG_UNREADABLE =
  "Experimental OpenCode tool projection did not enumerate MCP tools; provider catalog capability could not be read.";
const JUDGED_BY_CATALOG =
  "OpenCode experimental tool APIs do not enumerate MCP tools on this engine; using provider/model tool-call capability from /provider.";

/**
 * Asks for the model's own tool list first and accepts it only if it holds every expected tool.
 * Otherwise the provider catalog decides, even if the list could not be read at all. Problems are
 * returned in the projection, as `readEngine` turns failed calls into records.
 */
export async function readProviderProjection(
  opencode: EngineClient,
  providerModel: SelectedModel,
): Promise<ProviderProjection> {
  const read = await readEngine(opencode, STAGE, TOOLS_PATH, { ...providerModel });
  let problem = read.failure;
  // Starts with every tool missing, so a failed or unreadable list leads to the catalog without a
  // case of its own.
  let listed = splitPresentMissing([], TIDEWELL_CLOUD_EXPECTED_TOOLS);
  if (!read.failure) {
    const ids = toolIds(read.data);
    if (ids) listed = splitPresentMissing(ids, TIDEWELL_CLOUD_EXPECTED_TOOLS);
    else
      problem = thrownOpencodeFailure(
        STAGE,
        TOOLS_PATH,
        new Error("The engine's answer is no list of tools"),
      );
  }
  const { present, missing } = listed;
  // A partial list is not enough: with one of two tools listed, `missing` has length 1 and the
  // catalog is asked, while `present` keeps the one found.
  if (missing.length === 0) {
    return { checked: true, ...providerModel, source: "experimental_tool", present, missing };
  }
  return readProviderCapability(opencode, providerModel, listed, problem);
}

/**
 * The empty `missing` means "unknown" here, not "complete", so look at `checked` before reading
 * it.
 */
export function providerProjectionNotChecked(providerModel?: SelectedModel): ProviderProjection {
  return { checked: false, ...providerModel, present: [], missing: [] };
}

/** Whether the chosen model can use the cloud; null when none was chosen. */
export function usableByModel(
  projection: ProviderProjection,
  firstFailure: CloudMcpFailure | null,
): boolean | null {
  if (!projection.checked) return null;
  // Only a first failure of this stage counts against the model here. One from another stage
  // leaves the answer to the projection.
  if (firstFailure?.stage === STAGE) return false;
  // The missing tools must be ignored in this case: the catalog is asked only when some are
  // missing, so counting them would make every such model unusable.
  if (projection.source === "provider_capability") return projection.toolCalling === true;
  return projection.missing.length === 0;
}

export function experimentalProviderToolsFromProjection(
  projection: ProviderProjection,
): ExperimentalProviderTools {
  const { checked, provider, model, source, present, missing, limitation, error } = projection;
  // This source is set only for a complete list. A partial one therefore gives false, and an
  // unchecked projection gives null.
  const includesMcpTools = source === "experimental_tool";
  return {
    checked,
    provider,
    model,
    expected: [...TIDEWELL_CLOUD_EXPECTED_TOOLS],
    present,
    missing,
    includesMcpTools: checked ? includesMcpTools : null,
    limitation,
    error,
  };
}

/**
 * Judges the model by the catalog but passes on the split of the tool list unchanged, so the
 * report still shows which tools were not listed.
 */
async function readProviderCapability(
  opencode: EngineClient,
  providerModel: SelectedModel,
  { present, missing }: PresentMissingSplit,
  listProblem: CloudMcpFailure | undefined,
): Promise<ProviderProjection> {
  const read = await readEngine(opencode, STAGE, PROVIDERS_PATH);
  // A failed read is passed on as it is. It has the same `failure` field as an unreadable catalog,
  // so one check below handles both.
  const capability = read.failure ? read : modelCapability(read.data, providerModel);
  const common = { checked: true, ...providerModel, source: "provider_capability" } as const;
  if (capability.failure) {
    const { failure: problem } = capability;
    const limitation = CATALOG_UNREADABLE;
    return { ...common, limitation, present, missing, error: problem.details, failure: problem };
  }
  const { modelExists, toolCalling } = capability;
  const { modelMissing, modelWithoutTools } = CLOUD_MCP_FAILURES;
  const details = { ...providerModel, source: common.source, modelExists, toolCalling };
  // `error` keeps the problem of the tool list even for a usable model: a 404 there with
  // `toolcall: true` in the catalog gives an `error` but no `failure`. Spreading false adds no
  // key.
  return {
    ...common,
    limitation: JUDGED_BY_CATALOG,
    modelExists,
    toolCalling,
    present,
    missing,
    error: listProblem?.details,
    ...(toolCalling !== true && {
      failure: failure({ ...(modelExists ? modelWithoutTools : modelMissing), details }),
    }),
  };
}

type ModelCapability =
  { modelExists: boolean; toolCalling: boolean | null; failure?: never } | { failure: CloudMcpFailure };

/**
 * Keeps "not in the catalog" apart from "catalog not understood". With provider "dev" and model
 * "echo", an empty `providers` list gives `modelExists: false`, whereas a catalog without that
 * list gives a failure.
 */
function modelCapability(catalog: unknown, { provider, model }: SelectedModel): ModelCapability {
  const unreadable = {
    failure: thrownOpencodeFailure(STAGE, PROVIDERS_PATH, new Error("The provider catalog is unreadable")),
  };
  const absent = { modelExists: false, toolCalling: null };
  if (!isRecord(catalog) || !Array.isArray(catalog.providers)) return unreadable;
  const found = catalog.providers.filter(isRecord).find(({ id }) => id === provider);
  if (!found) return absent;
  if (!isRecord(found.models)) return unreadable;
  // Checks own keys only, so a model named like an inherited property, such as "constructor", is
  // not taken as found.
  if (!Object.hasOwn(found.models, model)) return absent;
  const entry = found.models[model];
  if (!isRecord(entry) || !isRecord(entry.capabilities)) return unreadable;
  // Anything but true, even an absent `toolcall`, counts as unable to call tools.
  return { modelExists: true, toolCalling: entry.capabilities.toolcall === true };
}

/** Returns the tools' ids, or undefined if the value is not a list of records. */
function toolIds(tools: unknown): string[] | undefined {
  // One element that is no record rejects the whole list, but an empty list passes and gives no
  // ids. A record whose id is not a string is merely left out.
  if (!Array.isArray(tools) || !tools.every(isRecord)) return undefined;
  return tools.map(({ id }) => id).filter((id) => typeof id === "string");
}
