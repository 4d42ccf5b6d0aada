// Says which rules of permission hold in a folder. What the person wants to be asked about, or has forbidden, no folder
// can allow; what a folder forbids, the person's own rules don't allow there.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import type { PermissionAction, PermissionRule } from "../../platform/model/permissions.ts";
import { rulesFromPermissionConfig } from "./effective-permissions.ts";
import { countSteps, withinLimit } from "./limited-work.ts";
import { covers, type Outcomes, strictestRules, valueBefore } from "./stricter-rules.ts";

/** Settings of the engine by those who have written them. */
export interface Parties {
  person: readonly JsonRecord[];
  /** Settings by others, such as those of a folder. Each can only make the person's rules stricter. */
  others: readonly (readonly JsonRecord[])[];
}

export interface SettingsFile {
  path: string;
  settings: JsonRecord;
}

/** The outcomes for one tool, or for all tools whose names match a pattern. */
export interface HeldGroup {
  /** The tool's name, or a pattern for names. */
  permission: string;
  outcomes: Outcomes;
  /** The outcomes that the engine must be told, as it doesn't have them by itself. */
  added: [pattern: string, action: PermissionAction][];
}

export interface HeldRules {
  forAll: HeldGroup[];
  /** What the engine must be told in addition for single agents. */
  agents: Map<string, HeldGroup[]>;
}

/** The engine's own rules that are the same everywhere. It has others, as for its temporary folder. */
const USUAL_RULES = rulesFromPermissionConfig({
  "*": "allow",
  external_directory: "ask",
  doom_loop: "ask",
  read: { "*.env": "ask", "*.env.*": "ask", "*.env.example": "allow" },
});
const USUAL_TEXTS = [...strictestRules([USUAL_RULES])].map(withText);
const NO_LIMIT = rulesFromPermissionConfig("allow");

/** Bans that keep the reading agents from changing files, themselves or through another agent. */
const AGENT_BANS = new Map([
  ["plan", rulesFromPermissionConfig({ edit: "deny", task: { general: "deny" } })],
  ["explore", rulesFromPermissionConfig({ edit: "deny", task: "deny" })],
]);

/**
 * Divides settings between the person and others. If there is no file for all workspaces, the person's choices for a
 * folder, such as its run mode, stand in the folder's own file `chosenIn`. So its rules for all agents count as the
 * person's: they may be freer than the engine by itself, but not freer than the person's `own` settings.
 */
export function partiesOf(
  own: readonly JsonRecord[],
  files: readonly SettingsFile[],
  chosenIn: string,
): Parties {
  const choices: JsonRecord[] = [];
  const brought = files.map(({ path, settings }) => {
    if (path !== chosenIn || rulesIn(settings).length === 0) return settings;
    const { tools, permission, ...others } = settings;
    choices.push({ tools, permission });
    return others;
  });
  return { person: [...own, ...choices], others: choices.length > 0 ? [brought, own] : [brought] };
}

/**
 * Returns the rules that the engine must get behind its own ones, which stay in force where nobody has a rule. Returns
 * undefined if it needs none.
 */
export function heldRules(parties: Parties, names: readonly string[]): HeldRules | undefined {
  return withinLimit(
    () => exactRules(parties, names),
    () => strictestOfAll(parties, names),
  );
}

function exactRules({ person, others }: Parties, names: readonly string[]): HeldRules | undefined {
  const own = rulesForAll(person);
  const theirs = others.map(rulesForAll);
  const isLimited = others.some((one) =>
    [rulesIn, ...names.map(ofAgent)].some((read) => one.flatMap(read).length > 0),
  );
  if (own.length === 0 && !isLimited) return undefined;

  const forAll = joinedRules(own, theirs);
  countStepsOfSearches([own, ...theirs].flat(), forAll);
  const agents = new Map<string, HeldGroup[]>();
  for (const name of new Set([...AGENT_BANS.keys(), ...names])) {
    const [ownMore = [], ...theirMore] = [person, ...others].map((one) => one.flatMap(ofAgent(name)));
    const touching = [...forAll, ...ownMore, ...theirMore.flat()];
    const bans = (AGENT_BANS.get(name) ?? []).filter((ban) =>
      touching.some((one) => matchesPermissionPattern(ban.permission, one.permission)),
    );
    const more = [[...bans, ...ownMore], ...theirMore];
    if (more.flat().length === 0) continue;
    const [ownWhole = [], ...theirWhole] = [own, ...theirs].map((rules, at) => [
      ...rules,
      ...(more[at] ?? []),
    ]);
    const joined = joinedRules(ownWhole, theirWhole, forAll);
    countStepsOfSearches(more.flat(), [...forAll, ...joined]);
    agents.set(name, joined);
  }
  return { forAll, agents };
}

