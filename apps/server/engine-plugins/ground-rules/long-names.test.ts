/*
 * Compares entries as a list, because their order decides which rule wins.
 */
import { expect, it } from "vitest";
import { hideLongNames } from "./long-names.ts";

it("hides tools with long names behind all rules but those that name one in full", () => {
  // 4 + 61 = 65 characters, one more than the limit of 64.
  const long = `law_${"x".repeat(61)}`;
  const config = { permission: { [long]: "ask", "*": "allow", "law_*": "allow" } };
  hideLongNames(config);
  expect(Object.entries(config.permission)).toEqual([
    ["*", "allow"],
    ["law_*", "allow"],
    [`${"?".repeat(65)}*`, "deny"],
    [long, "ask"],
  ]);
});
