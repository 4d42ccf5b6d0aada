// Finds the rules that take the tools of an MCP server away. It reads the engine's two configuration files, with
// current and older kinds of rules, and never asks the engine.

import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesWildcard } from "@tidewell/base/wildcard.ts";
import picomatch from "picomatch";
import { TIDEWELL_CLOUD_MCP_NAME } from "../../platform/model/cloud-names.ts";
import { sanitizeDiagnosticString } from "../../platform/redaction/diagnostic-text.ts";
import { readConfigLayers } from "./config-layers.ts";

type Source = "config.project" | "config.global";
type Style = "tools.deny" | "tools" | "permission" | "permissions";
type Verdict = "allow" | "deny";

export interface McpToolDeny {
  source: Source;
  style: Style;
  /** The rule's pattern; "*" when the whole setting denies. */
  pattern: string;
  /** The requested tool id that the rule covers. */
  matched: string;
}

export interface ToolDenyQuery {
  projectConfig: JsonRecord;
  globalConfig: JsonRecord;
  name: string;
  toolIds?: readonly string[];
}

const CLOUD_TOOL_IDS = [
  `${TIDEWELL_CLOUD_MCP_NAME}_search_capabilities`,
  `${TIDEWELL_CLOUD_MCP_NAME}_execute_capability`,
];

export async function diagnoseMcpToolDenies(
  workspaceRoot: string,
  name: string,
  toolIds?: readonly string[],
): Promise<McpToolDeny[]> {
  const { project, global } = await readConfigLayers(workspaceRoot);
  return diagnoseMcpToolDeniesFromConfigs({ projectConfig: project, globalConfig: global, name, toolIds });
}

export function diagnoseMcpToolDeniesFromConfigs(query: ToolDenyQuery): McpToolDeny[] {
  return toolDenyFinder(query.projectConfig, query.globalConfig)(query.name, query.toolIds);
}

/**
 * Returns a function that finds the rules for one server. The files' rules are collected only once, for many servers.
 */
export function toolDenyFinder(
  projectConfig: JsonRecord,
  globalConfig: JsonRecord,
): (name: string, toolIds?: readonly string[]) => McpToolDeny[] {
  const projectAllows = matchFinder(projectConfig, "allow", "config.project");
  const projectDenies = matchFinder(projectConfig, "deny", "config.project");
  const globalDenies = matchFinder(globalConfig, "deny", "config.global");
  return (name, toolIds = name === TIDEWELL_CLOUD_MCP_NAME ? CLOUD_TOOL_IDS : []) => {
    const probed = probedIds(name, toolIds);
    const allows = projectAllows(probed);
    const isAllowed = ({ matched }: McpToolDeny) =>
      allows.some((allow) => allow.matched === matched || matchesGlob(matched, allow.pattern));
    return [...projectDenies(probed), ...globalDenies(probed).filter((deny) => !isAllowed(deny))];
  };
}

interface Rule {
  style: Style;
  pattern: string;
  /** True if the rule covers every tool, whatever its pattern is. */
  coversAll: boolean;
}

function collectRules(config: JsonRecord, verdict: Verdict): Rule[] {
  return [
    ...toolsRules(config.tools, verdict),
    ...permissionRules("permission", config.permission, verdict),
    ...permissionRules("permissions", config.permissions, verdict),
  ];
}

function toolsRules(tools: unknown, verdict: Verdict): Rule[] {
  if (!isRecord(tools)) return [];
  const denied = verdict === "deny" && Array.isArray(tools.deny) ? tools.deny : [];
  const { deny: _list, ...switches } = tools;
  return [
    ...denied.filter((pattern) => typeof pattern === "string").map((pattern) => rule("tools.deny", pattern)),
    ...keysWithVerdict(switches, verdict).map((pattern) => rule("tools", pattern)),
  ];
}

function permissionRules(style: Style, value: unknown, verdict: Verdict): Rule[] {
  const whole = hasVerdict(value, verdict) ? [rule(style, "*", true)] : [];
  if (Array.isArray(value)) return [...whole, ...listedRules(style, value, verdict)];
  if (!isRecord(value)) return whole;
  const inner = Object.entries(value).flatMap(([key, item]) => {
    const isSection = key === "tool" || key === "tools";
    if (hasVerdict(item, verdict)) return [rule(style, key, isSection)];
    if (!isSection || !isRecord(item)) return [];
    return keysWithVerdict(item, verdict).map((pattern) => rule(style, pattern));
  });
  return [...whole, ...inner];
}

function listedRules(style: Style, list: readonly unknown[], verdict: Verdict): Rule[] {
  return list.filter(isRecord).flatMap(({ action, effect, pattern, permission }) => {
    const word = typeof action === "string" ? action : effect;
    const covered = typeof pattern === "string" ? pattern : permission;
    return word === verdict && typeof covered === "string" && covered !== "" ? [rule(style, covered)] : [];
  });
}

