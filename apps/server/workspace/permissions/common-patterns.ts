// Finds what two of the engine's wildcard patterns have in common: again as patterns, which together match exactly the
// texts that both match.
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import { countSteps } from "./limited-work.ts";

/** Limit for both patterns together, without their common beginning, as each character makes the search far longer. */
const MAX_LENGTH = 300;
/** Patterns with many stars can meet in millions of ways. */
const MAX_WAYS = 100;

/** Returns undefined if the patterns are too long, or have too much in common, to write it down. */
export function commonPatterns(one: string, other: string): string[] | undefined {
  countSteps(1 + (one.length * other.length) / 10_000);
  if (one === other || other === "*") return [one];
  if (one === "*") return [other];
  let at = 0;
  while (one[at] === other[at] && !isSpecial(one[at])) at++;
  // Nearly all patterns differ in this way, and are soon told apart.
  if (!isSpecial(one[at]) && !isSpecial(other[at])) return [];
  if (!/[*?]/.test(one)) return matchesPermissionPattern(one, other) ? [one] : [];
  if (!/[*?]/.test(other)) return matchesPermissionPattern(other, one) ? [other] : [];
  if (one.length + other.length - 2 * at > MAX_LENGTH) return undefined;
  const ways = new Set<string>();
  for (const first of literally(one.slice(at))) {
    for (const second of literally(other.slice(at))) {
      const found = meet(first, second);
      if (!found) return undefined;
      for (const way of found) ways.add(one.slice(0, at) + way);
    }
  }
  return written(ways);
}

function isSpecial(sign: string | undefined): boolean {
  return sign === undefined || sign === "*" || sign === "?" || sign === "\\";
}

/** In the engine, a final " *" may be missing. Returns patterns in which each sign stands only for itself. */
function literally(pattern: string): string[] {
  const plain = inOrder(pattern.replaceAll("\\", "/"));
  return pattern.endsWith(" *") ? [plain, plain.slice(0, -2)] : [plain];
}

/**
 * Returns the patterns as the engine reads them: there, "ls *" matches "ls" as well. "ls **" is for texts with the
 * blank only.
 */
function written(ways: ReadonlySet<string>): string[] {
  const isLeftOut = (way: string) => ways.has(`${way} *`) && !ways.has(`${way} * *`);
  return [...ways]
    .filter((way) => !isLeftOut(way))
    .map((way) => (way.endsWith(" *") && !ways.has(way.slice(0, -2)) ? `${way}*` : way));
}

/** Writes wildcards that follow each other in one way only: "*?*" as "?*". */
function inOrder(pattern: string): string {
  return pattern.replace(/[*?]*\*[*?]*/g, (run) => `${run.replaceAll("*", "")}*`);
}

/** Returns patterns for all texts that both match, or undefined if there are too many. Compares sign by sign. */
function meet(one: string, other: string): ReadonlySet<string> | undefined {
  const known = new Map<number, Set<string>>();
  let isTooMuch = false;
  /** Returns what the rests from these places on have in common. */
  const from = (at: number, otherAt: number): ReadonlySet<string> => {
    const place = at * (other.length + 1) + otherAt;
    const before = known.get(place);
    if (before) return before;
    const found = new Set<string>();
    known.set(place, found);
    const add = (sign: string, rests: ReadonlySet<string>) => {
      countSteps(1 + (rests.size * (one.length + other.length)) / 30);
      for (const rest of rests) found.add(inOrder(sign + rest));
      if (found.size > MAX_WAYS) isTooMuch = true;
    };
    const [sign, otherSign] = [one[at], other[otherAt]];
    if (isTooMuch) return found;
    if (sign === undefined && otherSign === undefined) return found.add("");
    // One of two stars ends first, or both at once.
    const both = sign === "*" && otherSign === "*" ? "*" : "";
    if (sign === "*") add(both, from(at + 1, otherAt));
    if (otherSign === "*") add(both, from(at, otherAt + 1));
    if (both || sign === undefined || otherSign === undefined) return found;
    if (sign === "*") add(otherSign, from(at, otherAt + 1));
    else if (otherSign === "*") add(sign, from(at + 1, otherAt));
    else if (sign === otherSign || otherSign === "?") add(sign, from(at + 1, otherAt + 1));
    else if (sign === "?") add(otherSign, from(at + 1, otherAt + 1));
    return found;
  };
  const ways = from(0, 0);
  return isTooMuch ? undefined : ways;
}
