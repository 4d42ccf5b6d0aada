// The app's icon: an organisation's own, or the stock icon. If several changes run at once, the latest one counts.

import { errorMessage } from "@tidewell/base/errors.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import type { BrandIconResult, BrandIconState } from "@tidewell/types";
import { fetchBrandIconBuffer, normalizeBrandIconSourceUrl, readBrandIcon } from "./fetch-icon.ts";
import type { CachedIcon, IconCache } from "./icon-cache.ts";
import { IconFailure, orFail } from "./icon-failure.ts";
import type { ReadIconImage } from "./icon-image.ts";

/** Shows icons where one operating system has them. `goOn` fails once a later change has begun. */
export interface IconSystem {
  /** Returns the icon for a new window: the bytes of a PNG, or the path of a file. */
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
  /** Settles once the icon of an earlier run has been read. */
  readonly #restored: Promise<void>;
  /** The organisation's icon, while it is shown. */
  #icon: CachedIcon | undefined;
  #state: BrandIconState = { applied: false, sourceUrl: null, reason: null };
  #sequence = 0;

  constructor(options: BrandIconOptions) {
    this.#options = options;
    this.#restored = options.cache.read().then((icon) => {
      if (icon) this.#keep(icon);
    });
  }

  /**
   * Shows the icon at this address, or the stock icon for null. Returns whatever goes wrong, and then leaves the icon
   * as it is.
   */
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

  /** The file of the organisation's icon, while that icon is shown. */
  get path(): string | undefined {
    return this.#icon && this.#options.cache.picturePath;
  }

  /** Returns the icon for a window that is about to be made. */
  async windowIcon(): Promise<Uint8Array | string | undefined> {
    await this.#restored;
    return this.#options.system.prepareWindow(this.#iconOfKnownSource());
  }

  /** Shows the icon in a window that has just opened. */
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
      // A later change has won, so the next start must not show this icon.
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