function rule(style: Style, pattern: string, coversAll = false): Rule {
  return { style, pattern, coversAll };
}

function keysWithVerdict(map: JsonRecord, verdict: Verdict): string[] {
  return Object.keys(map).filter((key) => hasVerdict(map[key], verdict));
}

function hasVerdict(value: unknown, verdict: Verdict): boolean {
  const flag = verdict === "allow";
  if (!isRecord(value)) return value === flag || value === verdict;
  return value.enabled === flag || [value.action, value.effect, value.permission].includes(verdict);
}

/** A tool id, with every spelling that a rule may use for it. */
interface ProbedId {
  id: string;
  candidates: string[];
}

function probedIds(name: string, toolIds: readonly string[]): ProbedId[] {
  const ids = toolIds.length > 0 ? toolIds : [name];
  return ids.map((id) => ({ id, candidates: candidatesOf(id, name) }));
}

function candidatesOf(id: string, name: string): string[] {
  const server = [`mcp.${name}`, `mcp.${name}.*`, `mcp:${name}`, `mcp:${name}:*`, "mcp.*", "mcp:*"];
  const general = [id, `tool.${id}`, `tool:${id}`, ...server];
  if (!id.startsWith(`${name}_`)) return general;
  const tool = id.slice(name.length + 1);
  return [...general, `mcp.${name}.${tool}`, `mcp:${name}:${tool}`];
}

/**
 * The limit of tests for files with thousands of servers and patterns, which must not keep the server busy. Real files
 * stay far below it.
 */
const MAX_PATTERN_TESTS = 100_000;

/**
 * Returns a function that finds one file's rules for tool ids. Most rules are found by their plain text; only the
 * others are tried one by one.
 */
function matchFinder(
  config: JsonRecord,
  verdict: Verdict,
  source: Source,
): (probed: readonly ProbedId[]) => McpToolDeny[] {
  const rules = unique(collectRules(config, verdict)).map((one, order) => ({
    ...one,
    order,
    matches: one.coversAll ? () => true : globMatcher(one.pattern),
  }));
  const byText = new Map<string, typeof rules>();
  for (const one of rules) byText.set(one.pattern, [...(byText.get(one.pattern) ?? []), one]);
  const open = rules.filter(({ matches }) => matches);
  let testsLeft = MAX_PATTERN_TESTS;

  const covering = ({ candidates }: ProbedId) => {
    const tried = open.slice(0, Math.max(0, testsLeft));
    testsLeft -= tried.length;
    return new Set([
      ...candidates.flatMap((text) => byText.get(text) ?? []),
      ...tried.filter(({ matches }) => matches && candidates.some(matches)),
    ]);
  };
  return (probed) => {
    const found = probed.flatMap((one) => [...covering(one)].map((each) => ({ ...each, id: one.id })));
    // Keep the rules in the file's order. The ids of one rule keep theirs.
    found.sort((a, b) => a.order - b.order);
    return unique(
      found.map(({ style, pattern, id }) => ({
        source,
        style,
        pattern: sanitizeDiagnosticString(pattern),
        matched: sanitizeDiagnosticString(id),
      })),
    );
  };
}

function unique<T>(records: readonly T[]): T[] {
  return [...new Map(records.map((one) => [JSON.stringify(one), one])).values()];
}

function matchesGlob(text: string, pattern: string): boolean {
  return globMatcher(pattern)?.(text) ?? false;
}

const PLAIN = /^[\w.:*?-]*$/;
/** More groups and stars than people write. The library's time grows exponentially with their number. */
const MAX_GROUPS = 3;
const MAX_STARS = 2;
const MAX_GLOB_LENGTH = 256;

/**
 * Makes a test for a pattern. Patterns come from the workspace's own file, so none may keep the server busy. Those with
 * only stars and question marks are always quick. Of all others, only simple ones are tried.
 */
function globMatcher(pattern: string): ((text: string) => boolean) | undefined {
  if (!/[*?[{!\\]/.test(pattern) || pattern.length > MAX_GLOB_LENGTH) return undefined;
  const isShort = (text: string) => text.length <= MAX_GLOB_LENGTH;
  if (PLAIN.test(pattern)) {
    const seesDots = pattern.startsWith(".");
    return (text) =>
      isShort(text) &&
      !text.includes("/") &&
      (seesDots || !text.startsWith(".")) &&
      matchesWildcard(text, pattern);
  }
  const count = (sign: string) => pattern.split(sign).length - 1;
  const isSimple = !/[(+|]/.test(pattern) && count("{") <= MAX_GROUPS && count("*") <= MAX_STARS;
  if (!isSimple) return undefined;
  const matches = picomatch(pattern);
  return (text) => isShort(text) && matches(text);
}
