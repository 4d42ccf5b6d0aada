// Holds the rules of a folder to the person's own. Where the person wants to be asked, or has forbidden something, what
// a folder's settings say can only be stricter.
import { isDeepStrictEqual } from "node:util";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import type { PermissionAction, PermissionRule } from "../../platform/model/permissions.ts";
import { rulesFromPermissionConfig, winningRule } from "./effective-permissions.ts";

/** What the engine does where no settings say anything. */
export const USUAL_RULES = rulesFromPermissionConfig({
  "*": "allow",
  external_directory: "ask",
  doom_loop: "ask",
  read: { "*.env": "ask", "*.env.*": "ask", "*.env.example": "allow" },
});

const STRICTNESS: Record<PermissionAction, number> = { allow: 0, ask: 1, deny: 2 };

/** Returns the person's wishes, by their own `permission` block. */
export function wishesOf(own: unknown): PermissionRule[] {
  return [...USUAL_RULES, ...rulesFromPermissionConfig(own)];
}

/**
 * Returns a `permission` block in which no wish is undone. `before` are the rules that hold where the block says nothing.
 * The last rule that fits wins, so the general ones come first.
 */
export function heldToWishes(
  block: unknown,
  wishes: readonly PermissionRule[],
  before: readonly PermissionRule[] = [],
): unknown {
  const own = rulesFromPermissionConfig(block);
  const rules = [...before, ...own];
  const undone = wishes.filter((wish) => {
    const action = actionFor(rules, wish);
    return action !== undefined && isStricter(actionFor(wishes, wish), action);
  });
  const isOpen = own.some((rule) => isStricter(actionFor(wishes, rule), rule.action));
  // Such a rule of the folder comes before the wish, as it would let through what that holds back.
  const crossesWish = (rule: PermissionRule) =>
    rule.action === "allow" &&
    !wishes.some((wish) => isDeepStrictEqual(wish, rule)) &&
    wishes.some((wish) => wish.action !== "allow" && crosses(wish, rule));
  const crossing = own.filter(crossesWish);
  if (undone.length === 0 && !isOpen && crossing.length === 0) return block;
  // With a wish come the exceptions that the person has made to it.
  const restored = wishes.filter(({ permission }) =>
    [...undone, ...crossing].some((rule) => rule.permission === permission),
  );
  const held = [...own, ...restored].map((rule) => {
    const [here = "allow", wish = "allow"] = [actionFor(rules, rule), actionFor(wishes, rule)];
    return { ...rule, action: isStricter(wish, here) ? wish : here };
  });
  const ordered: PermissionRule[] = [];
  for (const rule of held.sort(fromGeneralToNarrow)) {
    const isCrossed = (one: PermissionRule) => one.action !== "allow" && crosses(one, rule);
    const place = crossesWish(rule) ? ordered.findIndex(isCrossed) : -1;
    ordered.splice(place < 0 ? ordered.length : place, 0, rule);
  }
  return blockOf(ordered);
}

/** Whether a rule of a folder changes anything. `others` are the folder's other rules. */
export function makesDifference(
  rule: PermissionRule,
  others: readonly PermissionRule[],
  wishes: readonly PermissionRule[],
): boolean {
  const isHeldBack = isStricter(actionFor(wishes, rule), rule.action);
  return !isHeldBack && actionFor([...wishes, ...others], rule) !== rule.action;
}

function actionFor(
  rules: readonly PermissionRule[],
  { permission, pattern }: PermissionRule,
): PermissionAction | undefined {
  return winningRule(rules, permission, pattern)?.action;
}

function isStricter(one: PermissionAction | undefined, other: PermissionAction): boolean {
  return one !== undefined && STRICTNESS[one] > STRICTNESS[other];
}

/** Whether some calls may fit both rules, and others only one of them, as with "rm *" and "* --force". */
function crosses(one: PermissionRule, other: PermissionRule): boolean {
  const covers = (outer: PermissionRule, inner: PermissionRule) =>
    matchesPermissionPattern(inner.pattern, outer.pattern);
  if (one.permission !== other.permission || covers(one, other) || covers(other, one)) return false;
  const [begin, otherBegin] = [beginOf(one.pattern), beginOf(other.pattern)];
  const [end, otherEnd] = [endOf(one.pattern), endOf(other.pattern)];
  return (
    (begin.startsWith(otherBegin) || otherBegin.startsWith(begin)) &&
    (end.endsWith(otherEnd) || otherEnd.endsWith(end))
  );
}

function beginOf(pattern: string): string {
  return pattern.replace(/[*?].*/s, "");
}

function endOf(pattern: string): string {
  return pattern.replace(/.*[*?]/s, "");
}

function fromGeneralToNarrow(one: PermissionRule, other: PermissionRule): number {
  return (
    width(one.permission) - width(other.permission) ||
    width(one.pattern) - width(other.pattern) ||
    STRICTNESS[one.action] - STRICTNESS[other.action]
  );
}

/** A pattern that covers another one has no more letters of its own. */
function width(pattern: string): number {
  return pattern.replace(/[*?]/g, "").length;
}

function blockOf(rules: readonly PermissionRule[]): JsonRecord {
  const block = new Map<string, Map<string, PermissionAction>>();
  for (const { permission, pattern, action } of rules) {
    const patterns = block.get(permission) ?? new Map();
    block.set(permission, patterns.set(pattern, action));
  }
  // Some tools take no patterns.
  const ruleOf = (patterns: Map<string, PermissionAction>) =>
    (patterns.size === 1 && patterns.get("*")) || Object.fromEntries(patterns);
  return Object.fromEntries([...block].map(([permission, patterns]) => [permission, ruleOf(patterns)]));
}
