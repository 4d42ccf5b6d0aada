// Which model answers. A message names the one that the button shows: left to itself, the engine would take any.
import type { EngineClient } from "../server/client.ts";
import { isReal, type ModelOffer, PLACEHOLDER_PROVIDER, type Provider } from "../server/providers.ts";
import type { ModelChoice } from "../server/shapes.ts";
import { list, record, text } from "../server/values.ts";
import { pause } from "./arrival.ts";
import { LAST_MODEL, type Memory, modelOf, recallJson } from "./memory.ts";
import { isOfOrganisation } from "./provider-names.ts";
import type { State, Store } from "./state.ts";

/**
 * An engine that has just taken over from another, often with other models, builds its folder first: until then it
 * takes no message either.
 */
const LOOK_LIMIT_MS = 20_000;
/** An organisation's cloud that is away keeps no message back for longer. */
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
  /** Of the workspace on the screen. */
  engine(): Pick<EngineClient, "models" | "areModelsChanging"> | undefined;
}

export class Models {
  readonly #needs: Needs;
  #lastRead = 0;
  /** What the engine of each computer offered last. All its workspaces have the same keys and providers. */
  readonly #known = new Map<string | undefined, ModelOffer>();
  /** The workspace that was entered last. */
  #entered = "";
  /** Whether its engine has told its models. It offers the same ones until it begins anew. */
  #hasTold = false;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  /**
   * For a workspace that is ready, and again when its engine has begun anew. The engine would work for seconds on the
   * first answer in a folder, so for a person who has merely turned there, the last answer will do. It is asked before
   * they rely on it.
   */
  async enter(): Promise<void> {
    const { workspaceId } = this.#needs.store.get();
    const hasTurned = workspaceId !== this.#entered;
    this.#entered = workspaceId;
    this.#hasTold = false;
    const models = hasTurned ? this.#known.get(this.#computer()) : undefined;
    // A missing model is told in large letters, which must be true.
    if (models && !lacksModel({ models })) this.#needs.store.set({ models });
    else await this.read();
  }

  /** For a person who is about to rely on the name of the model. */
  async current(): Promise<ModelOffer | undefined> {
    return this.#hasTold ? this.#needs.store.get().models : this.read();
  }

  /** Keys, settings or the organisation's models may have changed. What was known stays when the engine is silent. */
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

  /** What was chosen here, else what has answered here, else what was chosen last anywhere. */
  wanted(draft: string): ModelChoice | undefined {
    const { conversations, conversationId, messages } = this.#needs.store.get();
    const open = conversations.find(({ id }) => id === conversationId);
    const used = messages.findLast(({ model }) => model)?.model ?? open?.model;
    return this.#recall(modelOf(draft)) ?? used ?? this.#recall(LAST_MODEL);
  }

  choose(draft: string, model: ModelChoice): void {
    for (const name of [modelOf(draft), LAST_MODEL]) this.#keep(name, model);
  }

  /** A command may name a model of its own, to which the conversation must not move. */
  holdBeyondCommand(draft: string, model: ModelChoice): void {
    if (!this.#recall(modelOf(draft))) this.#keep(modelOf(draft), model);
  }

  /** Fails where none may answer; `notice` tells of one that takes the place of another. */
  async forMessage(
    draft: string,
    wanted: ModelChoice | undefined,
  ): Promise<{ model: ModelChoice | undefined; notice?: string }> {
    // Until then the engine offers what the organisation has withdrawn.
    const mayChange = wanted !== undefined && isOfOrganisation(wanted.providerID);
    if (mayChange) await this.#awaitChange(ASKING_LIMIT_MS);
    const known = this.#needs.store.get().models;
    const look = async () => {
      const giveUp = new Promise<undefined>((resolve) => setTimeout(resolve, LOOK_LIMIT_MS));
      return (await Promise.race([mayChange ? this.read() : this.current(), giveUp])) ?? known;
    };
    let offer = await look();
    // A new sign-in takes the models of the one before away, and brings them again.
    const isAway = mayChange && offer && !offers(offer, wanted);
    if (isAway && (await this.#awaitChange(LOOK_LIMIT_MS))) offer = await look();
    if (!offer) return { model: wanted };
    const found = answeringModel(offer, wanted);
    if (!found) throw new Error(offer.providers.length === 0 ? NONE : GONE);
    const model = { providerID: found.providerID, modelID: found.modelID };
    const expected = wanted ?? (known && answeringModel(known, undefined));
    if (!expected || isSame(model, expected)) return { model };
    this.#keep(modelOf(draft), model);
    if (isSame(expected, this.#recall(LAST_MODEL))) this.#keep(LAST_MODEL, model);
    return { model, notice: `${found.name} answers now; you can choose another model below.` };
  }

  /**
   * Whether there was anything to wait for. `askingLimitMs` is for an organisation that has yet to say whether anything
   * changes.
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

  /** Undefined for this one. */
  #computer(): string | undefined {
    const { workspaces, workspaceId } = this.#needs.store.get();
    return workspaces.find(({ id }) => id === workspaceId)?.computer;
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

/** Whoever has set up no model gets no answer, or one of the scripted model. */
export function lacksModel({ models }: Pick<State, "models">): "none" | "scripted" | undefined {
  if (!models) return undefined;
  const [first] = models.providers;
  return first ? (isReal(first) ? undefined : "scripted") : "none";
}

/** The wanted one or its successor; nothing where only the person can say who may read their words from now on. */
export function answeringModel(offer: ModelOffer, wanted: ModelChoice | undefined): NamedModel | undefined {
  const { providers, configured } = offer;
  const meant = wanted && wanted.providerID !== PLACEHOLDER_PROVIDER ? wanted : configured;
  const own = providers.find(({ id }) => id === meant?.providerID);
  const provider = own ?? providers.find((one) => !meant || mayTakeOver(one, meant));
  const model = own?.models.find(({ id }) => id === meant?.modelID) ?? provider?.models[0];
  return provider && model && { providerID: provider.id, modelID: model.id, name: model.name };
}

function offers({ providers }: ModelOffer, { providerID, modelID }: ModelChoice): boolean {
  return providers.some(({ id, models }) => id === providerID && models.some((one) => one.id === modelID));
}

/** An organisation may move its members among its own providers, and the scripted model sends nothing anywhere. */
function mayTakeOver({ id }: Provider, gone: ModelChoice): boolean {
  return id === PLACEHOLDER_PROVIDER || (isOfOrganisation(id) && isOfOrganisation(gone.providerID));
}

export function isSame(one: ModelChoice, other: ModelChoice | undefined): boolean {
  return one.providerID === other?.providerID && one.modelID === other.modelID;
}
