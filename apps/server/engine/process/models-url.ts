// Finds the catalog of models and providers for the engine.

import { withDeadline } from "@tidewell/base/deadline.ts";
import { envText } from "@tidewell/base/env.ts";
import { loopbackFetch } from "@tidewell/base/transports.ts";
import { buildSettings } from "@tidewell/types";

/** The address of a catalog that a developer runs on this computer. */
export const LOCAL_MODELS_URL = "http://127.0.0.1:8791/models";

const PROBE_TIMEOUT_MS = 1000;

export interface ModelsUrlOptions {
  env?: NodeJS.ProcessEnv;
  fetchModels?: (url: string, init: { signal: AbortSignal }) => Promise<Response>;
}

/**
 * Decides in a fixed order. A non-blank OPENCODE_MODELS_URL wins, even in developer mode, and is
 * used unprobed. After that only the exact value "1" leads to a probe: "true" gets the address
 * from the settings without a request.
 */
export async function resolveOpencodeModelsUrl(options: ModelsUrlOptions = {}): Promise<string> {
  const { env = process.env, fetchModels = loopbackFetch } = options;
  const explicit = envText("OPENCODE_MODELS_URL", env);
  if (explicit) return explicit;
  if (env.TIDEWELL_DEV_MODE !== "1") return buildSettings().modelsUrl;
  return (await localCatalogAnswers(fetchModels)) ? LOCAL_MODELS_URL : buildSettings().modelsUrl;
}

async function localCatalogAnswers(
  fetchModels: NonNullable<ModelsUrlOptions["fetchModels"]>,
): Promise<boolean> {
  try {
    const url = `${LOCAL_MODELS_URL}/api.json`;
    const response = await withDeadline(PROBE_TIMEOUT_MS, (signal) => fetchModels(url, { signal }));
    // The status alone decides, so drop the body unread. The cancellation isn't awaited, and its
    // failure must not surface as an unhandled rejection.
    response.body?.cancel().catch(() => {});
    return response.ok;
  } catch {
    // A refused connection and a passed deadline both mean that no local catalog runs.
    return false;
  }
}
