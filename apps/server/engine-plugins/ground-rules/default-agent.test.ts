/*
 * Checks who answers if the chosen default agent can't, and that later plugins can still change
 * the outcome. Each row has the chosen name, the agents besides "tidewell", and the name that must
 * be read afterwards.
 */
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { expect, it } from "vitest";
import { keepSomebodyToAnswer } from "./default-agent.ts";

it.each([
  ["nobody", {}, "tidewell"],
  ["general", {}, "tidewell"],
  ["plan", {}, "plan"],
  // Rules of permission alone don't make "explore" an agent for people.
  ["explore", { explore: { permission: { edit: "deny" } } }, "tidewell"],
  ["general", { general: { mode: "all" } }, "general"],
  ["title", { title: { temperature: 0 } }, "tidewell"],
  ["mine", { mine: { mode: "all" } }, "mine"],
  ["mine", { mine: { mode: "subagent" } }, "tidewell"],
  ["tidewell", { tidewell: { disable: true } }, "build"],
  ["tidewell", { tidewell: { hidden: true }, build: { disable: true } }, "plan"],
  [undefined, {}, undefined],
])("of %s with %j, %s answers", (chosen, agents, expected) => {
  // An entry for "tidewell" in the row replaces the empty one. If it is disabled, "build" follows,
  // and if that is disabled too, "plan".
  const config = { default_agent: chosen, agent: { tidewell: {}, ...agents } };
  keepSomebodyToAnswer(config);
  expect(config.default_agent).toBe(expected);
});

it("leaves the last word to plugins that come later", () => {
  const config: JsonRecord = { default_agent: "theirs", agent: { tidewell: {} } };
  keepSomebodyToAnswer(config);
  // The agent "theirs" is added only after the call and still counts, so the choice has to be
  // judged when it is read. A later assignment must work as well.
  config.agent = { ...ensurePlainObject(config.agent), theirs: {} };
  expect(JSON.stringify(config)).toContain('"default_agent":"theirs"');
  config.default_agent = "plan";
  expect(config.default_agent).toBe("plan");
});
