// What the engine's own permission model, as its two static files set it, decides about MCP tools.
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import { isPermissionAction, type PermissionAction } from "../../platform/model/permissions.ts";
import { projectedMcpToolName } from "./tool-names.ts";

/** By permission name: an action, or actions by resource. */
type PermissionMap = Map<string, PermissionAction | Record<string, PermissionAction>>;

/** The deprecated one comes last, so it wins. */
const AGENT_CONTAINERS = ["agent", "mode"] as const;

/** The files may be made to keep the server busy. Real ones stay far below these limits. */
const MAX_NAME_LENGTH = 1024;
const MAX_TESTS = 1_000_000;

/** Of the given ids those that the agent may not use. `files` in layer order, the global one first. */
export function deniedToolIds(
  files: readonly JsonRecord[],
  agentName: string,
  toolIds: readonly string[],
): string[] {
  return toolIds.filter(toolDenial(files, agentName));
}

/** Tells of a server's name whether one file alone takes all its tools away. */
export function mcpDenial(file: JsonRecord): (name: string) => boolean {
  const isDenied = toolDenial([file], "");
  return (name) => isDenied(projectedMcpToolName(name, "__tidewell_mcp_probe__"));
}

function toolDenial(files: readonly JsonRecord[], agentName: string): (toolId: string) => boolean {
  const general = merged([...files.map(convertedTools), ...files.map(normalPermission)]);
  const ofAgent = merged(
    AGENT_CONTAINERS.flatMap((container) => files.map((file) => agentPolicy(file, container, agentName))),
  );
  // A rule for single resources counts when the tool is called, and never hides it.
  const rules = [...general, ...ofAgent].flatMap(([name, rule]) => {
    const action = typeof rule === "string" ? rule : rule["*"];
    return action === undefined || name.length > MAX_NAME_LENGTH ? [] : [{ name, action }];
  });
  let testsLeft = MAX_TESTS;
  return (id) => {
    if (testsLeft <= 0 || id.length > MAX_NAME_LENGTH) return false;
    testsLeft -= rules.length;
    return rules.findLast(({ name }) => matchesPermissionPattern(id, name))?.action === "deny";
  };
}

/** Whether the engine would accept the parts of the file that matter here. */
export function isValidLayer(file: JsonRecord): boolean {
  const { mcp, agent, mode } = file;
  return (
    (mcp === undefined || isRecordOfRecords(mcp)) &&
    hasValidPolicy(file) &&
    [agent, mode].every(
      (agents) =>
        agents === undefined ||
        (isRecordOfRecords(agents) && Object.values(agents).every((one) => hasValidPolicy(one))),
    )
  );
}

function hasValidPolicy({ permission, tools }: JsonRecord): boolean {
  return (
    (permission === undefined || isPermissionAction(permission) || isPermissionMap(permission)) &&
    (tools === undefined || isSwitches(tools))
  );
}

function agentPolicy(file: JsonRecord, container: (typeof AGENT_CONTAINERS)[number], name: string) {
  const agents = ensurePlainObject(file[container]);
  const agent = Object.hasOwn(agents, name) ? ensurePlainObject(agents[name]) : {};
  return merged([convertedTools(agent), normalPermission(agent)]);
}

function normalPermission({ permission }: JsonRecord): PermissionMap {
  if (isPermissionAction(permission)) return new Map([["*", permission]]);
  return new Map(isPermissionMap(permission) ? Object.entries(permission) : []);
}

function convertedTools({ tools }: JsonRecord): PermissionMap {
  if (!isSwitches(tools)) return new Map();
  return new Map(Object.entries(tools).map(([name, on]) => [name, on ? "allow" : "deny"]));
}

/** Later maps win; a name keeps the place where it first came. */
function merged(maps: readonly PermissionMap[]): PermissionMap {
  const result: PermissionMap = new Map();
  for (const [name, rule] of maps.flatMap((map) => [...map])) {
    const before = result.get(name);
    const joins = typeof before === "object" && typeof rule === "object";
    result.set(name, joins ? { ...before, ...rule } : rule);
  }
  return result;
}

function isPermissionMap(
  value: unknown,
): value is Record<string, PermissionAction | Record<string, PermissionAction>> {
  return (
    isRecord(value) &&
    Object.values(value).every(
      (rule) => isPermissionAction(rule) || (isRecord(rule) && Object.values(rule).every(isPermissionAction)),
    )
  );
}

function isSwitches(value: unknown): value is Record<string, boolean> {
  return isRecord(value) && Object.values(value).every((on) => typeof on === "boolean");
}

function isRecordOfRecords(value: unknown): value is Record<string, JsonRecord> {
  return isRecord(value) && Object.values(value).every(isRecord);
}
