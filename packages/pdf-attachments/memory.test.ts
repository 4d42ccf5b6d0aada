/*
 * Checks which documents the memory drops when there are too many or their images are too large.
 * Documents are added one after another, and what can still be found at the end shows the order of
 * eviction. The contents of the records don't matter, only their digests and the sizes of their
 * images.
 */
import { expect, test } from "vitest";
import type { DerivedPdf } from "./derived-pdf.ts";
import { MEMORY_ENTRY_LIMIT, MEMORY_IMAGE_BUDGET_BYTES } from "./limits.ts";
import { DerivedPdfMemory, memoryKey } from "./memory.ts";
import type { PageRender } from "./read-pdf.ts";

function record(sha256: string): DerivedPdf {
  return {
    scope: "",
    sha256,
    filename: "a.pdf",
    bytes: 1,
    pageCount: 1,
    pdfPath: null,
    directory: null,
    textPath: null,
    textPages: 1,
    textBudgetExhausted: false,
    pagesWithoutText: [],
    renderedPages: [],
    renderBudgetExhausted: false,
    loadError: null,
    text: "",
  };
}

function imageOf(bytes: number): PageRender {
  const page = { page: 1, width: 1, height: 1, bytes, mime: "image/png", fileName: "page-001.png" } as const;
  return { page, image: new Uint8Array(bytes) };
}

/**
 * Remembers documents named by numbers. Uses the first one again before adding the last. Returns the remaining ones.
 */
function survivors(count: number, imageBytes: number): number[] {
  const memory = new DerivedPdfMemory();
  const names = Array.from({ length: count }, (_, index) => index);
  const entryOf = (name: number) => memory.get(memoryKey("", `${name}`));
  for (const name of names) {
    // Looking an entry up doesn't change its place; only `touch` moves it to the end. Without
    // that, document 0 would be the first to go.
    const first = entryOf(0);
    if (name === count - 1 && first !== undefined) memory.touch(memoryKey("", "0"), first);
    memory.remember(record(`${name}`), [imageOf(imageBytes)]);
  }
  return names.filter((name) => entryOf(name) !== undefined);
}

test("the documents used last stay, as many as the limit says", () => {
  const all = Array.from({ length: MEMORY_ENTRY_LIMIT + 1 }, (_, index) => index);
  expect(survivors(MEMORY_ENTRY_LIMIT, 1)).toEqual(all.slice(0, -1));
  // Before the last one is added the order is 1 to 31, then 0, so document 1 is the oldest and is
  // evicted.
  expect(survivors(MEMORY_ENTRY_LIMIT + 1, 1)).toEqual(all.filter((name) => name !== 1));
});

test("the images of all documents share one budget, which the newest may exceed", () => {
  const third = MEMORY_IMAGE_BUDGET_BYTES / 3;
  // Three thirds are exactly the budget, which is still allowed. A fourth exceeds it by one third,
  // so one eviction suffices.
  expect(survivors(3, third)).toEqual([0, 1, 2]);
  expect(survivors(4, third)).toEqual([0, 2, 3]);
  // Document 0 goes although it was just touched. Eviction then stops at the newest entry, even
  // though that alone is over the budget.
  expect(survivors(2, MEMORY_IMAGE_BUDGET_BYTES + 1)).toEqual([1]);
});
