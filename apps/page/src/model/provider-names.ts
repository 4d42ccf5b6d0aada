// Names model providers so that people can tell them apart. The ids mean nothing to anybody.
import type { Provider } from "../server/providers.ts";

type Named = Pick<Provider, "id" | "name">;

/** Tells whether the provider came with the sign-in to an organisation. */
export function isOfOrganisation(providerId: string): boolean {
  return /^(lpr|ipr)_/i.test(providerId) || providerId === "tidewell";
}

/** Returns the names by id. If several providers share a name, the text says whose each is, and counts them. */
export function distinctNames(providers: readonly Named[]): Map<string, string> {
  const sorted = [...providers].sort((one, other) => (one.id < other.id ? -1 : 1));
  return new Map(
    sorted.map((provider) => {
      const { id, name } = provider;
      const namesakes = sorted.filter((one) => one.name === name);
      if (namesakes.length === 1) return [id, name];
      const isShared = isOfOrganisation(id);
      const place = namesakes.filter((one) => isOfOrganisation(one.id) === isShared).indexOf(provider) + 1;
      const marks = [isShared && "organisation", place > 1 && String(place)].filter(Boolean);
      return [id, marks.length > 0 ? `${name} (${marks.join(" ")})` : name];
    }),
  );
}
