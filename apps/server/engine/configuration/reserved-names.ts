// The engine looks agents, providers and models up by name in plain objects, in which it finds "constructor" and its
// like without anybody having set them. Where one is set, it has no agents any more, or no providers.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";

/** What follows the key in a sentence. */
export const RESERVED_REASON = "has a name that the engine uses itself";

/** The way to each entry with such a name. */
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
