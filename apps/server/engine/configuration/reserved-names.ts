// Finds entries with names that the engine can't take. It looks up agents, providers and models in plain objects, which
// always have a "constructor" and the like. If settings contain such a name, the engine loses all its agents or
// providers.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";

/** Completes a sentence that begins with the entry's key. */
export const RESERVED_REASON = "has a name that the engine uses itself";

/** Returns the path of keys to each entry with such a name. */
export function reservedEntries(settings: JsonRecord): string[][] {
  const providers = ensurePlainObject(settings.provider);
  const models = Object.entries(providers).map(([id, provider]) => ({
    way: ["provider", id, "models"],
    holder: ensurePlainObject(provider).models,
  }));
  const holders = ["provider", "agent", "mode"].map((key) => ({ way: [key], holder: settings[key] }));
  return [...holders, ...models].flatMap(({ way, holder }) =>
    Object.keys(ensurePlainObject(holder))
      .filter((name) => name in Object.prototype)
      .map((name) => [...way, name]),
  );
}
