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

/** Nothing while the wanted one is there, or no other is known. */
export async function findSubstitute(
  engine: Pick<EngineClient, "providers"> | undefined,
  wanted: ModelChoice,
): Promise<NamedModel | undefined> {
  // A slow engine keeps no message back for it.
  const giveUp = new Promise<Provider[]>((resolve) => setTimeout(resolve, LOOK_LIMIT_MS, []));
  const known = (await Promise.race([engine?.providers().catch(() => []), giveUp])) ?? [];
  const usable = known.filter(({ isConnected, models }) => isConnected !== false && models.length > 0);
  const isItsProvider = ({ id }: Provider) => id === wanted.providerID;
  const isThere = usable.some(
    (one) => isItsProvider(one) && one.models.some(({ id }) => id === wanted.modelID),
  );
  if (isThere) return undefined;
  const next = usable.find(isItsProvider) ?? usable.find(({ id }) => isOfOrganisation(id)) ?? usable[0];
  const model = next?.models[0];
  return next && model && { providerID: next.id, modelID: model.id, name: model.name };
}

/** Also takes its place wherever the lost one was remembered for this draft; the composer reads that anew. */
export async function replaceLost(
  { engine, memory, store }: { engine: EngineClient | undefined; memory: Memory; store: Store },
  draft: string,
  lost: ModelChoice,
): Promise<NamedModel | undefined> {
  const substitute = await findSubstitute(engine, lost);
  if (!substitute) return undefined;
  for (const name of [modelOf(draft), LAST_MODEL]) {
    const kept = readChoice(memory.recall(name));
    const isLost = kept?.providerID === lost.providerID && kept.modelID === lost.modelID;
    if (isLost) memory.keep(name, JSON.stringify([substitute]));
  }
  store.set({ changedDrafts: store.get().changedDrafts + 1 });
  return substitute;
}

export function tellSubstitute(store: Store, { name }: NamedModel): void {
  const text = `The model chosen before is gone. ${name} answers now; you can choose another one below.`;
  store.set({ notice: { tone: "info", text } });
}
