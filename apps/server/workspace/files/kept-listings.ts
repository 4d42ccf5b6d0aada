// Keeps the listing of a folder while a client turns the pages of its catalog, so that the folder is read only once.
import type { CatalogFilter } from "./catalog.ts";
import type { Walk } from "./walk.ts";

/** If a client asks for no page in this time, its listing is dropped. */
const KEPT_MS = 60_000;

/** Limited, as listings are large, and a client may open any number of sessions. */
const MAX_KEPT = 16;

/** Everything that a listing depends on. If any of it changes, the listing is made anew. */
export interface ListingState extends CatalogFilter {
  cursor: number;
}

interface Kept extends ListingState {
  listing: Walk;
  timer: NodeJS.Timeout;
}

/** Keeps at most one listing for each owner, and drops it when it is no longer used. */
export class KeptListings<Owner extends object> {
  readonly #kept = new Map<Owner, Kept>();

  get(owner: Owner, state: ListingState): Walk | undefined {
    const kept = this.#kept.get(owner);
    const fits =
      kept?.cursor === state.cursor &&
      kept.prefix === state.prefix &&
      kept.includeDirs === state.includeDirs &&
      kept.excludeHeavyDirectories === state.excludeHeavyDirectories;
    return fits ? kept.listing : undefined;
  }

  keep(owner: Owner, state: ListingState, listing: Walk): void {
    this.drop(owner);
    const [oldest] = this.#kept.keys();
    if (oldest && this.#kept.size >= MAX_KEPT) this.drop(oldest);
    const timer = setTimeout(() => this.#kept.delete(owner), KEPT_MS).unref();
    this.#kept.set(owner, { ...state, listing, timer });
  }

  drop(owner: Owner): void {
    clearTimeout(this.#kept.get(owner)?.timer);
    this.#kept.delete(owner);
  }
}
