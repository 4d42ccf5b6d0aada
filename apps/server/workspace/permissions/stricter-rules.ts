// Joins whole lists of permission rules, so that for each call the strictest of their outcomes holds. In each list, as in
// the engine, the last rule that matches decides.
import type { PermissionAction, PermissionRule } from "../../platform/model/permissions.ts";
import { commonPatterns } from "./common-patterns.ts";

/** Outcomes by pattern. The last pattern that matches counts. */
type Outcomes = ReadonlyMap<string, PermissionAction>;

/** All rules for the tools that a name stands for. They depend on no other group. */
export interface RuleGroup {
  /** A name, or a pattern for names. */
  permission: string;
  /** The names of all rules that cover the group. */
  names: ReadonlySet<string>;
  outcomes: Outcomes;
}

/** More than anybody writes. Beyond them, all that a list forbids somewhere is forbidden everywhere. */
const MAX_GROUPS = 2000;
const MAX_PAIRS = 1_000_000;
/** Longer lists stay as long as they are, since each rule would be compared with each other one. */
const MAX_SHORTENED = 50;

const FROM_STRICT_TO_FREE: PermissionAction[] = ["deny", "ask", "allow"];

/** Each list must begin with a rule for everything. The last group that matches a tool's name decides. */
export function strictestRules(lists: readonly (readonly PermissionRule[])[]): RuleGroup[] {
  const all = lists.flat();
  const groups = groupNames(new Set(all.map(({ permission }) => permission)));
  if (!groups) {
    const outcomes = new Map([["*", strictestOf(all.map(({ action }) => action))]]);
    return [{ permission: "*", names: new Set("*"), outcomes }];
  }
  return groups.map(([permission, names]) => {
    const inGroup = lists.map((rules): Outcomes => {
      const outcomes = new Map<string, PermissionAction>();
      for (const rule of rules) if (names.has(rule.permission)) put(outcomes, rule.pattern, rule.action);
      return outcomes;
    });
    return { permission, names, outcomes: shortened(inGroup.reduce(joined)) };
  });
}

/**
 * Returns the names, and whatever several of them have in common, each with all names that cover it. What more names
 * cover comes later: so the last group that matches a tool has just the names that match it.
 */
function groupNames(names: ReadonlySet<string>): [string, ReadonlySet<string>][] | undefined {
  const groups = new Map<string, Set<string>>();
  for (const name of names) {
    const found: [string, string[]][] = [[name, [name]]];
    for (const [group, covering] of groups) {
      const common = commonPatterns(group, name);
      if (!common) return undefined;
      for (const one of common) found.push([one, [...covering, name]]);
    }
    for (const [group, covering] of found)
      groups.set(group, new Set([...(groups.get(group) ?? []), ...covering]));
    if (groups.size > MAX_GROUPS) return undefined;
  }
  return [...groups].sort(([, one], [, other]) => one.size - other.size);
}

/** Pairs each pattern with each of the other list. The last pair that matches a call has the last match of both lists. */
function joined(one: Outcomes, other: Outcomes): Outcomes {
  const outcomes = new Map<string, PermissionAction>();
  if (one.size * other.size > MAX_PAIRS) {
    return outcomes.set("*", strictestOf([...one.values(), ...other.values()]));
  }
  for (const [pattern, action] of one) {
    for (const [otherPattern, otherAction] of other) {
      const held = strictestOf([action, otherAction]);
      const common = commonPatterns(pattern, otherPattern);
      for (const each of common ?? []) put(outcomes, each, held);
      // What can't be written down exactly may only become stricter.
      if (!common && held !== "allow") put(outcomes, pattern, "deny");
    }
  }
  return outcomes;
}

/** Leaves out what changes nothing. */
function shortened(outcomes: Outcomes): Outcomes {
  if (outcomes.size > MAX_SHORTENED) return outcomes;
  const all = [...outcomes];
  const inForce = all.filter(([pattern], at) => !all.slice(at + 1).some(([later]) => covers(later, pattern)));
  const kept: [string, PermissionAction][] = [];
  for (const [pattern, action] of inForce) {
    if (outcomeBefore(kept, pattern) !== action) kept.push([pattern, action]);
  }
  return new Map(kept);
}

/** Returns the one outcome that the list has for all that a pattern matches, or undefined if there is none. */
export function outcomeBefore<T>(list: readonly (readonly [string, T])[], pattern: string): T | undefined {
  let outcome: T | undefined;
  for (const [known, value] of list.toReversed()) {
    const common = commonPatterns(known, pattern);
    if (common?.length === 0) continue;
    if (outcome !== undefined && outcome !== value) return undefined;
    outcome = value;
    if (common?.includes(pattern)) return outcome;
  }
  return undefined;
}

function strictestOf(actions: readonly PermissionAction[]): PermissionAction {
  return FROM_STRICT_TO_FREE.find((action) => actions.includes(action)) ?? "ask";
}

function covers(outer: string, inner: string): boolean {
  return commonPatterns(outer, inner)?.includes(inner) === true;
}

/** Puts a rule last, also if the pattern was known: its earlier outcome counts no more. */
function put(outcomes: Map<string, PermissionAction>, pattern: string, action: PermissionAction): void {
  outcomes.delete(pattern);
  outcomes.set(pattern, action);
}
