// Names made from titles.

/** Small letters and digits, with one dash for whatever stands between them. Empty for a title without any. */
export function slugOf(title: string): string {
  return title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
}
