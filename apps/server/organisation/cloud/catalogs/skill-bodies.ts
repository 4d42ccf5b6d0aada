// Keeps the texts of one account's skills. Every prompt needs all of them, and the cloud may be slow. So a recent text
// is used again, and a text that comes too late is used for a later prompt.

import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { sleep } from "@tidewell/base/deadline.ts";

export interface CloudSkillBody {
  uri: string;
  content: string;
}

interface KnownBody extends CloudSkillBody {
  readAt: number;
}

const READS_AT_ONCE = 4;
const FRESH_MS = 30_000;

export class SkillBodies {
  readonly #known = new Map<string, KnownBody>();
  readonly #reading = new Map<string, Promise<void>>();

  /**
   * Returns the listed skills whose texts are there after `ms`, by URI. If one can't be read by then, the whole call
   * throws. Later texts are kept for the next call.
   */
  async read(
    uris: readonly string[],
    readBody: (uri: string) => Promise<string>,
    ms: number,
  ): Promise<CloudSkillBody[]> {
    const wanted = uris.filter((uri) => !this.#isFresh(uri));
    const reading = mapWithConcurrency(wanted, READS_AT_ONCE, (uri) => this.#readOnce(uri, readBody));
    reading.catch(() => {});
    const inTime = new AbortController();
    await Promise.race([reading, sleep(ms, inTime.signal)]).finally(() => inTime.abort());
    for (const uri of this.#known.keys()) if (!uris.includes(uri)) this.#known.delete(uri);
    const bodies = uris.flatMap((uri) => this.#known.get(uri) ?? []);
    return bodies.map(({ uri, content }) => ({ uri, content })).sort((a, b) => (a.uri < b.uri ? -1 : 1));
  }

  /** Reads a text, or waits for a read that an earlier prompt has begun. */
  async #readOnce(uri: string, readBody: (uri: string) => Promise<string>): Promise<void> {
    if (this.#isFresh(uri)) return;
    const read = async () => {
      const content = await readBody(uri);
      this.#known.set(uri, { uri, content, readAt: Date.now() });
    };
    const reading = this.#reading.get(uri) ?? read().finally(() => this.#reading.delete(uri));
    this.#reading.set(uri, reading);
    await reading;
  }

  #isFresh(uri: string): boolean {
    const age = Date.now() - (this.#known.get(uri)?.readAt ?? 0);
    return age >= 0 && age < FRESH_MS;
  }
}
