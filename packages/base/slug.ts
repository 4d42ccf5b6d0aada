// Makes names from titles.

/** Returns small letters and digits, with one dash for everything between them. Empty for a title without any. */
export function slugOf(title: string): string {
  return title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
}
