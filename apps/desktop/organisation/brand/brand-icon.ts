// The app's icon: an organisation's own, or the stock icon. Of several changes, the one asked for last counts.

import { errorMessage } from "@tidewell/base/errors.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import type { BrandIconResult, BrandIconState } from "@tidewell/types";
import { fetchBrandIconBuffer, normalizeBrandIconSourceUrl, readBrandIcon } from "./fetch-icon.ts";
import type { CachedIcon, IconCache } from "./icon-cache.ts";
import { IconFailure, orFail } from "./icon-failure.ts";
import type { ReadIconImage } from "./icon-image.ts";

/** Shows icons where one operating system has them. `goOn` fails once a later change has begun. */
export interface IconSystem {
  /** Before a new window is made. Answers the window's icon: the bytes of a PNG, or the path of a file. */
  prepareWindow(icon: CachedIcon | undefined): Promise<Uint8Array | string | undefined>;
  show(icon: CachedIcon, goOn: () => void): Promise<void>;
  showStock(goOn: () => void): Promise<void>;
}

export interface BrandIconOptions {
  system: IconSystem;
  cache: IconCache;
  fetcher: Transport;
  readImage: ReadIconImage;
}

const STALE = "stale";

export class BrandIcon {
  readonly #options: BrandIconOptions;
  /** What an earlier run has left is known. */
  readonly #restored: Promise<void>;
  /** The organisation's icon that is shown. */
  #icon: CachedIcon | undefined;
  #state: BrandIconState = { applied: false, sourceUrl: null, reason: null };
  #sequence = 0;

  constructor(options: BrandIconOptions) {
    this.#options = options;
    this.#restored = options.cache.read().then((icon) => {
      if (icon) this.#keep(icon);
    });
  }

  /** Null stands for the stock icon. Whatever goes wrong is answered, and leaves the icon as it is. */
  async applyBrandIconUrl(value: unknown): Promise<BrandIconResult> {
    const sequence = ++this.#sequence;
    const isStale = () => sequence !== this.#sequence;
    const goOn = () => {
      if (isStale()) throw new IconFailure(STALE);
    };
    await this.#restored;
    return this.#recorded(
      () => (value === null ? this.#showStock(goOn) : this.#showFrom(value, goOn)),
      isStale,
    );
  }

  async getBrandIconState(): Promise<BrandIconState> {
    await this.#restored;
    return { ...this.#state };
  }

  /** Where the organisation's icon lies while it is shown. */
  get path(): string | undefined {
    return this.#icon && this.#options.cache.picturePath;
  }

  /** To be asked before a window is made. */
  async windowIcon(): Promise<Uint8Array | string | undefined> {
    await this.#restored;
    return this.#options.system.prepareWindow(this.#iconOfKnownSource());
  }

  /** To be called when it is there. */
  async windowOpened(): Promise<void> {
    const icon = this.#iconOfKnownSource();
    if (icon) await this.#recorded(() => this.#options.system.show(icon, () => {}));
  }

  async #showFrom(value: unknown, goOn: () => void): Promise<void> {
    const { system, cache, fetcher, readImage } = this.#options;
    const sourceUrl = normalizeBrandIconSourceUrl(value);
    const isCached = (await cache.readSourceUrl()) === sourceUrl;
    let image = isCached ? (await cache.read())?.image : undefined;
    if (!image) {
      const bytes = await fetchBrandIconBuffer(sourceUrl, fetcher);
      goOn();
      image = await readBrandIcon(bytes, readImage);
      await this.#store(image, sourceUrl, goOn);
    }
    const icon = { image, sourceUrl };
    await system.show(icon, goOn);
    goOn();
    this.#keep(icon);
  }

  async #store(image: CachedIcon["image"], sourceUrl: string, goOn: () => void): Promise<void> {
    const { cache } = this.#options;
    await orFail("write-failed", () => cache.write(image, sourceUrl));
    try {
      goOn();
    } catch (error) {
      // A later change has won: the next start must not show this icon.
      if ((await cache.readSourceUrl()) === sourceUrl) await cache.clear().catch(() => {});
      throw error;
    }
  }

  async #showStock(goOn: () => void): Promise<void> {
    const { system, cache } = this.#options;
    await system.showStock(goOn);
    goOn();
    this.#icon = undefined;
    this.#state = { applied: false, sourceUrl: null, reason: null };
    await orFail("clear-failed", () => cache.clear());
  }

  #keep(icon: CachedIcon): void {
    this.#icon = icon;
    this.#state = { applied: true, sourceUrl: icon.sourceUrl, reason: null };
  }

  #iconOfKnownSource(): CachedIcon | undefined {
    return this.#icon?.sourceUrl ? this.#icon : undefined;
  }

  async #recorded(work: () => Promise<void>, isStale = () => false): Promise<BrandIconResult> {
    try {
      await work();
      return { ok: true };
    } catch (error) {
      if (isStale()) return { ok: false, reason: STALE };
      const reason = error instanceof IconFailure ? error.reason : "apply-failed";
      const cause = error instanceof IconFailure ? error.cause : error;
      console.warn(`[brand-icon] ${reason}${cause === undefined ? "" : `: ${errorMessage(cause)}`}`);
      this.#state = { ...this.#state, reason };
      return { ok: false, reason };
    }
  }
}
