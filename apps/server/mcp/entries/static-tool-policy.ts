// Decides which MCP tools the engine's own rules of permission allow, as its two static files set them.
import { ensurePlainObject, isRecord, type JsonRecord, ownEntry } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import { isPermissionAction, type PermissionAction } from "../../platform/model/permissions.ts";
import { projectedMcpToolName } from "./tool-names.ts";

/** Rules by the name of a permission. Each is an action, or actions by resource. */
type PermissionMap = Map<string, PermissionAction | Record<string, PermissionAction>>;

/** The members that hold agents. The deprecated one comes last, so it takes precedence. */
const AGENT_CONTAINERS = ["agent", "mode"] as const;

/** Limits against files that were made to keep the server busy. Real files stay far below them. */
const MAX_NAME_LENGTH = 1024;
const MAX_TESTS = 1_000_000;

/** Returns those of the given ids that the agent may not use. `files` must be in layer order, the global one first. */
export function deniedToolIds(
  files: readonly JsonRecord[],
  agentName: string,
  toolIds: readonly string[],
): string[] {
  return toolIds.filter(toolDenial(files, agentName));
}

/** Returns a test by a server's name: whether this file alone forbids all tools of the server. */
export function mcpDenial(file: JsonRecord): (name: string) => boolean {
  const isDenied = toolDenial([file], "");
  return (name) => isDenied(projectedMcpToolName(name, "__tidewell_mcp_probe__"));
}

function toolDenial(files: readonly JsonRecord[], agentName: string): (toolId: string) => boolean {
  const general = merged([...files.map(convertedTools), ...files.map(normalPermission)]);
  const ofAgent = merged(
    AGENT_CONTAINERS.flatMap((container) => files.map((file) => agentPolicy(file, container, agentName))),
  );
  // Ignore rules for single resources. They count when the tool is called, but never hide the tool.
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

/** Whether the engine would accept the file's MCP entries and rules of permission. */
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
  const agent = ensurePlainObject(ownEntry(agents, name));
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

/** Merges rules. Later maps take precedence, but a name keeps its first place. */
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
