// Short-lived answers of the cloud, one for each configuration that it was asked with.
import { hashToken } from "@tidewell/base/digests.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import type { CloudMcpDesiredConfig } from "../contracts.ts";

export type ReadCatalog<T> = (cloud: CloudMcpDesiredConfig, fetcher: Transport) => Promise<T | null>;

/** Remembers for a while what a configuration gave, failures included. Callers at the same time share one read. */
export class CatalogCache<T> {
  readonly #lifetimeMs: number;
  readonly #read: ReadCatalog<T>;
  /** By a digest: the configurations hold credentials. */
  readonly #entries = new Map<string, { expiresAt: number; value: Promise<T | null> }>();

  constructor(lifetimeMs: number, read: ReadCatalog<T>) {
    this.#lifetimeMs = lifetimeMs;
    this.#read = read;
  }

  /** Never fails: whatever goes wrong gives null. */
  get(cloud: CloudMcpDesiredConfig, fetcher: Transport): Promise<T | null> {
    // The wall clock may be set back, and what had expired would be good for as long again.
    const now = performance.now();
    for (const [key, { expiresAt }] of this.#entries) if (expiresAt <= now) this.#entries.delete(key);
    const key = hashToken(JSON.stringify(cloud));
    const known = this.#entries.get(key);
    if (known) return known.value;
    const value = this.#read(cloud, fetcher).catch(() => null);
    this.#entries.set(key, { expiresAt: now + this.#lifetimeMs, value });
    return value;
  }

  clear(): void {
    this.#entries.clear();
  }
}
