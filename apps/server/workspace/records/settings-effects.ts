// What a person should know before settings of the engine that somebody else wrote come into force: programs and
// addresses, code that is loaded, and what the agent may do without asking.
import { parseUrl } from "@tidewell/base/http-url.ts";
import { plainLine, programLine } from "@tidewell/base/plain-line.ts";
import { isRecord, isText, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import type { Effect } from "../../platform/model/types.ts";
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

/** What stands there may switch on something that the person has. */
const SWITCHES = new Set(["mcp", "lsp", "formatter"]);

/**
 * The engine fills these in before it parses a file, in comments too. One that stands for nothing takes its own text
 * away, quotes included, so that what follows can mean anything.
 */
const PLACEHOLDER = /\{(?:env|file):[^}"]*\}?/g;

export function placeholdersIn(text: string): string[] {
  return [...new Set(text.match(PLACEHOLDER))];
}

export function cannotExamine(what: string): Effect {
  return { kind: "unexamined", text: `Sets what can't be examined: ${plainLine(what)}` };
}

/** The same effect, with the place that it comes from. */
export function effectIn(place: string, { kind, text }: Effect): Effect {
  return { kind, text: `${place}: ${text}` };
}

export function startsProgram(line: string): Effect {
  return { kind: "runs", text: `Starts ${line}` };
}

export function loadsCode(name: string): Effect {
  return { kind: "runs", text: `Loads the code of ${plainLine(name)}` };
}

export function allowsUnasked(name: string): Effect {
  return { kind: "allows", text: `Allows without asking: ${name}` };
}

/** One line for each effect; none for settings that anybody may bring. `inForce` are those that they would change. */
export function settingsEffects(settings: JsonRecord, inForce: JsonRecord = {}): Effect[] {
  const isStrict = JSON.stringify(inForce.permission ?? null).includes('"deny"');
  const effects = Object.entries(settings).flatMap(([key, value]) => {
    if (HARMLESS.has(key)) return [];
    if (key === "permission" || key === "tools") return allowances(value, isStrict);
    const members = isRecord(value) ? Object.entries(value) : [["", value] as const];
    return members.flatMap(([name, member]) => {
      const label = plainLine(`${key} ${name}`);
      const found = key === "plugin" ? loaded(member) : effectsOf(member, isStrict);
      if (found.length > 0) return found.map((effect) => effectIn(label, effect));
      return [{ kind: SWITCHES.has(key) ? "unexamined" : "sets", text: `Sets ${label}` } as const];
    });
  });
  return [...effects, ...placeholdersIn(JSON.stringify(settings)).map(cannotExamine)];
}

/** At any depth: an agent, a provider and a formatter each have places of their own for the same things. */
function effectsOf(value: unknown, isStrict: boolean): Effect[] {
  if (isText(value)) return /^(https?|wss?):$/.test(parseUrl(value)?.protocol ?? "") ? [calls(value)] : [];
  if (Array.isArray(value)) return value.flatMap((item) => effectsOf(item, isStrict));
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([key, member]) => {
    if (key === "command" && !isRecord(member)) return [startsProgram(programLine(value))];
    if (key === "npm" || key === "plugin") return loaded(member);
    if (key === "template" && isText(member)) return programsOfCommand(member).map(startsProgram);
    if (key === "permission" || key === "tools") return allowances(member, isStrict);
    return effectsOf(member, isStrict);
  });
}

function calls(address: string): Effect {
  return { kind: "sends", text: `Calls ${plainLine(address)}` };
}

function loaded(value: unknown): Effect[] {
  return textsIn([value].flat()).map(loadsCode);
}

/** "ask" takes something away from nobody, unless it stands where something was refused. */
function allowances(value: unknown, isStrict: boolean, name = "everything"): Effect[] {
  if (isRecord(value)) {
    return Object.entries(value).flatMap(([inner, rule]) =>
      allowances(rule, isStrict, inner === "*" ? name : plainLine(inner)),
    );
  }
  if (value === "deny" || value === false || (value === "ask" && !isStrict)) return [];
  if (value === "ask") return [{ kind: "allows", text: `Allows after asking: ${name}` }];
  // What is no rule at all still takes the place of one.
  return [
    value === "allow" || value === true
      ? allowsUnasked(name)
      : { kind: "allows", text: `Drops the rule for ${name}` },
  ];
}
