// Decides which model answers. Each message names the model that the button shows, as the engine alone would take any.
import type { EngineClient } from "../server/client.ts";
import { isReal, type ModelOffer, PLACEHOLDER_PROVIDER, type Provider } from "../server/providers.ts";
import type { ModelChoice } from "../server/shapes.ts";
import { list, record, text } from "../server/values.ts";
import { pause } from "./arrival.ts";
import { LAST_MODEL, type Memory, modelOf, recallJson } from "./memory.ts";
import { isOfOrganisation } from "./provider-names.ts";
import type { State, Store } from "./state.ts";

/**
 * Longest wait for the engine's models. An engine that takes over from another, often with other models, prepares its
 * folder first. Until then it takes no message either.
 */
const LOOK_LIMIT_MS = 20_000;
/** Longest time for which an organisation's cloud that is away may delay a message. */
const ASKING_LIMIT_MS = 3_000;
const CHANGE_PAUSE_MS = 250;
const NONE = 'There is no model yet. Enter the key of a provider under "Models" in the settings.';
const GONE = "The model chosen before is gone. Choose another one below the message field.";

export interface NamedModel extends ModelChoice {
  name: string;
}

interface Needs {
  store: Store;
  memory: Memory;
  /** Returns the engine of the workspace on screen. */
  engine(): Pick<EngineClient, "models" | "areModelsChanging"> | undefined;
}

export class Models {
  readonly #needs: Needs;
  #lastRead = 0;
  /** What the engine of each computer offered last. All its workspaces have the same keys and providers. */
  readonly #known = new Map<string | undefined, ModelOffer>();
  /** The workspace that was entered last. */
  #entered = "";
  /** Whether the engine of that workspace has told its models. They stay the same until it begins anew. */
  #hasTold = false;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /**
   * Call this when a workspace is ready, and again when its engine has begun anew. A person who has only turned to
   * another workspace is shown the last known models, as an engine works for seconds on its first answer in a folder.
   * `current` asks the engine before the person relies on them.
   */
  async enter(): Promise<void> {
    const { workspaceId } = this.#needs.store.get();
    const hasTurned = workspaceId !== this.#entered;
    this.#entered = workspaceId;
    this.#hasTold = false;
    const models = hasTurned ? this.#known.get(this.#computer()) : undefined;
    // Ask at once if no model was known: the page says in large letters that there is none, so it must be true.
    if (models && !lacksModel({ models })) this.#needs.store.set({ models });
    else await this.read();
  }

  /** Returns what the engine offers now. Call this when the person is about to rely on the name of the model. */
  async current(): Promise<ModelOffer | undefined> {
    return this.#hasTold ? this.#needs.store.get().models : this.read();
  }

  /**
   * Asks the engine for its models. Call this when keys, settings or the organisation's models may have changed. If the
   * engine doesn't answer, the known models stay.
   */
  async read(): Promise<ModelOffer | undefined> {
    const { store, engine } = this.#needs;
    const { workspaceId } = store.get();
    const turn = ++this.#lastRead;
    const models = await engine()
      ?.models()
      .catch(() => undefined);
    if (models && turn === this.#lastRead && workspaceId === store.get().workspaceId) {
      const { notice } = store.get();
      const isAnswered = models.providers.length > 0 && notice?.text === NONE;
      store.set({ models, ...(isAnswered && { notice: undefined }) });
      this.#known.set(this.#computer(), models);
      this.#hasTold = true;
    }
    return models;
  }

  /**
   * Returns the model chosen in this conversation, else the one that has answered in it, else the latest choice on its
   * computer.
   */
  wanted(draft: string): ModelChoice | undefined {
    const { conversations, conversationId, messages } = this.#needs.store.get();
    const open = conversations.find(({ id }) => id === conversationId);
    const used = messages.findLast(({ model }) => model)?.model ?? open?.model;
    return this.#recall(modelOf(draft)) ?? used ?? this.#recall(this.#latest());
  }