/** Counts the steps of a later search, too: whoever lists the rules looks for each of them among those that hold. */
function countStepsOfSearches(rules: readonly PermissionRule[], groups: readonly HeldGroup[]): void {
  countSteps((rules.length * groups.flatMap(({ added }) => added).length) / 2);
}

/** Has the strictest of all outcomes hold for everything. */
function strictestOfAll({ person, others }: Parties, names: readonly string[]): HeldRules {
  const settings = [...person, ...others.flat()];
  const all = [rulesIn, ...names.map(ofAgent)].flatMap((read) => settings.flatMap(read));
  const strictest = (rules: readonly PermissionRule[]): HeldGroup[] => {
    const action = rules.some((rule) => rule.action === "deny") ? "deny" : "ask";
    return [{ permission: "*", outcomes: new Map([["*", action]]), added: [["*", action]] }];
  };
  const agents = [...AGENT_BANS.keys(), ...names].map(
    (name) => [name, strictest([...all, ...(AGENT_BANS.get(name) ?? [])])] as const,
  );
  return { forAll: strictest(all), agents: new Map(agents) };
}

/** Returns the rules to be added behind the engine's own ones and those in `before`. */
function joinedRules(
  person: readonly PermissionRule[],
  others: readonly (readonly PermissionRule[])[],
  before: readonly HeldGroup[] = [],
): HeldGroup[] {
  const joined: HeldGroup[] = [];
  const lists = [[...USUAL_RULES, ...person], ...others.map((rules) => [...NO_LIMIT, ...rules])];
  const table = strictestRules(lists);
  const later = new Set(table.keys());
  const told = before.map(({ permission, outcomes }) => withText([permission, outcomes]));
  for (const [permission, outcomes] of table) {
    later.delete(permission);
    const entry = withText([permission, outcomes]);
    const [, text] = entry;
    const isByPerson = person.some((rule) => rule.pattern === "*" && covers(rule.permission, permission));
    // Tell the engine what the person wants for a whole tool, even if that is usual: the engine may have another rule.
    const present = valueBefore(isByPerson ? told : [...USUAL_TEXTS, ...told], permission, later);
    if (present === text) continue;
    // If the tool's earlier outcomes stay, add only the new ones.
    const isAddition = !/[*?]/.test(permission) && present && text.startsWith(`${present.slice(0, -1)},`);
    const added = [...outcomes].slice(isAddition ? JSON.parse(present).length : 0);
    joined.push({ permission, outcomes, added });
    told.push(entry);
  }
  return joined;
}

/**
 * Puts a run mode first: it is a rule for every tool, which holds where no narrower one decides. The agent's list of
 * tasks, which changes no files, is always allowed beside it.
 */
export function rulesForAll(settings: readonly JsonRecord[]): PermissionRule[] {
  const rules = settings.flatMap(rulesIn);
  const mode = rules.findLast(isForAll);
  if (!mode || mode.action === "deny") return rules;
  const tasks: PermissionRule = { permission: "todowrite", pattern: "*", action: "allow" };
  return [mode, tasks, ...rules.filter((rule) => !isForAll(rule))];
}

/** Returns a function that reads the rules for one agent alone. */
export function ofAgent(name: string): (settings: JsonRecord) => PermissionRule[] {
  return ({ agent, mode }) =>
    [agent, mode]
      .map(ensurePlainObject)
      .flatMap((agents) => (Object.hasOwn(agents, name) ? rulesIn(ensurePlainObject(agents[name])) : []));
}

/** Returns the rules of some settings, or of an agent. `tools` is an older way to write them. */
export function rulesIn({ tools, permission }: JsonRecord): PermissionRule[] {
  const switches = Object.entries(ensurePlainObject(tools)).map(
    ([name, isOn]): PermissionRule => ({
      permission: toolName(name),
      pattern: "*",
      action: isOn === false ? "deny" : "allow",
    }),
  );
  return [...switches, ...rulesFromPermissionConfig(permission)];
}

/** Returns the name under which the engine has the rules for a tool. */
export function toolName(name: string): string {
  return ["write", "edit", "patch", "multiedit"].includes(name) ? "edit" : name;
}

function isForAll(rule: PermissionRule): boolean {
  return rule.permission === "*" && rule.pattern === "*";
}

function withText([permission, outcomes]: readonly [string, Outcomes]): [string, string] {
  return [permission, JSON.stringify([...outcomes])];
}
