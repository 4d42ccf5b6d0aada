// What the settings at the head of an agent's file let it do.
import { plainLine } from "@tidewell/base/plain-line.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { Effect } from "../../platform/model/types.ts";
import { allowsUnasked, cannotExamine, settingsEffects } from "./settings-effects.ts";

/** Nobody is asked about them anyway. */
const NEVER_ASKED = new Set([
  ...["read", "grep", "glob", "list", "webfetch", "websearch"],
  ...["task", "todoread", "todowrite"],
]);

/** These name it, or choose how it thinks. Others are sent to the model's provider, whatever they mean there. */
const HARMLESS = new Set([
  ...["name", "description", "mode", "model", "variant", "color", "hidden", "disable"],
  ...["temperature", "top_p", "steps", "maxSteps"],
]);

/**
 * The tools that an agent's file switches on and that would ask the person first: the engine takes that for a yes to
 * all that they do.
 */
export function toolsWithoutQuestion(tools: unknown): string[] {
  const switches = Object.entries(ensurePlainObject(tools));
  return switches.flatMap(([name, isOn]) => (isOn === false || NEVER_ASKED.has(name) ? [] : [name]));
}

export function agentEffects(head: JsonRecord): Effect[] {
  return Object.entries(head).flatMap(([key, value]) => {
    if (key === "permission") return settingsEffects({ permission: value });
    if (key === "tools") return toolsWithoutQuestion(value).map((name) => allowsUnasked(plainLine(name)));
    return HARMLESS.has(key) && !isRecord(value) ? [] : [cannotExamine(key)];
  });
}
