import { expect, it } from "vitest";
import { keepSomebodyToAnswer } from "./default-agent.ts";

it.each([
  ["nobody", {}, "tidewell"],
  ["general", {}, "tidewell"],
  ["plan", {}, "plan"],
  ["mine", { mine: { mode: "all" } }, "mine"],
  ["mine", { mine: { mode: "subagent" } }, "tidewell"],
  ["tidewell", { tidewell: { disable: true } }, "build"],
  ["tidewell", { tidewell: { hidden: true }, build: { disable: true } }, "plan"],
  [undefined, {}, undefined],
])("of %s with %j, %s answers", (chosen, agents, expected) => {
  const config = { default_agent: chosen, agent: { tidewell: {}, ...agents } };
  keepSomebodyToAnswer(config);
  expect(config.default_agent).toBe(expected);
});
