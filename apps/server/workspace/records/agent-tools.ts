// Finds out which tools an agent's file allows.
import { ensurePlainObject } from "@tidewell/base/values.ts";

/** Tools for which the engine never asks. */
const NEVER_ASKED = new Set([
  ...["read", "grep", "glob", "list", "webfetch", "websearch"],
  ...["task", "todoread", "todowrite"],
]);

/**
 * Returns the tools that an agent's file switches on, and that would otherwise ask the person first. The engine takes
 * the switch as permission for everything that the tool does.
 */
export function toolsWithoutQuestion(tools: unknown): string[] {
  const switches = Object.entries(ensurePlainObject(tools));
  return switches.flatMap(([name, isOn]) => (isOn === false || NEVER_ASKED.has(name) ? [] : [name]));
}
