// Fetches the organisation's model providers from the control plane. One failed request fails all, as a partial list
// would take providers away.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { externalFetch, isWebPage, type Transport } from "@tidewell/base/transports.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import {
  parseInferenceProviderConnection,
  parseInferenceProviderList,
  parseProviderConnection,
  parseProviderList,
} from "./answers.ts";
import type { InferenceProvider, ProviderConnection, ProviderInventory } from "./connection.ts";
import { type OrvikSession, orvikHeaders } from "./session.ts";

/** The limit for each request, including the answer's body. */
const REQUEST_TIMEOUT_MS = 8000;
const MAX_ANSWER_BYTES = 64 * 1024 * 1024;

const GATEWAY_PATH = "/v1/inference-providers";
/** The statuses with which a control plane without a gateway answers. */
const UNAVAILABLE = [404, 405, 501];
const SELECTION_CODES: unknown[] = ["gateway_selection_required", "credential_set_required"];

export interface OrvikAccess {
  session: OrvikSession;
  signal: AbortSignal;
  fetchImpl?: Transport;
}

export async function fetchProviders(access: OrvikAccess): Promise<ProviderInventory> {
  const [llmProviders, inferenceProviders] = await Promise.all([
    fetchLlmProviders(access),
    fetchInferenceProviders(access),
  ]);
  return { llmProviders, ...(inferenceProviders && { inferenceProviders }) };
}

/** Reads a path. With `allowUnavailableResource`, returns undefined if the resource is missing. */
export async function requestJson(
  { session, signal, fetchImpl = externalFetch }: OrvikAccess,
  path: string,
  { allowUnavailableResource = false } = {},
): Promise<unknown> {
  const response = await fetchImpl(`${session.baseUrl}${path}`, {
    headers: orvikHeaders(session),
    redirect: "error",
    signal: deadlineSignal(REQUEST_TIMEOUT_MS, signal),
  }).catch(requestFailed);
  const { ok, status } = response;
  if (ok) return readJson(response);
  if (status === 409 && path.startsWith(`${GATEWAY_PATH}/`)) await refuseOpenSelection(response);
  else response.body?.cancel().catch(() => {});
  if (allowUnavailableResource && UNAVAILABLE.includes(status)) return undefined;
  // Report a failed request: this refusal comes from a server on the way, not from the organisation.
  if (isWebPage(response) && (status === 401 || status === 403)) {
    requestFailed(new Error("A web page answers"));
  }
  throw new Error(`orvik_request_failed_${status}`);
}

async function fetchLlmProviders(access: OrvikAccess): Promise<ProviderConnection[]> {
  const listed = parseProviderList(await requestJson(access, "/v1/llm-providers"));
  if (!listed) throw new Error("orvik_llm_provider_list_invalid_response");
  return Promise.all(
    listed.map(async (provider) => {
      const answer = await requestJson(
        access,
        `/v1/llm-providers/${encodeURIComponent(provider.id)}/connect`,
      );
      const connection = parseProviderConnection(answer, provider);
      if (connection) return connection;
      throw new Error(`orvik_llm_provider_connect_invalid_response_${provider.id}`);
    }),
  );
}

async function fetchInferenceProviders(access: OrvikAccess): Promise<ProviderConnection[] | undefined> {
  const options = { allowUnavailableResource: true };
  const answer = await requestJson(access, `${GATEWAY_PATH}?scope=usable`, options);
  if (answer === undefined) return undefined;
  const listed = parseInferenceProviderList(answer);
  if (!listed) throw new Error("orvik_inference_provider_list_invalid_response");
  return Promise.all(listed.map((provider) => connectInferenceProvider(access, provider)));
}

async function connectInferenceProvider(
  access: OrvikAccess,
  provider: InferenceProvider,
): Promise<ProviderConnection> {
  const { id, models } = provider;
  // Don't ask for a credential if the provider has no usable model.
  if (models.length === 0) return { ...provider, declaredEnvNames: [] };
  const answer = await requestJson(access, `${GATEWAY_PATH}/${encodeURIComponent(id)}/connect`);
  const connection = parseInferenceProviderConnection(answer, provider);
  if (!connection) throw new Error(`orvik_inference_provider_connect_invalid_response_${id}`);
  if (connection === "unscoped") throw new Error(`orvik_inference_provider_unscoped_credentials_${id}`);
  return connection;
}

function requestFailed(error: unknown): never {
  const reason = errorMessage(error);
  throw new Error(reason ? `orvik_request_failed: ${reason}` : "orvik_request_failed", { cause: error });
}

async function readJson(response: Response): Promise<unknown> {
  try {
    const body = await readBoundedBody(response.body, MAX_ANSWER_BYTES);
    return JSON.parse(new TextDecoder().decode(body));
  } catch {
    // Leave out the parser's message, which quotes the text with its keys.
    throw new Error("orvik_request_invalid_json");
  }
}

/** Throws if the member has to choose between several credentials. Other answers are left to the caller. */
async function refuseOpenSelection(response: Response): Promise<void> {
  const { error } = ensurePlainObject(await readJson(response).catch(() => undefined));
  const code = typeof error === "string" ? error : ensurePlainObject(error).code;
  if (!SELECTION_CODES.includes(code)) return;
  throw new ApiError(
    409,
    "gateway_selection_required",
    "Choose a model group and credential set in the model picker, or select the named credential set's Connect row in AI Providers.",
  );
}
