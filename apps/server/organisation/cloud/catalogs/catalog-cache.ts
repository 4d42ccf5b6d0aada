// Keeps answers of the cloud for a short time, one for each configuration.
import { hashToken } from "@tidewell/base/digests.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import type { CloudMcpDesiredConfig } from "../contracts.ts";

export type ReadCatalog<T> = (cloud: CloudMcpDesiredConfig, fetcher: Transport) => Promise<T | null>;

/** Remembers the answer to a configuration for a while, including failures. Callers at the same time share one read. */
export class CatalogCache<T> {
  readonly #lifetimeMs: number;
  readonly #read: ReadCatalog<T>;
  /** The answers by the digest of a configuration, as configurations hold credentials. */
  readonly #entries = new Map<string, { expiresAt: number; value: Promise<T | null> }>();

  constructor(lifetimeMs: number, read: ReadCatalog<T>) {
    this.#lifetimeMs = lifetimeMs;
    this.#read = read;
  }

  /** Returns the answer, or null after any failure. Never throws. */
  get(cloud: CloudMcpDesiredConfig, fetcher: Transport): Promise<T | null> {
    // Use a clock that nobody can set back, which would prolong expired answers.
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
