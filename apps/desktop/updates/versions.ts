// Compares version texts. The app's updates use no other order.

/** The result of a comparison, for sorting from the oldest to the newest. */
export type Order = -1 | 0 | 1;

export interface ParsedVersion {
  release: number[];
  prerelease: string[];
}

/** Returns "x.y.z" without a "v", or null for pre-releases and all other texts. */
export function stableVersion(value: unknown): string | null {
  return typeof value === "string" ? (/^v?(\d+\.\d+\.\d+)$/i.exec(value.trim())?.[1] ?? null) : null;
}

/** Returns null when either text is no version. */
export function compareVersions(left: unknown, right: unknown): Order | null {
  const [one, other] = [parseComparableVersion(left), parseComparableVersion(right)];
  if (!one || !other) return null;
  const length = Math.max(one.release.length, other.release.length);
  for (let index = 0; index < length; index++) {
    const order = orderOf((one.release[index] ?? 0) - (other.release[index] ?? 0));
    if (order !== 0) return order;
  }
  return comparePrereleaseIdentifiers(one.prerelease, other.prerelease);
}

/** Whether the candidate is newer. If the two can't be compared, any difference counts as newer. */
export function isVersionNewer(candidate: string, current: string): boolean {
  const order = compareVersions(candidate, current);
  return order === null ? candidate !== current : order > 0;
}

/** Reads a version. Text behind a "+", or behind a second "-", doesn't count. */
export function parseComparableVersion(value: unknown): ParsedVersion | null {
  if (typeof value !== "string") return null;
  const [text = ""] = value.trim().replace(/^v/i, "").split("+");
  const [release = "", prerelease = ""] = text.split("-");
  const segments = release.split(".");
  if (text === "" || !segments.every((segment) => /^\d*$/.test(segment))) return null;
  const identifiers = prerelease.split(".").map((identifier) => identifier.trim());
  return { release: segments.map(Number), prerelease: identifiers.filter(Boolean) };
}

export function comparePrereleaseIdentifiers(left: readonly string[], right: readonly string[]): Order {
  // A release has no identifiers, and comes after all its pre-releases.
  if (left.length === 0 || right.length === 0) return orderOf(right.length - left.length);
  for (let index = 0; index < Math.max(left.length, right.length); index++) {
    const [one, other] = [left[index], right[index]];
    if (one === undefined || other === undefined) return one === undefined ? -1 : 1;
    const isNumber = [one, other].map((identifier) => /^\d+$/.test(identifier));
    const difference = isNumber[0]
      ? isNumber[1]
        ? Number(one) - Number(other)
        : -1
      : isNumber[1]
        ? 1
        : one.localeCompare(other);
    if (difference !== 0) return orderOf(difference);
  }
  return 0;
}

function orderOf(difference: number): Order {
  return difference < 0 ? -1 : difference > 0 ? 1 : 0;
}
