// Reads the engine's answers about models and their providers.
import type { ModelChoice } from "./shapes.ts";
import { list, record, text, texts } from "./values.ts";

export interface Provider {
  id: string;
  name: string;
  /** The models. The one with which the provider would answer comes first. */
  models: { id: string; name: string }[];
  /** Environment variables from which the provider takes its key. */
  env: string[];
}

export interface ModelOffer {
  /** Providers that can be used. The one that the engine would take comes first. */
  providers: Provider[];
  /** The model that the engine's settings name. */
  configured: ModelChoice | undefined;
}

/** Id of the provider of the scripted model, which answers as long as the person has set up no real one. */
export const PLACEHOLDER_PROVIDER = "placeholder";

/**
 * Route of the providers that can be used. `/provider` lists all that exist: megabytes, during which the engine does
 * nothing else.
 */
export const USABLE_PROVIDERS = "/config/providers";

export function readOffer(usable: unknown, config: unknown): ModelOffer {
  const { provider: named, model, agent, default_agent } = record(config);
  const order = Object.keys(record(named));
  const placeOf = ({ id }: Provider) => (order.includes(id) ? order.indexOf(id) : order.length);
  const providers = readUsableProviders(usable).sort((one, other) => placeOf(one) - placeOf(other));
  const own = providers.filter(isReal);
  const ofAgent = record(record(agent)[text(default_agent)]).model;
  const [, providerID, modelID] = /^([^/]+)\/(.+)$/.exec(text(ofAgent) || text(model)) ?? [];
  return {
    providers: own.length > 0 ? own : providers,
    configured: providerID && modelID ? { providerID, modelID } : undefined,
  };
}

export function readUsableProviders(answer: unknown): Provider[] {
  const { providers, default: usual } = record(answer);
  return readProviders(providers, usual).filter(({ models }) => models.length > 0);
}

/** Reads the answer of `/provider`. */
export function readCatalogue(answer: unknown): Provider[] {
  return readProviders(record(answer).all, {}).filter(isReal);
}

export function isReal({ id }: Provider): boolean {
  return id !== PLACEHOLDER_PROVIDER;
}

function readProviders(providers: unknown, usual: unknown): Provider[] {
  return list(providers)
    .map(record)
    .map(({ id, name, models, env }) => ({
      id: text(id),
      name: text(name) || text(id),
      models: readModels(models, text(record(usual)[text(id)])),
      env: texts(env),
    }));
}

/** Reads the models, those that can work as an agent first. The engine's usual one may be for speech or pictures. */
function readModels(models: unknown, usual: string): Provider["models"] {
  const rankOf = ([id, model]: [string, unknown]) =>
    record(record(model).capabilities).toolcall === false ? 2 : Number(id !== usual);
  return Object.entries(record(models))
    .sort((one, other) => rankOf(one) - rankOf(other))
    .map(([id, model]) => ({ id, name: text(record(model).name) || id }));
}
