// Keeps documents and their page images between the steps of a turn, the most recently used last.
import { type DerivedPdf, mergePages } from "./derived-pdf.ts";
import { MEMORY_ENTRY_LIMIT, MEMORY_IMAGE_BUDGET_BYTES } from "./limits.ts";
import type { PageRender } from "./read-pdf.ts";

export interface DerivedPdfEntry {
  readonly derived: DerivedPdf;
  readonly pageImages: ReadonlyMap<number, Uint8Array>;
}

export class DerivedPdfMemory {
  readonly #entries = new Map<string, DerivedPdfEntry>();
  readonly #builds = new Map<string, Promise<DerivedPdf>>();

  get(key: string): DerivedPdfEntry | undefined {
    return this.#entries.get(key);
  }

  /**
   * Remembers the record with its newly rendered pages. Returns it with all known pages, as others may have rendered
   * some of the same document meanwhile.
   */
  remember(derived: DerivedPdf, renders: readonly PageRender[] = []): DerivedPdf {
    const key = memoryKey(derived.scope, derived.sha256);
    const known = this.#entries.get(key);
    const knownPages = mergePages(derived.renderedPages, known?.derived.renderedPages ?? []);
    const entry: DerivedPdfEntry = {
      derived: {
        ...derived,
        renderedPages: mergePages(
          knownPages,
          renders.map(({ page }) => page),
        ),
      },
      pageImages: new Map([
        ...(known?.pageImages ?? []),
        ...renders.map(({ page, image }) => [page.page, image] as const),
      ]),
    };
    this.touch(key, entry);
    this.#evict(entry);
    return entry.derived;
  }

  /** Marks an entry as the most recently used. */
  touch(key: string, entry: DerivedPdfEntry): void {
    this.#entries.delete(key);
    this.#entries.set(key, entry);
  }

  forget(key: string): void {
    this.#entries.delete(key);
  }

  /** Runs one build for a key at a time. Calls during a build get its result. */
  build(key: string, start: () => Promise<DerivedPdf>): Promise<DerivedPdf> {
    const pending = this.#builds.get(key);
    if (pending !== undefined) return pending;
    const build = start().finally(() => this.#builds.delete(key));
    this.#builds.set(key, build);
    return build;
  }

  #evict(newest: DerivedPdfEntry): void {
    let bytes = 0;
    for (const entry of this.#entries.values()) bytes += imageBytes(entry);
    for (const [key, entry] of this.#entries) {
      if (this.#entries.size <= MEMORY_ENTRY_LIMIT && bytes <= MEMORY_IMAGE_BUDGET_BYTES) return;
      if (entry === newest) return;
      bytes -= imageBytes(entry);
      this.#entries.delete(key);
    }
  }
}

export function memoryKey(scope: string, digest: string): string {
  return `${scope}\n${digest}`;
}

function imageBytes({ pageImages }: DerivedPdfEntry): number {
  let bytes = 0;
  for (const image of pageImages.values()) bytes += image.length;
  return bytes;
}
