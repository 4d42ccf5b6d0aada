// The tools that an agent's file switches on: the engine takes that for a yes to all that they do.
import { ensurePlainObject } from "@tidewell/base/values.ts";

/** Nobody is asked about them anyway. */
const NEVER_ASKED = new Set([
  ...["read", "grep", "glob", "list", "webfetch", "websearch"],
  ...["task", "todoread", "todowrite"],
]);

/** Those that would ask the person first. */
export function toolsWithoutQuestion(tools: unknown): string[] {
  const switches = Object.entries(ensurePlainObject(tools));
  return switches.flatMap(([name, isOn]) => (isOn === false || NEVER_ASKED.has(name) ? [] : [name]));
}
