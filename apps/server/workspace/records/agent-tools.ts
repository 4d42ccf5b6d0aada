// What the settings at the head of an agent's file let it do.
import { ensurePlainObject } from "@tidewell/base/values.ts";

/** Nobody is asked about them anyway. */
const NEVER_ASKED = new Set([
  ...["read", "grep", "glob", "list", "webfetch", "websearch"],
  ...["task", "todoread", "todowrite"],
]);

/**
 * The tools that an agent's file switches on and that would ask the person first: the engine takes that for a yes to
 * all that they do.
 */
export function toolsWithoutQuestion(tools: unknown): string[] {
  const switches = Object.entries(ensurePlainObject(tools));
  return switches.flatMap(([name, isOn]) => (isOn === false || NEVER_ASKED.has(name) ? [] : [name]));
}
