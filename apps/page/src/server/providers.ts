// Reads the engine's answers about models and their providers.
import type { ModelChoice } from "./shapes.ts";
import { type JsonRecord, list, number, record, text, texts } from "./values.ts";

export interface Provider {
  id: string;
  name: string;
  /** The models. The one that answers as long as the person has chosen none comes first. */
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

/**
 * Reads the models, the one that is to answer first. That is the engine's usual one, if it can work as an agent: the
 * engine chooses by names alone, and may name one for speech or pictures. Else it is the newest, and of many rather one
 * that its maker keeps up to date.
 */
function readModels(models: unknown, usual: string): Provider["models"] {
  const all = record(models);
  const usualOne = record(all[usual]);
  // The usual one may be another model's slow and costly mode, such as "Pro".
  const plain = isListed(usualOne) ? text(record(usualOne.api).id) : usual;
  const first = Object.hasOwn(all, plain) ? plain : usual;
  /** Returns a text that is greater for the better of two models. The first differing letter decides. */
  const meritOf = ([id, value]: [string, unknown]) => {
    const model = record(value);
    const isDear = number(record(model.cost).output) > DEAR;
    const merits = [canWork(model), id === first, !isDear, id.endsWith("-latest")];
    return merits.map(Number).join("") + text(model.release_date);
  };
  return Object.entries(all)
    .sort((one, other) => meritOf(other).localeCompare(meritOf(one)))
    .map(([id, model]) => ({ id, name: text(record(model).name) || id }));
}

/** A model whose answers cost more than this is left to the person's choice. In dollars for a million tokens. */
const DEAR = 15;
/** The longest answer for which the engine keeps room, in tokens. */
const LONGEST_ANSWER = 32_000;
/** What the agent's instructions and tools take, and a short conversation. */
const LEAST_ROOM = 20_000;

/** Whether a model can call tools, isn't made for pictures, and has room for more than its answer. */
function canWork(model: JsonRecord): boolean {
  const { toolcall, output: made } = record(model.capabilities);
  if (toolcall === false || record(made).image === true) return false;
  const { context, output } = record(model.limit);
  const room = number(context) - Math.min(number(output), LONGEST_ANSWER);
  // An organisation's models may have no limits.
  return !isListed(model) || number(context) === 0 || room >= LEAST_ROOM;
}

/** Whether a model is from the engine's catalogue. Those that people add themselves have no date, and are as they want. */
const isListed = ({ release_date }: JsonRecord) => text(release_date) !== "";
