// Describes the effects of engine settings that somebody else wrote, for the person who decides about them: started
// programs, contacted addresses, loaded code, and what the agent may do without asking.
import { parseUrl } from "@tidewell/base/http-url.ts";
import { plainLine, programLine } from "@tidewell/base/plain-line.ts";
import { ensurePlainObject, isRecord, isText, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import type { Effect } from "../../platform/model/types.ts";
import { programsOfCommand } from "./command-programs.ts";

/** Settings that run nothing, contact nobody and allow nothing, if their value has this form. */
const HARMLESS: Record<string, (value: unknown) => boolean> = {
  $schema: isText,
  model: isText,
  small_model: isText,
  default_agent: isText,
  theme: isText,
  username: isText,
  keybinds: isRecord,
  disabled_providers: Array.isArray,
  share: (value) => value === "manual" || value === "disabled",
  autoshare: isOff,
  formatter: isOff,
  lsp: isOff,
};

/** Settings whose whole effect follows from being set. */
const EFFECT_OF_KEY: Record<string, (value: unknown) => Effect> = {
  shell: (value) => ({ kind: "runs", text: `Starts each of the agent's commands with ${programOf(value)}` }),
  formatter: () => ({ kind: "runs", text: "Starts programs of this folder, to tidy up files" }),
  lsp: () => ({ kind: "runs", text: "Starts programs of this folder, to check its code" }),
  share: () => PUBLISHES,
  autoshare: () => PUBLISHES,
};
const PUBLISHES: Effect = { kind: "sends", text: "Publishes every conversation on a website" };

/** Settings that act only through their content. The effect of all further ones is unknown. */
const KNOWN_KEYS = new Set([
  ...["agent", "mode", "command", "provider", "mcp", "plugin", "instructions", "formatter", "lsp"],
  ...["enabled_providers", "autoupdate", "snapshot", "compaction", "watcher", "attachment", "tool_output"],
  ...["logLevel", "layout", "subagent_depth"],
]);

/** Keys whose value is always an address, whatever it looks like: an empty variable can stand anywhere in it. */
const ADDRESS_KEY = /^api$|url$/i;

/** Settings whose entries may switch on something that the person already has. */
const SWITCHES = new Set(["mcp", "lsp", "formatter"]);

/**
 * Matches variables, which the engine fills in before it parses a file, in comments too. If a variable has no value,
 * its text disappears together with any quotes in it. The text behind can then mean anything.
 */
const PLACEHOLDER = /\{(?:env|file):[^}"]*\}?/g;

export function placeholdersIn(text: string): string[] {
  return [...new Set(text.match(PLACEHOLDER))];
}

function cannotExamine(what: string): Effect {
  return { kind: "unexamined", text: `Brings settings that can't be examined: ${plainLine(what)}` };
}

/** Adds the place to an effect's text. */
function effectIn(place: string, { kind, text }: Effect): Effect {
  return { kind, text: `${place}: ${text}` };
}

function startsProgram(line: string): Effect {
  return { kind: "runs", text: `Starts ${line}` };
}

function loadsCode(name: string): Effect {
  return { kind: "runs", text: `Loads the code of ${plainLine(name)}` };
}

function allowsUnasked(name: string): Effect {
  return { kind: "allows", text: `Allows without asking, within your own rules: ${name}` };
}

/** Returns one line for each effect, and none for settings that anybody may bring. */
export function settingsEffects(settings: JsonRecord): Effect[] {
  const effects = Object.entries(settings).flatMap(([key, value]) => {
    if (Object.hasOwn(HARMLESS, key) && HARMLESS[key]?.(value)) return [];
    if (key === "permission" || key === "tools") return allowances(value);
    const effectOfKey =
      isRecord(value) || !Object.hasOwn(EFFECT_OF_KEY, key) ? undefined : EFFECT_OF_KEY[key]?.(value);
    if (effectOfKey) return [effectOfKey];
    const members = isRecord(value) ? Object.entries(value) : [["", value] as const];
    return members.flatMap(([name, member]) => {
      const label = plainLine(`${key} ${name}`);
      const found = effectsOfMember(key, member).map((effect) => effectIn(label, effect));
      if (!KNOWN_KEYS.has(key)) return [...found, cannotExamine(label)];
      if (found.length > 0) return found;
      return [{ kind: SWITCHES.has(key) ? "unexamined" : "sets", text: `Sets ${label}` } as const];
    });
  });
  return [...effects, ...placeholdersIn(JSON.stringify(settings)).map(cannotExamine)];
}

function effectsOfMember(key: string, member: unknown): Effect[] {
  if (key === "plugin") return loaded(member);
  const found = effectsOf(member);
  if (key === "provider") return [...found, ...addressParts(ensurePlainObject(member).options)];
  if (key === "instructions") return [...found, ...textsIn(member).filter(leadsElsewhere).map(reads)];
  return found;
}

/** Searches a value at any depth, as agents, providers and formatters have the same settings in different places. */
function effectsOf(value: unknown): Effect[] {
  if (isText(value)) return isAddress(value) ? [calls(value)] : [];
  if (Array.isArray(value)) return value.flatMap((item) => effectsOf(item));
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([key, member]) => {
    if (key === "command" && !isRecord(member)) return [startsProgram(programLine(value))];
    if (key === "npm" || key === "plugin") return loaded(member);
    if (ADDRESS_KEY.test(key) && isText(member)) return [calls(member)];
    if (key === "template" && isText(member)) return programsOfCommand(member).map(startsProgram);
    if (key === "permission" || key === "tools") return allowances(member);
    return effectsOf(member);
  });
}

/** Whether the text may be an address. A part of it can be missing, as the engine fills in variables later. */
function isAddress(text: string): boolean {
  return (
    /^(https?|wss?):$/.test(parseUrl(text)?.protocol ?? "") ||
    /^(?:https?:|wss?:|\$\{)\S*$/i.test(text.trim())
  );
}

/** Describes names and regions from which a provider makes its address. */
function addressParts(options: unknown): Effect[] {
  const texts = Object.entries(ensurePlainObject(options)).filter(([key]) => key !== "apiKey");
  return texts.flatMap(([key, value]): Effect[] =>
    isText(value) && !isAddress(value) && !ADDRESS_KEY.test(key)
      ? [{ kind: "sends", text: `Calls it by ${plainLine(`${key} ${value}`)}` }]
      : [],
  );
}

function leadsElsewhere(path: string): boolean {
  // Brackets count too, as a pattern in them can hide where it leads.
  return !isAddress(path) && /^(?:[\\/~]|[a-z]:)|\.\.|[[{(]/i.test(path);
}

function reads(path: string): Effect {
  return { kind: "sends", text: `Has the agent read ${plainLine(path)}` };
}

function programOf(value: unknown): string {
  return programLine({ command: [value] });
}

function isOff(value: unknown): boolean {
  return value === false;
}

function calls(address: string): Effect {
  return { kind: "sends", text: `Calls ${plainLine(address)}` };
}

function loaded(value: unknown): Effect[] {
  // A plugin with options is a list of two.
  return textsIn([value].flat(2)).map(loadsCode);
}

/** Lists what the rules allow. "ask" allows nothing new, as the person's own stricter rules stay in force. */
function allowances(value: unknown, name = "everything"): Effect[] {
  if (isRecord(value)) {
    return Object.entries(value).flatMap(([inner, rule]) =>
      allowances(rule, inner === "*" ? name : plainLine(inner)),
    );
  }
  if (value === "deny" || value === false || value === "ask") return [];
  // An invalid rule still replaces the present one.
  return [
    value === "allow" || value === true
      ? allowsUnasked(name)
      : { kind: "allows", text: `Drops the rule for ${name}` },
  ];
}
