/*
 * Checks that a folder's settings can tighten what the person wants but not loosen it. Each row
 * gives the person's block, the merged block and the action expected for sample calls. The merged
 * block is held to the wishes made from the first one, and the calls are looked up in the result.
 * The last test covers blocks that need no change.
 */
import { expect, test } from "vitest";
import { rulesFromPermissionConfig, winningRule } from "./effective-permissions.ts";
import { heldToWishes, USUAL_RULES, wishesOf } from "./own-wishes.ts";

/** What the person says, what the engine makes of that and a folder's settings, and what then holds for some calls. */
test.each<[own: object, merged: unknown, holds: Record<string, string>]>([
  [{ "*": "ask" }, { "*": "allow" }, { "bash ls": "ask", "edit a.md": "ask" }],
  [{ "*": "ask" }, "allow", { "bash ls": "ask" }],
  [
    { "*": "ask", bash: { "git *": "allow" } },
    { "*": "ask", bash: { "git *": "allow", "npm test": "allow", "rm *": "deny" }, edit: "allow" },
    { "bash git log": "allow", "bash npm test": "ask", "bash rm a": "deny", "edit a.md": "ask" },
  ],
  [
    { bash: { "rm *": "deny", "rm tmp": "allow" } },
    { bash: "allow", edit: "deny" },
    { "bash rm a": "deny", "bash rm tmp": "allow", "bash ls": "allow", "edit a.md": "deny" },
  ],
  [{ bash: { "rm *": "deny" } }, { bash: { "rm *": "deny", "*": "allow" } }, { "bash rm a": "deny" }],
  [
    { bash: { "rm *": "deny" } },
    { bash: { "rm *": "deny", "*": "ask", "* test*": "allow", "npm *": "allow" } },
    { "bash rm a test": "deny", "bash npm test": "allow", "bash ls": "ask" },
  ],
  [
    {},
    { read: { "*": "deny", "docs/*": "allow" } },
    { "read docs/a.md": "allow", "read docs/a.env": "deny", "read a.md": "deny" },
  ],
  [{ bash: "ask" }, { bash: { "npm *": "allow" } }, { "bash npm test": "ask", "bash ls": "ask" }],
  [
    {},
    { "*": "allow", external_directory: { "/else/*": "allow" } },
    { "bash ls": "allow", "external_directory /else/a": "ask", "read a.env": "ask" },
  ],
  [
    { external_directory: { "/mine/*": "allow" } },
    { "*": "allow" },
    { "external_directory /mine/a": "allow" },
  ],
  [
    { "*": "allow" },
    { "*": "ask", bash: { "npm test": "allow" } },
    { "bash npm test": "allow", "bash ls": "ask" },
  ],
])("beside the person's %j, a folder's %j only makes it stricter", (own, merged, holds) => {
  // The lookup below sees the returned block alone, without USUAL_RULES, so a wish that was undone
  // must be written into that block. With `bash: "ask"` against `"npm *": "allow"`, the wish for
  // `*` is added and `npm *` itself becomes "ask".
  const rules = rulesFromPermissionConfig(heldToWishes(merged, wishesOf(own), USUAL_RULES));
  for (const [call, action] of Object.entries(holds)) {
    const [permission = "", ...words] = call.split(" ");
    // The call stands on both sides so that a failure names it.
    expect([call, winningRule(rules, permission, words.join(" "))?.action]).toEqual([call, action]);
  }
});

test("leaves the rules of a folder as they are where the person has no wish", () => {
  // `toBe` below demands this very object. A rebuilt block would also put "*" before "npm test",
  // as general patterns are sorted first.
  const merged = { edit: "ask", bash: { "npm test": "allow", "*": "ask" } };
  for (const own of [undefined, { edit: "allow" }, { "*": "allow" }])
    expect(heldToWishes(merged, wishesOf(own), USUAL_RULES)).toBe(merged);
});
