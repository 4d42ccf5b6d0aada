// Keeps the person's decisions when a folder's settings move into their own file, which holds everywhere: what the agent
// may not do unasked, and which servers are on.
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { readTextAtOnce } from "@tidewell/base/own-files.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { globalOpencodeConfigFiles, resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import type { PermissionRule } from "../../platform/model/permissions.ts";
import { commonPatterns } from "../permissions/common-patterns.ts";
import { ofAgent, rulesIn, toolName } from "../permissions/held-rules.ts";

/** Settings in which the last rule counts, so that what a folder brings belongs before the person's own. */
export const RULES = ["permission", "tools"];

/** Returns the brought settings without what the person decides, in their `own` file or in another one. */
export function besideOwnDecisions(brought: JsonRecord, own: JsonRecord): JsonRecord {
  const others = settingsBeside(resolveGlobalOpencodeConfigPath());
  const all = [...others, own];
  const rules = all.flatMap(rulesIn);
  const servers = all.flatMap(({ mcp }) => Object.keys(ensurePlainObject(mcp)));
  // Collect the person's rules that will stand before the folder's, and so couldn't limit those: the ones in `tools`,
  // and the ones for a pattern of tools, such as a run mode.
  const isEarly = (rule: PermissionRule) => /[*?]/.test(rule.permission);
  const early = [...others, { tools: own.tools }].flatMap(rulesIn).concat(rulesIn(own).filter(isEarly));
  const kept = withMembers(brought, own, (key, value, known) => {
    if (RULES.includes(key)) return rulesBeside(value, known, early);
    if (!["mcp", "agent", "mode"].includes(key)) return value;
    return withMembers(value, known, (name, entry, ownEntry) =>
      withMembers(entry, ownEntry, (member, one, ownOne) => {
        if (key === "mcp") return member === "enabled" && servers.includes(name) ? undefined : one;
        const limits = [...rules, ...all.flatMap(ofAgent(name))];
        return RULES.includes(member) ? rulesBeside(one, ownOne, limits, "ask") : one;
      }),
    );
  });
  return ensurePlainObject(kept);
}

/** Reads the person's further files of settings, which the engine joins with this one. */
function settingsBeside(path: string): JsonRecord[] {
  const files = globalOpencodeConfigFiles().filter((file) => file !== path);
  return files.map((file) => ensurePlainObject(parseJsonc(readTextAtOnce(file)).value));
}

/**
 * Returns the folder's rules that leave the person's in force. They will stand before the person's `own` rules, of
 * which the last one counts. But the `limits`, which are the person's as well, come before the folder's. So a rule that
 * is freer than a limit is left out, or replaced by `instead` if the person only wants to be asked.
 */
function rulesBeside(block: unknown, own: unknown, limits: readonly PermissionRule[], instead?: "ask") {
  return ruleBeside(block, own, (tool, rule, ownRule) =>
    ruleBeside(rule, ownRule, (pattern, action, ownAction) => {
      if (ownAction !== undefined && strictnessOf(action) <= strictnessOf(ownAction)) return undefined;
      const found = limits.filter(
        (one) => meets(one.permission, toolName(tool)) && meets(one.pattern, pattern),
      );
      const isFreer = found.some((one) => strictnessOf(one.action) > strictnessOf(action));
      if (!isFreer) return action;
      return action === true || found.some((one) => one.action === "deny") ? undefined : instead;
    }),
  );
}

type Replace = (key: string, value: unknown, own: unknown) => unknown;

/** A single word stands for a rule for everything. */
function ruleBeside(rule: unknown, own: unknown, replace: Replace): unknown {
  if (!isRecord(own) && !isRecord(rule)) return replace("*", rule, own);
  return withMembers(listOf(rule), listOf(own), replace);
}

function listOf(rule: unknown = {}): JsonRecord {
  return isRecord(rule) ? rule : { "*": rule };
}

/**
 * Returns the person's `own` rules for all agents, each tool's list whole, for the tools about which the folder says
 * more. The folder's stricter rules come last, as the last rule counts. Its freer ones never follow a rule of the
 * person's.
 */
export function withStricterRules(brought: unknown, own: unknown, haveCommon = meets): JsonRecord {
  const known = listOf(own);
  const lists = Object.entries(listOf(brought)).map(([tool, rule]) => {
    const ownRule = memberOf(known, tool);
    const ownRules = Object.entries(listOf(ownRule));
    const list = new Map([...Object.entries(listOf(rule)), ...ownRules]);
    const putLast = (pattern: string, action: unknown) => list.delete(pattern) && list.set(pattern, action);
    for (const [pattern, action] of Object.entries(listOf(rule))) {
      const met = ownRules.filter(([one]) => haveCommon(one, pattern));
      if (met.some(([, one]) => one !== "allow") && action === "allow") continue;
      putLast(pattern, action);
      // A question must not lift a ban.
      if (action === "ask") for (const [one, known] of met) if (known === "deny") putLast(one, known);
    }
    // Some tools take no patterns.
    const isWord = list.size === 1 && list.has("*") && !isRecord(ownRule);
    return [tool, isWord ? list.get("*") : Object.fromEntries(list)];
  });
  return { ...(isRecord(own) ? {} : known), ...Object.fromEntries(lists) };
}

/** Replaces the members of an object, or leaves them out. Returns undefined if none is left. */
function withMembers(value: unknown, own: unknown, replace: Replace): unknown {
  if (!isRecord(value)) return value;
  const known = ensurePlainObject(own);
  const members = Object.entries(value).map(
    ([key, one]) => [key, replace(key, one, memberOf(known, key))] as const,
  );
  const kept = members.filter(([, one]) => one !== undefined);
  return kept.length > 0 || members.length === 0 ? Object.fromEntries(kept) : undefined;
}

/** Returns the object's own member, never one that all objects have, such as "constructor". */
export function memberOf(object: JsonRecord, key: string): unknown {
  return Object.hasOwn(object, key) ? object[key] : undefined;
}

/** Returns 0 for a permission, 1 for a question and 2 for a ban. In `tools`, the value is true or false. */
function strictnessOf(action: unknown): number {
  if (action === "ask") return 1;
  return action === "allow" || action === true ? 0 : 2;
}

function meets(pattern: string, other: string): boolean {
  return commonPatterns(pattern, other)?.length !== 0;
}
