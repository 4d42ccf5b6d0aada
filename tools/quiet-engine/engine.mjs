// Prepares the real engine with the scripted model, so that it looks nothing up and reaches only this computer. For
// tests and measurements. Its agent really runs commands.
import { delimiter, dirname } from "node:path";
import { fileURLToPath } from "node:url";
import { pinnedEngine, pinnedSearchProgram } from "../../scripts/pinned-programs.mjs";
import { PROVIDER, startScriptedModel } from "../scripted-model/model.mjs";

/** Variables that switch off the engine's own downloads. Any remaining request ends at a closed port. */
export const QUIET = {
  npm_config_offline: "true",
  OPENCODE_DISABLE_MODELS_FETCH: "1",
  HTTP_PROXY: "http://127.0.0.1:9",
  HTTPS_PROXY: "http://127.0.0.1:9",
  NO_PROXY: "127.0.0.1,localhost",
};

/** An empty catalogue of providers. Reading the full one takes most of the engine's time for a folder or a reload. */
const NO_CATALOGUE = { OPENCODE_MODELS_PATH: fileURLToPath(new URL("no-catalogue.json", import.meta.url)) };

export async function prepareRealEngine({ providers = [], hasCatalogue = providers.length > 0 } = {}) {
  const [engine, rg] = [pinnedEngine(), pinnedSearchProgram()];
  if (!engine || !rg) throw new Error("The dependencies hold no engine for this system");
  const requests = [];
  const model = await startScriptedModel({ onRequest: (request) => requests.push(request) });
  const config = { enabled_providers: [PROVIDER, ...providers], provider: { [PROVIDER]: model.provider } };
  const env = {
    ...QUIET,
    ...(!hasCatalogue && NO_CATALOGUE),
    PATH: [process.env.PATH, dirname(rg)].join(delimiter),
    TIDEWELL_OPENCODE_BIN: engine,
    OPENCODE_CONFIG_CONTENT: JSON.stringify(config),
  };
  return { env, modelUrl: model.url, requests, close: model.close };
}