  choose(draft: string, model: ModelChoice): void {
    for (const name of [modelOf(draft), this.#latest()]) this.#keep(name, model);
  }

  /** Keeps the conversation's model when a command names another one, which holds for that command alone. */
  holdBeyondCommand(draft: string, model: ModelChoice): void {
    if (!this.#recall(modelOf(draft))) this.#keep(modelOf(draft), model);
  }

  /**
   * Returns the model for a message. `notice` tells the person if it takes the place of another. Fails if no model may
   * answer.
   */
  async forMessage(
    draft: string,
    wanted: ModelChoice | undefined,
  ): Promise<{ model: ModelChoice | undefined; notice?: string }> {
    const latest = this.#latest();
    // Wait for changes first: until then, the engine offers models that the organisation has withdrawn.
    const mayChange = wanted !== undefined && isOfOrganisation(wanted.providerID);
    if (mayChange) await this.#awaitChange(ASKING_LIMIT_MS);
    const known = this.#needs.store.get().models;
    const look = async () => {
      const giveUp = new Promise<undefined>((resolve) => setTimeout(resolve, LOOK_LIMIT_MS));
      return (await Promise.race([mayChange ? this.read() : this.current(), giveUp])) ?? known;
    };
    let offer = await look();
    // A new sign-in removes the models of the one before and brings them again, so look once more.
    const isAway = mayChange && offer && !offers(offer, wanted);
    if (isAway && (await this.#awaitChange(LOOK_LIMIT_MS))) offer = await look();
    if (!offer) return { model: wanted };
    const found = answeringModel(offer, wanted);
    if (!found) throw new Error(lackText(offer, wanted));
    const model = { providerID: found.providerID, modelID: found.modelID };
    const expected = wanted ?? (known && answeringModel(known, undefined));
    if (!expected || isSame(model, expected)) return { model };
    this.#keep(modelOf(draft), model);
    if (isSame(expected, this.#recall(latest))) this.#keep(latest, model);
    return { model, notice: `${found.name} answers now; you can choose another model below.` };
  }

  /**
   * Waits for a change of models, and returns whether there was one. `askingLimitMs` limits the wait for an
   * organisation that has yet to say whether anything changes.
   */
  async #awaitChange(askingLimitMs: number): Promise<boolean> {
    const start = performance.now();
    const look = async () => {
      const engine = this.#needs.engine();
      return engine ? engine.areModelsChanging().catch(() => "no") : "no";
    };
    let hasWaited = false;
    for (let answer = await look(); answer !== "no"; answer = await look()) {
      const limitMs = answer === "yes" ? LOOK_LIMIT_MS : askingLimitMs;
      if (performance.now() - start > limitMs) break;
      await pause(CHANGE_PAUSE_MS);
      hasWaited = true;
    }
    return hasWaited;
  }

  /** Returns the computer with the open workspace, or undefined if that is this one. */
  #computer(): string | undefined {
    const { workspaces, workspaceId } = this.#needs.store.get();
    return workspaces.find(({ id }) => id === workspaceId)?.computer;
  }

  /** Names the latest choice. Each computer has its own, as it lacks the providers of the others. */
  #latest(): string {
    return [LAST_MODEL, this.#computer()].filter(Boolean).join(":");
  }

  #recall(name: string): ModelChoice | undefined {
    const { providerID, modelID } = record(list(recallJson(this.#needs.memory, name))[0]);
    return text(modelID) ? { providerID: text(providerID), modelID: text(modelID) } : undefined;
  }

  #keep(name: string, { providerID, modelID }: ModelChoice): void {
    const { memory, store } = this.#needs;
    memory.keep(name, JSON.stringify([{ providerID, modelID }]));
    store.set({ changedDrafts: store.get().changedDrafts + 1 });
  }
}

/**
 * Tells what answers a person who has set up no model: nothing, or the scripted model. Returns undefined if there is a
 * real one.
 */
export function lacksModel({ models }: Pick<State, "models">): "none" | "scripted" | undefined {
  if (!models) return undefined;
  const [first] = models.providers;
  return first ? (isReal(first) ? undefined : "scripted") : "none";
}

/**
 * Returns the wanted model or its successor. Returns undefined if the person has to decide who may read their words
 * from now on.
 */
export function answeringModel(offer: ModelOffer, wanted: ModelChoice | undefined): NamedModel | undefined {
  const { providers } = offer;
  const meant = meantModel(offer, wanted);
  const own = providers.find(({ id }) => id === meant?.providerID);
  const provider = own ?? providers.find((one) => !meant || mayTakeOver(one, meant));
  const model = own?.models.find(({ id }) => id === meant?.modelID) ?? provider?.models[0];
  return provider && model && { providerID: provider.id, modelID: model.id, name: model.name };
}

/** Returns the model that the person has chosen, else the one that the engine's settings name. */
function meantModel({ configured }: ModelOffer, wanted: ModelChoice | undefined): ModelChoice | undefined {
  return wanted && wanted.providerID !== PLACEHOLDER_PROVIDER ? wanted : configured;
}

/** Says why no model may answer. */
function lackText(offer: ModelOffer, wanted: ModelChoice | undefined): string {
  if (offer.providers.length === 0) return NONE;
  const meant = meantModel(offer, wanted);
  if (!meant || meant === wanted) return GONE;
  return `The engine's settings here name the model ${meant.providerID}/${meant.modelID}, which you haven't set up. Choose another one below the message field.`;
}

function offers({ providers }: ModelOffer, { providerID, modelID }: ModelChoice): boolean {
  return providers.some(({ id, models }) => id === providerID && models.some((one) => one.id === modelID));
}

/**
 * Tells whether a provider may replace another without a question. An organisation may move its members among its own
 * providers, and the scripted model sends nothing anywhere.
 */
function mayTakeOver({ id }: Provider, gone: ModelChoice): boolean {
  return id === PLACEHOLDER_PROVIDER || (isOfOrganisation(id) && isOfOrganisation(gone.providerID));
}

export function isSame(one: ModelChoice, other: ModelChoice | undefined): boolean {
  return one.providerID === other?.providerID && one.modelID === other.modelID;
}
