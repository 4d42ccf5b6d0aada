// A model that was chosen once and is gone: its provider was withdrawn, or has another one in its place. Every message
// to it would fail, so one that is there takes over.
import type { EngineClient } from "../server/client.ts";
import type { ModelChoice, Provider } from "../server/shapes.ts";
import { list, record, text } from "../server/values.ts";
import { LAST_MODEL, type Memory, modelOf } from "./memory.ts";
import { isOfOrganisation } from "./provider-names.ts";
import type { Store } from "./state.ts";

const LOOK_LIMIT_MS = 2_000;

export interface NamedModel extends ModelChoice {
  name: string;
}

/** As the page has kept it; nothing for the engine's own choice. */
export function readChoice(kept: string): NamedModel | undefined {
  const { providerID, modelID, name } = record(list(kept ? JSON.parse(kept) : [])[0]);
  if (!text(providerID) || !text(modelID)) return undefined;
  return { providerID: text(providerID), modelID: text(modelID), name: text(name) };
}

interface Place {
  engine: Pick<EngineClient, "providers"> | undefined;
  /** Gives another text whenever the organisation's models may have changed. */
  signs: () => Promise<string>;
  memory: Memory;
  store: Store;
}

/** An engine's list of models has megabytes: it is asked only for one that may have gone since it was last seen. */
export class LostModels {
  #signs = "";
  readonly #seen = new Set<string>();

  /** Something has failed or changed: what was there may be gone. */
  doubt(): void {
    this.#seen.clear();
  }

  /** Also takes its place wherever the lost one was remembered for this draft; the composer reads that anew. */
  async replace(place: Place, draft: string, wanted: ModelChoice): Promise<NamedModel | undefined> {
    const { memory, store } = place;
    // A slow engine keeps no message back for it.
    const giveUp = new Promise<undefined>((resolve) => setTimeout(resolve, LOOK_LIMIT_MS));
    const substitute = await Promise.race([this.#look(place, wanted).catch(() => undefined), giveUp]);
    if (!substitute) return undefined;
    for (const name of [modelOf(draft), LAST_MODEL]) {
      const kept = readChoice(memory.recall(name));
      if (kept && isSame(kept, wanted)) memory.keep(name, JSON.stringify([substitute]));
    }
    store.set({ changedDrafts: store.get().changedDrafts + 1 });
    return substitute;
  }

  async #look({ engine, signs, store }: Place, wanted: ModelChoice): Promise<NamedModel | undefined> {
    const now = await signs();
    if (now !== this.#signs) this.doubt();
    this.#signs = now;
    const name = JSON.stringify([store.get().workspaceId, wanted.providerID, wanted.modelID]);
    if (!engine || this.#seen.has(name)) return undefined;
    const found = findModel(await engine.providers(), wanted);
    if (!found || !isSame(found, wanted)) return found;
    if (this.#signs === now) this.#seen.add(name);
    return undefined;
  }
}

/** The wanted one, or one in its place; nothing where there is none at all. */
export function findModel(known: readonly Provider[], wanted: ModelChoice): NamedModel | undefined {
  const usable = known.filter(({ isConnected, models }) => isConnected !== false && models.length > 0);
  const own = usable.find(({ id }) => id === wanted.providerID);
  const next = own ?? usable.find(({ id }) => isOfOrganisation(id)) ?? usable[0];
  const model = own?.models.find(({ id }) => id === wanted.modelID) ?? next?.models[0];
  return next && model && { providerID: next.id, modelID: model.id, name: model.name };
}

function isSame(one: ModelChoice, other: ModelChoice): boolean {
  return one.providerID === other.providerID && one.modelID === other.modelID;
}

export function tellSubstitute(store: Store, { name }: NamedModel): void {
  const text = `The model chosen before is gone. ${name} answers now; you can choose another one below.`;
  store.set({ notice: { tone: "info", text } });
}
