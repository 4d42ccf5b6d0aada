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
  #lastGood: { key: string; value: T } | undefined;

  constructor(lifetimeMs: number, read: ReadCatalog<T>) {
    this.#lifetimeMs = lifetimeMs;
    this.#read = read;
  }

  /** Returns the answer, or null after any failure. Never throws. */
  get(cloud: CloudMcpDesiredConfig, fetcher: Transport): Promise<T | null> {
    // Use a clock that nobody can set back, which would prolong expired answers.
    const now = performance.now();
    for (const [key, { expiresAt }] of this.#entries) if (expiresAt <= now) this.#entries.delete(key);
    const key = keyOf(cloud);
    const known = this.#entries.get(key);
    if (known) return known.value;
    const value = this.#read(cloud, fetcher).catch(() => null);
    void value.then((found) => {
      if (found !== null) this.#lastGood = { key, value: found };
    });
    this.#entries.set(key, { expiresAt: now + this.#lifetimeMs, value });
    return value;
  }

  /**
   * Returns the last good answer if it came from one of these configurations, for a time in which none works. The answers
   * stand in the agent's prompt, and after each change there the model reads the whole conversation anew.
   */
  lastOf(clouds: readonly CloudMcpDesiredConfig[]): T | null {
    const last = this.#lastGood;
    return last && clouds.some((cloud) => keyOf(cloud) === last.key) ? last.value : null;
  }

  clear(): void {
    this.#entries.clear();
    this.#lastGood = undefined;
  }
}

function keyOf(cloud: CloudMcpDesiredConfig): string {
  return hashToken(JSON.stringify(cloud));
}
