// Finds settings around a workspace that allow what the organisation forbids. An engine that reads them after the
// server's settings would obey them.
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesWildcard } from "@tidewell/base/wildcard.ts";
import type { DesktopExecutionPolicy } from "@tidewell/types";
import { executionRules } from "../../engine/configuration/execution-rules.ts";
import { readEngineSettings } from "../../workspace/resources/engine-files.ts";

export interface EngineGrant {
  /** The file that allows it. */
  path: string;
  /** The engine's name of the tool; undefined if the file can't be read. */
  tool: string | undefined;
}

/** The names of the tools in both generations of the engine. */
const TOOLS = { shell: ["bash", "shell"], webfetch: ["webfetch"], websearch: ["websearch"] };

/** Finds the first permission for a tool that the organisation limits. */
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

/** Searches at any depth, as agents and modes have their own rules, and may themselves be called "tools". */
function allows(settings: JsonRecord, tool: string): boolean {
  return Object.entries(settings).some(([key, value]) => {
    if (isRecord(value) && allows(value, tool)) return true;
    if (key === "permission" || key === "tools") return mayRun(value, tool);
    return key === "permissions" && Array.isArray(value) && value.some((rule) => mayRun(ruleOf(rule), tool));
  });
}

/**
 * Whether a rule lets the tool run. "ask" counts as well, since the person could then allow what the organisation
 * forbids.
 */
function mayRun(permission: unknown, tool: string): boolean {
  if (!isRecord(permission)) return permission !== undefined && !isBan(permission);
  return Object.entries(permission).some(([name, rule]) => {
    const effects = isRecord(rule) ? Object.values(rule) : [rule];
    // Count a name with a placeholder as a match, as the engine fills it in from variables or from elsewhere in the
    // file.
    const isMeant = matchesWildcard(tool, name) || /[{<]/.test(name);
    return isMeant && !effects.every(isBan);
  });
}

function isBan(effect: unknown): boolean {
  return effect === "deny" || effect === false;
}

/** Converts a rule of the second generation into the form of the first. */
function ruleOf(rule: unknown): unknown {
  return isRecord(rule) ? { [String(rule.action)]: rule.effect } : rule;
}
