/*
 * Checks which permissions count as a run mode, and that the added rules and bans give way to what
 * a person has written. The config is changed in place.
 */
import { expect, it } from "vitest";
import { keepNarrowerRules } from "./run-mode-rules.ts";

it.each([{ bash: "allow", "*": "deny" }, { bash: "ask" }])(
  "leaves %j, which is no run mode",
  (permission) => {
    const config = { permission };
    keepNarrowerRules(config);
    // Compared as text, since `toEqual` overlooks the order of keys, on which the winning rule
    // depends.
    expect(JSON.stringify(config)).toBe(JSON.stringify({ permission }));
  },
);

it("asks about no list of the agent's, and lets what a person has written for an agent win over its bans", () => {
  const config = {
    permission: { "*": "ask" },
    agent: { plan: { prompt: "P", permission: { edit: "ask" } } },
  };
  keepNarrowerRules(config);
  expect(config.permission).toEqual({ "*": "ask", todowrite: "allow" });
  // The person's "ask" replaces the ban on `edit`, while the ban on `task` is filled in beside it.
  expect(config.agent.plan).toEqual({ prompt: "P", permission: { edit: "ask", task: { general: "deny" } } });
});
