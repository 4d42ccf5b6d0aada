// Speeds up the engine's decision about skills. With each message it looks for the rule that fits each skill, from the
// last one on, and each skill adds a rule for its folder. By default the deciding rule stands before all of those: a
// thousand skills in one folder hold up everybody for seconds. The same rule at the end is found at once.
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";

/** Agents whose own rules forbid all tools that they don't name. */
const WITH_BANS = new Set(["explore", "title", "summary", "compaction"]);

export function decideSkillsEarly(config: JsonRecord): void {
  const { permission = {}, agent = {} } = config;
  if (!isRecord(permission) || !isRecord(agent) || speaksOfSkills(permission)) return;
  for (const name of new Set(["build", "general", ...Object.keys(agent)])) {
    const { [name]: settings = {} } = agent;
    if (WITH_BANS.has(name) || !isRecord(settings)) continue;
    const { permission: own = {} } = settings;
    if (!isRecord(own)) continue;
    const { skill = {}, ...others } = own;
    if (!isRecord(skill) || speaksOfSkills(others)) continue;
    agent[name] = { ...settings, permission: { ...own, skill: { "*": "allow", ...skill } } };
  }
  config.agent = agent;
}

function speaksOfSkills(rules: JsonRecord): boolean {
  return Object.keys(rules).some((name) => matchesPermissionPattern("skill", name));
}
