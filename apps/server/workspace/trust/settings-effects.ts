// What a person should know before settings of the engine that somebody else wrote come into force: programs and
// addresses, code that is loaded, and what the agent may do without asking.
import { parseUrl } from "@tidewell/base/http-url.ts";
import { plainLine, programLine } from "@tidewell/base/plain-line.ts";
import { ensurePlainObject, isRecord, isText, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import type { Effect } from "../../platform/model/types.ts";
import { programsOfCommand } from "./command-programs.ts";

/** With such a value they run nothing, reach nobody and allow nothing. */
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

/** These do all that they do as soon as they are set. */
const SPEAKING: Record<string, (value: unknown) => Effect> = {
  shell: (value) => ({ kind: "runs", text: `Starts each of the agent's commands with ${programOf(value)}` }),
  formatter: () => ({ kind: "runs", text: "Starts programs of this folder, to tidy up files" }),
  lsp: () => ({ kind: "runs", text: "Starts programs of this folder, to check its code" }),
  share: () => PUBLISHES,
  autoshare: () => PUBLISHES,
};
const PUBLISHES: Effect = { kind: "sends", text: "Publishes every conversation on a website" };

/** These act only by what stands in them; of all others nobody knows. */
const KNOWN = new Set([
  ...["agent", "mode", "command", "provider", "mcp", "plugin", "instructions", "formatter", "lsp"],
  ...["enabled_providers", "autoupdate", "snapshot", "compaction", "watcher", "attachment", "tool_output"],
  ...["logLevel", "layout", "subagent_depth"],
]);

/** An address whatever it looks like: a variable that stands for nothing can lie anywhere in it. */
const ADDRESS_KEY = /^api$|url$/i;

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

function cannotExamine(what: string): Effect {
  return { kind: "unexamined", text: `Brings settings that can't be examined: ${plainLine(what)}` };
}

/** The same effect, with the place that it comes from. */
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
  return { kind: "allows", text: `Allows without asking: ${name}` };
}

/** One line for each effect; none for settings that anybody may bring. `inForce` are those that they would change. */
export function settingsEffects(settings: JsonRecord, inForce: JsonRecord = {}): Effect[] {
  const isStrict = JSON.stringify(inForce.permission ?? null).includes('"deny"');
  const effects = Object.entries(settings).flatMap(([key, value]) => {
    if (Object.hasOwn(HARMLESS, key) && HARMLESS[key]?.(value)) return [];
    if (key === "permission" || key === "tools") return allowances(value, isStrict);
    const speaking = isRecord(value) || !Object.hasOwn(SPEAKING, key) ? undefined : SPEAKING[key]?.(value);
    if (speaking) return [speaking];
    const members = isRecord(value) ? Object.entries(value) : [["", value] as const];
    return members.flatMap(([name, member]) => {
      const label = plainLine(`${key} ${name}`);
      const found = effectsOfMember(key, member, isStrict).map((effect) => effectIn(label, effect));
      if (!KNOWN.has(key)) return [...found, cannotExamine(label)];
      if (found.length > 0) return found;
      return [{ kind: SWITCHES.has(key) ? "unexamined" : "sets", text: `Sets ${label}` } as const];
    });
  });
  return [...effects, ...placeholdersIn(JSON.stringify(settings)).map(cannotExamine)];
}

function effectsOfMember(key: string, member: unknown, isStrict: boolean): Effect[] {
  if (key === "plugin") return loaded(member);
  const found = effectsOf(member, isStrict);
  if (key === "provider") return [...found, ...ways(ensurePlainObject(member).options)];
  if (key === "instructions") return [...found, ...textsIn(member).filter(leadsElsewhere).map(reads)];
  return found;
}

/** At any depth: an agent, a provider and a formatter each have places of their own for the same things. */
function effectsOf(value: unknown, isStrict: boolean): Effect[] {
  if (isText(value)) return isAddress(value) ? [calls(value)] : [];
  if (Array.isArray(value)) return value.flatMap((item) => effectsOf(item, isStrict));
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([key, member]) => {
    if (key === "command" && !isRecord(member)) return [startsProgram(programLine(value))];
    if (key === "npm" || key === "plugin") return loaded(member);
    if (ADDRESS_KEY.test(key) && isText(member)) return [calls(member)];
    if (key === "template" && isText(member)) return programsOfCommand(member).map(startsProgram);
    if (key === "permission" || key === "tools") return allowances(member, isStrict);
    return effectsOf(member, isStrict);
  });
}

/** The engine fills in variables, so that a part of it can be missing here. */
function isAddress(text: string): boolean {
  return (
    /^(https?|wss?):$/.test(parseUrl(text)?.protocol ?? "") ||
    /^(?:https?:|wss?:|\$\{)\S*$/i.test(text.trim())
  );
}

/** Many a provider makes its address of a name or a region. */
function ways(options: unknown): Effect[] {
  const texts = Object.entries(ensurePlainObject(options)).filter(([key]) => key !== "apiKey");
  return texts.flatMap(([key, value]): Effect[] =>
    isText(value) && !isAddress(value) && !ADDRESS_KEY.test(key)
      ? [{ kind: "sends", text: `Calls it by ${plainLine(`${key} ${value}`)}` }]
      : [],
  );
}

function leadsElsewhere(path: string): boolean {
  // In brackets a pattern can hide where it leads.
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
  // One with settings of its own is a list.
  return textsIn([value].flat(2)).map(loadsCode);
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
