// What the settings around a workspace allow, as far as the organisation limits it: an engine that takes them after the
// server's would let them win.
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesWildcard } from "@tidewell/base/wildcard.ts";
import type { DesktopExecutionPolicy } from "@tidewell/types";
import { executionRules } from "../../engine/configuration/execution-rules.ts";
import { readEngineSettings } from "../../workspace/resources/engine-files.ts";

export interface EngineGrant {
  /** The file that gives it. */
  path: string;
  /** The engine's name of the tool; none where nobody can tell what the file allows. */
  tool: string | undefined;
}

/** By the names of both generations. */
const TOOLS = { shell: ["bash", "shell"], webfetch: ["webfetch"], websearch: ["websearch"] };

/** The first permission for a tool which the organisation limits. */
export async function findForbiddenGrant(
  folder: string,
  execution: DesktopExecutionPolicy | undefined,
): Promise<EngineGrant | undefined> {
  const tools = [...new Set(executionRules(execution).flatMap(({ action }) => TOOLS[action]))];
  if (tools.length === 0) return undefined;
  for (const { file: path, settings } of await readEngineSettings(folder)) {
    const tool = settings && tools.find((name) => allows(settings, name));
    if (tool || !settings) return { path, tool };
  }
  return undefined;
}

/** At any depth: agents and modes have rules of their own, and may be called "tools" themselves. */
function allows(settings: JsonRecord, tool: string): boolean {
  return Object.entries(settings).some(([key, value]) => {
    if (isRecord(value) && allows(value, tool)) return true;
    if (key === "permission" || key === "tools") return mayRun(value, tool);
    return key === "permissions" && Array.isArray(value) && value.some((rule) => mayRun(ruleOf(rule), tool));
  });
}

/** "ask" counts as well, since the person could then allow what the organisation forbids. */
function mayRun(permission: unknown, tool: string): boolean {
  if (!isRecord(permission)) return permission !== undefined && !isBan(permission);
  return Object.entries(permission).some(([name, rule]) => {
    const effects = isRecord(rule) ? Object.values(rule) : [rule];
    // The engine fills in other names, from variables or from elsewhere in the file.
    const isMeant = matchesWildcard(tool, name) || /[{<]/.test(name);
    return isMeant && !effects.every(isBan);
  });
}

function isBan(effect: unknown): boolean {
  return effect === "deny" || effect === false;
}

/** A rule of the second generation. */
function ruleOf(rule: unknown): unknown {
  return isRecord(rule) ? { [String(rule.action)]: rule.effect } : rule;
}
