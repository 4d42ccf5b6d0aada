// Joins whole lists of permission rules, so that for each call the strictest of their outcomes holds. In each list, as in
// the engine, the last rule that matches decides.
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import type { PermissionAction, PermissionRule } from "../../platform/model/permissions.ts";
import { commonPatterns } from "./common-patterns.ts";
import { countSteps } from "./limited-work.ts";

/** Values by wildcard pattern. The last pattern that matches counts. */
export type Table<T> = ReadonlyMap<string, T>;
export type Outcomes = Table<PermissionAction>;

/** Longer lists stay as long as they are, since each rule would be compared with each other one. */
const MAX_SHORTENED = 200;

const FROM_STRICT_TO_FREE: PermissionAction[] = ["deny", "ask", "allow"];

/** Returns the outcomes by the tools' names. Each list must begin with a rule for everything. */
export function strictestRules(lists: readonly (readonly PermissionRule[])[]): Table<Outcomes> {
  return lists
    .map(byName)
    .reduce((one, other) => joined(one, other, (outcomes, others) => joined(outcomes, others, stricter)));
}

/** Groups the rules by the tools' names. Names that two groups have in common get a group with the rules of both. */
function byName(rules: readonly PermissionRule[]): Table<Outcomes> {
  const table = new Map<string, Map<string, PermissionAction>>();
  for (const { permission, pattern: written, action } of rules) {
    // On Windows, the engine ignores the letters' case.
    const pattern = process.platform === "win32" ? written.toLowerCase() : written;
    if (pattern === "*") {
      for (const name of table.keys()) if (covers(permission, name)) table.delete(name);
      table.set(permission, new Map([[pattern, action]]));
      continue;
    }
    for (const [name, before] of [...table]) {
      const common = commonPatterns(name, permission);
      for (const each of common ?? []) {
        if (each !== name) countSteps(before.size);
        put(table, each, put(each === name ? before : new Map(before), pattern, action));
      }
      // Forbid everything if the common names are too many to be written down.
      if (!common) put(table, name, new Map([["*", "deny"]]));
    }
  }
  return table;
}

function stricter(one: PermissionAction, other: PermissionAction): PermissionAction {
  return FROM_STRICT_TO_FREE.find((action) => action === one || action === other) ?? "ask";
}

/** Pairs each pattern with each of the other table. The last pair that matches has the last match of both tables. */
function joined<T extends PermissionAction | Outcomes>(
  one: Table<T>,
  other: Table<T>,
  join: (one: T, other: T) => T,
): Table<T> {
  const table = new Map<string, T>();
  let known: T | undefined;
  const strictest = () => {
    known ??= [...one.values(), ...other.values()].reduce(join);
    return known;
  };
  for (const [pattern, value] of one) {
    for (const [otherPattern, otherValue] of other) {
      const common = commonPatterns(pattern, otherPattern);
      if (common?.length === 0) continue;
      const held = join(value, otherValue);
      for (const each of common ?? []) put(table, each, held);
      // If the common part can't be written down, take the strictest outcome for the whole pattern.
      if (!common && held !== "allow") put(table, pattern, strictest());
    }
  }
  return shortened(table);
}

/** Leaves out patterns that change no outcome. */
function shortened<T>(table: Table<T>): Table<T> {
  if (table.size > MAX_SHORTENED) return table;
  const all = [...table];
  const inForce = all.filter(([pattern], at) => !all.slice(at + 1).some(([later]) => covers(later, pattern)));
  const kept: [string, T][] = [];
  for (const [pattern, value] of inForce) {
    if (valueBefore(kept, pattern) !== value) kept.push([pattern, value]);
  }
  return new Map(kept);
}

/**
 * Returns the one value that the list has for all that a pattern matches, or undefined if there is none. What the
 * patterns `decidedLater` match doesn't count.
 */
export function valueBefore<T>(
  list: readonly (readonly [string, T])[],
  pattern: string,
  decidedLater: ReadonlySet<string> = new Set(),
): T | undefined {
  countSteps(list.length);
  let found: T | undefined;
  for (const [known, value] of list.toReversed()) {
    const common = commonPatterns(known, pattern);
    if (common?.every((one) => decidedLater.has(one))) continue;
    if (found !== undefined && found !== value) return undefined;
    found = value;
    if (common?.includes(pattern)) return found;
  }
  return undefined;
}

/** Whether a pattern matches all that the inner one matches. */
export function covers(outer: string, inner: string): boolean {
  countSteps(1 + (outer.length * inner.length) / 10_000);
  // A pattern matches itself, too. Most others are told apart by that alone.
  return matchesPermissionPattern(inner, outer) && commonPatterns(outer, inner)?.includes(inner) === true;
}

/** Puts a value last, also if the pattern was known: its earlier value counts no more. */
function put<T>(table: Map<string, T>, pattern: string, value: T): Map<string, T> {
  table.delete(pattern);
  return table.set(pattern, value);
}
