// A client that turns the pages of a catalog gets them all from one look at the folder.
import type { CatalogFilter } from "./catalog.ts";
import type { Walk } from "./walk.ts";

/** After this long without another page the client has lost interest. */
const KEPT_MS = 60_000;

/** Listings are large, and a client may open any number of sessions. */
const MAX_KEPT = 16;

/** What a listing depends on; under another one it is made again. */
export interface ListingState extends CatalogFilter {
  cursor: number;
}

interface Kept extends ListingState {
  listing: Walk;
  timer: NodeJS.Timeout;
}

/** At most one for each owner, and none for longer than it is used. */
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
