// What a person should know before settings of the engine that somebody else wrote come into force: programs and
// addresses, code that is loaded, and what the agent may do without asking.
import { parseUrl } from "@tidewell/base/http-url.ts";
import { plainLine, programLine } from "@tidewell/base/plain-line.ts";
import { isRecord, isText, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import { programsOfCommand } from "./command-programs.ts";

/** These run nothing, reach nobody and allow nothing. */
const HARMLESS = new Set([
  "$schema",
  "model",
  "small_model",
  "default_agent",
  "theme",
  "keybinds",
  "username",
  "disabled_providers",
]);

/**
 * The engine fills these in before it parses a file, in comments too. One that stands for nothing takes its own text
 * away, quotes included, so that what follows can mean anything.
 */
const PLACEHOLDER = /\{(?:env|file):[^}"]*\}?/g;

export function placeholdersIn(text: string): string[] {
  return [...new Set(text.match(PLACEHOLDER))];
}

export function cannotExamine(what: string): string {
  return `Sets what can't be examined: ${plainLine(what)}`;
}

/** One line for each effect; none for settings that anybody may bring. `inForce` are those that they would change. */
export function settingsEffects(settings: JsonRecord, inForce: JsonRecord = {}): string[] {
  const isStrict = JSON.stringify(inForce.permission ?? null).includes('"deny"');
  const effects = Object.entries(settings).flatMap(([key, value]) => {
    if (HARMLESS.has(key)) return [];
    if (key === "permission" || key === "tools") return allowances(value, isStrict);
    const members = isRecord(value) ? Object.entries(value) : [["", value] as const];
    return members.flatMap(([name, member]) => {
      const label = plainLine(`${key} ${name}`);
      const found = key === "plugin" ? loaded(member) : effectsOf(member, isStrict);
      return found.length > 0 ? found.map((effect) => `${label}: ${effect}`) : [`Sets ${label}`];
    });
  });
  return [...effects, ...placeholdersIn(JSON.stringify(settings)).map(cannotExamine)];
}

/** At any depth: an agent, a provider and a formatter each have places of their own for the same things. */
function effectsOf(value: unknown, isStrict: boolean): string[] {
  if (isText(value)) return /^(https?|wss?):$/.test(parseUrl(value)?.protocol ?? "") ? [calls(value)] : [];
  if (Array.isArray(value)) return value.flatMap((item) => effectsOf(item, isStrict));
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([key, member]) => {
    if (key === "command" && !isRecord(member)) return [`Starts ${programLine(value)}`];
    if (key === "npm" || key === "plugin") return loaded(member);
    if (key === "template" && isText(member))
      return programsOfCommand(member).map((line) => `Starts ${line}`);
    if (key === "permission" || key === "tools") return allowances(member, isStrict);
    return effectsOf(member, isStrict);
  });
}

function calls(address: string): string {
  return `Calls ${plainLine(address)}`;
}

function loaded(value: unknown): string[] {
  return textsIn([value].flat()).map((name) => `Loads the code of ${plainLine(name)}`);
}

/** "ask" takes something away from nobody, unless it stands where something was refused. */
function allowances(value: unknown, isStrict: boolean, name = "everything"): string[] {
  if (isRecord(value)) {
    return Object.entries(value).flatMap(([inner, rule]) =>
      allowances(rule, isStrict, inner === "*" ? name : plainLine(inner)),
    );
  }
  if (value === "deny" || value === false || (value === "ask" && !isStrict)) return [];
  if (value === "ask") return [`Allows after asking: ${name}`];
  // What is no rule at all still takes the place of one.
  return [
    value === "allow" || value === true ? `Allows without asking: ${name}` : `Drops the rule for ${name}`,
  ];
}
