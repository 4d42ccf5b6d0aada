// What one attachment may cost: time, pages, bytes.
const KIB = 1024;
const MIB = 1024 * KIB;

export const MAX_TEXT_PAGES = 300;
export const TEXT_TIME_BUDGET_MS = 6000;
/** A large scan on a busy computer takes its time before the first page. */
export const OPENING_MS = 30_000;

/** Pages rendered before anyone asks for them. */
export const EAGER_RENDERED_PAGES = 20;
export const MAX_PAGES_PER_REQUEST = 8;
export const RENDER_TIME_BUDGET_MS = 8000;
/** A page that has begun may go on so long after the time is up; then the work on it is ended. */
export const PAGE_GRACE_MS = 4000;

/** Vision models scale larger images down anyway. */
export const PAGE_LONG_EDGE_PX = 1568;
/** Tried in this order while an image is too large. */
export const PAGE_FALLBACK_EDGES_PX = [1100, 800];
export const PAGE_IMAGE_MAX_BYTES = 1.5 * MIB;
/** Pictures without a longer edge are left alone, by the engine too. Larger ones become as large as pages. */
export const PICTURE_EDGE_PX = 2000;
/** Else the engine would make them smaller, and serve nobody meanwhile: a longer wait is better. */
export const PICTURE_MS = 30_000;
/** A PNG above this size is worth a try as JPEG. */
export const JPEG_CONSIDER_BYTES = 300 * KIB;
export const JPEG_QUALITY = 85;

/** For the page images of all documents together. */
export const MEMORY_IMAGE_BUDGET_BYTES = 96 * MIB;
export const MEMORY_ENTRY_LIMIT = 32;
