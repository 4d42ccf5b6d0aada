// Limits for a single attachment: time, pages and bytes.
const KIB = 1024;
const MIB = 1024 * KIB;

export const MAX_TEXT_PAGES = 300;
export const TEXT_TIME_BUDGET_MS = 6000;
/** Time for opening a document. A large scan on a busy computer takes long before its first page. */
export const OPENING_MS = 30_000;

/** Number of pages that are rendered before anyone asks for them. */
export const EAGER_RENDERED_PAGES = 20;
export const MAX_PAGES_PER_REQUEST = 8;
export const RENDER_TIME_BUDGET_MS = 8000;
/** How long a page that has begun may go on after the time is up. Then its worker is ended. */
export const PAGE_GRACE_MS = 4000;

/** Longer edge of a page image. Vision models scale larger images down anyway. */
export const PAGE_LONG_EDGE_PX = 1568;
/** Smaller edges, tried in this order while an image is too large. */
export const PAGE_FALLBACK_EDGES_PX = [1100, 800];
export const PAGE_IMAGE_MAX_BYTES = 1.5 * MIB;
/** Longest edge of pictures that are left alone, by the engine too. Larger ones are reduced to the size of pages. */
export const PICTURE_EDGE_PX = 2000;
/** Time for reducing a picture. Long, as the engine would otherwise do this itself, and serve nobody meanwhile. */
export const PICTURE_MS = 30_000;
/** Size above which a PNG may be worth encoding as JPEG. */
export const JPEG_CONSIDER_BYTES = 300 * KIB;
export const JPEG_QUALITY = 85;

/** Memory for the page images of all documents together. */
export const MEMORY_IMAGE_BUDGET_BYTES = 96 * MIB;
export const MEMORY_ENTRY_LIMIT = 32;
