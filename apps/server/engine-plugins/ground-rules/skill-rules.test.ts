/*
 * Checks where a general "allow" for skills is added to the agents' rules, and where a rule that
 * already covers skills prevents it. The function changes `config.agent`, which the tests then
 * compare.
 */
import { expect, it } from "vitest";
import { decideSkillsEarly } from "./skill-rules.ts";

const ALLOWED = { permission: { skill: { "*": "allow" } } };

it("repeats the engine's default for agents that have no other rule for skills", () => {
  const agent = {
    mine: { prompt: "P", permission: { edit: "ask", skill: { old: "deny" } } },
    careful: { permission: { "*": "ask" } },
    chosen: { permission: { skill: "ask" } },
    explore: {},
  };
  // A copy, because the function replaces entries in it, and `agent` serves as the expectation
  // below.
  const config = { permission: { edit: "deny" }, agent: { ...agent } };
  decideSkillsEarly(config);
  const mine = { prompt: "P", permission: { edit: "ask", skill: { "*": "allow", old: "deny" } } };
  // `build` and `general` are added though nobody named them. `careful` and `chosen` have their
  // own rule for skills, and `explore` has bans.
  expect(config.agent).toEqual({ ...agent, mine, build: ALLOWED, general: ALLOWED });
  // The order counts: the last rule that fits wins.
  expect(Object.keys(config.agent.mine.permission.skill)).toEqual(["*", "old"]);
});

// A pattern such as "sk*" counts too, as it matches the word "skill".
it.each([{ "*": "ask" }, { skill: { "inner-*": "deny" } }, { "sk*": "deny" }, "ask"])(
  "adds nothing where the settings have a rule for skills themselves: %j",
  (permission) => {
    const config = { permission, agent: { tidewell: {} } };
    decideSkillsEarly(config);
    expect(config.agent).toEqual({ tidewell: {} });
  },
);
