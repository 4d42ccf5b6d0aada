// What tests written in TypeScript see of the quiet engine.
import type { ModelRequest } from "../scripted-model/model.mjs";

export interface RealEngine {
  /** For the environment of an engine, or of what starts one. It needs a home of its own beside this. */
  env: Record<string, string>;
  /** The `baseURL` of the scripted model, for further providers. */
  modelUrl: string;
  /** All that the model was sent, first one first. */
  requests: ModelRequest[];
  /** Ends the model. */
  close(): void;
}

export interface RealEngineOptions {
  /** Ids of providers that the test sets up. Apart from the scripted model's, the engine uses no others. */
  providers?: string[];
  /** Whether the engine knows its built-in providers. By default, only if `providers` names any. */
  hasCatalogue?: boolean;
}

export const QUIET: Record<string, string>;

export function prepareRealEngine(options?: RealEngineOptions): Promise<RealEngine>;
