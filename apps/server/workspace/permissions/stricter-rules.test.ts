/*
 * Checks strictestRules against a plain calculation on random rule lists. In each of 100 rounds,
 * two or three lists are joined and flattened back into one, and 30 random calls are then looked
 * up in it and in each source list. Everything draws on one seeded generator, so a changed or
 * added draw shifts all later cases.
 */
import { expect, test } from "vitest";
import type { PermissionRule } from "../../platform/model/permissions.ts";
import { winningRule } from "./effective-permissions.ts";
import { strictestRules } from "./stricter-rules.ts";

const STRICTNESS = ["allow", "ask", "deny"] as const;

/** Returns the same "random" numbers each time. */
function dice(seed: number) {
  // The seed must not be 0, which would stay 0. Seed 7 first gives 337897, which is odd, so the
  // first round has 2 + 1 lists.
  let state = seed;
  const next = (end: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % end;
  };
  const text = (signs: string, longest: number) =>
    Array.from({ length: next(longest + 1) }, () => signs[next(signs.length)]).join("");
  return { next, text };
}

test("for each call the strictest outcome of all lists holds", () => {
  const { next, text } = dice(7);
  for (let round = 0; round < 100; round++) {
    const lists = Array.from({ length: 2 + next(2) }, () => [
      { permission: "*", pattern: "*", action: STRICTNESS[next(3)] ?? "ask" },
      ...Array.from(
        { length: next(5) },
        (): PermissionRule => ({
          permission: text("ab*?", 3) || "*",
          pattern: text("ab  *?*", 5) + (next(3) === 0 ? " *" : ""),
          action: STRICTNESS[next(3)] ?? "ask",
        }),
      ),
    ]);
    // Order is kept here, since the last rule that matches decides.
    const rules = [...strictestRules(lists)].flatMap(([permission, outcomes]) =>
      [...outcomes].map(([pattern, action]) => ({ permission, pattern, action })),
    );
    for (let call = 0; call < 30; call++) {
      const [name, words] = [text("ab", 3), text("ab  ", 6)];
      const outcomes = lists.map((list) => winningRule(list, name, words)?.action ?? "ask");
      // STRICTNESS rises, so from "allow" and "deny" the search from the end takes "deny".
      const strictest = STRICTNESS.findLast((action) => outcomes.includes(action));
      const found = winningRule(rules, name, words)?.action;
      // The assertion runs only on a mismatch, where it must fail and so prints the whole case.
      if (found !== strictest) expect({ name, words, lists, rules, found }).toEqual(strictest);
    }
  }
});
