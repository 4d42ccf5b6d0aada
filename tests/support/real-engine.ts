// The engine that people run, with the scripted model, and quiet: it looks nothing up and reaches only this computer.
// Its agent really runs commands. A start with a first turn costs some seconds, a further conversation next to nothing.
import { delimiter, dirname } from "node:path";
import { onTestFinished } from "vitest";
import { pinnedEngine, pinnedSearchProgram } from "../../scripts/pinned-programs.mjs";
import { type ModelRequest, PROVIDER, startScriptedModel } from "../../tools/scripted-model/model.mjs";

export interface RealEngine {
  /** For the `env` of `startProgram` and `startDesktop`, which give it a home of its own. */
  env: Record<string, string>;
  /** The `baseURL` of the scripted model, for further providers. */
  modelUrl: string;
  /** All that the model was sent, first one first. */
  requests: ModelRequest[];
}

/** What an engine would fetch by itself is switched off; whatever is left ends at a closed port. */
export const QUIET = {
  npm_config_offline: "true",
  OPENCODE_DISABLE_MODELS_FETCH: "1",
  HTTP_PROXY: "http://127.0.0.1:9",
  HTTPS_PROXY: "http://127.0.0.1:9",
  NO_PROXY: "127.0.0.1,localhost",
};

/** `providers` names those that a test brings itself: no others can be used. */
export async function useRealEngine({ providers = [] }: { providers?: string[] } = {}): Promise<RealEngine> {
  const [engine, rg] = [pinnedEngine(), pinnedSearchProgram()];
  if (!engine || !rg) throw new Error("The dependencies hold no engine for this system");
  const requests: ModelRequest[] = [];
  const model = await startScriptedModel({ onRequest: (request) => requests.push(request) });
  onTestFinished(model.close);
  const config = { enabled_providers: [PROVIDER, ...providers], provider: { [PROVIDER]: model.provider } };
  const env = {
    ...QUIET,
    PATH: [process.env.PATH, dirname(rg)].join(delimiter),
    TIDEWELL_OPENCODE_BIN: engine,
    OPENCODE_CONFIG_CONTENT: JSON.stringify(config),
  };
  return { env, modelUrl: model.url, requests };
}
