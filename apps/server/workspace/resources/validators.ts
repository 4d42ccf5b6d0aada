// Checks names and forms of skills, commands, plugins and MCP entries.
import { relative } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { assertSettingDepth } from "@tidewell/base/json-depth.ts";
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import {
  CONNECT_DIRECT_MCP_SERVER_NAME_PREFIX,
  CONNECT_MCP_SERVER_NAME_PREFIX,
  TIDEWELL_CLOUD_MCP_NAME,
} from "../../platform/model/cloud-names.ts";

type Given = string | null | undefined;

/**
 * Groups of lowercase letters or digits joined by single hyphens, so "-a", "a-" and "a--b" fail.
 * Without the `m` flag, `$` matches just the very end, which also refuses "a\n".
 */
export const SKILL_NAME = /^[a-z0-9]+(-[a-z0-9]+)*$/;
export const MAX_SKILL_NAME = 64;
const MAX_DESCRIPTION = 1024;
const PLAIN_NAME = /^[A-Za-z0-9_-]+$/;

export function validateSkillName(name: Given): void {
  if (!name || name.length > MAX_SKILL_NAME || !SKILL_NAME.test(name)) {
    throw new ApiError(400, "invalid_skill_name", "Skill name must be kebab-case (1-64 chars)");
  }
}

/**
 * The length counts UTF-16 units, so an emoji usually takes two or more of the 1024. Null and the
 * empty string are refused alike.
 */
export function validateDescription(description: Given): void {
  if (!description || description.length > MAX_DESCRIPTION) {
    throw new ApiError(422, "invalid_description", "Description must be 1-1024 characters");
  }
}

/** Refuses a name whose place holds a file of another kind or name. */
export function fileInTheWay(workspaceRoot: string, path: string): ApiError {
  const message = `${relative(workspaceRoot, path)} exists already, and is something else. Take another name.`;
  // The error is returned, not thrown, so the caller has to throw it.
  return new ApiError(409, "name_taken", message);
}

export function validatePluginSpec(spec: Given): void {
  if (!nonBlank(spec)) throw new ApiError(400, "invalid_plugin_spec", "Plugin spec is required");
}

export function sanitizeCommandName(name: string): string {
  return name.trim().replace(/^\/+/, "");
}

/**
 * Unlike an MCP name, a command name may start with a hyphen: "-cmd" passes.
 */
export function validateCommandName(name: Given): void {
  if (!name || !PLAIN_NAME.test(name)) {
    throw new ApiError(400, "invalid_command_name", "Command name must be alphanumeric with _ or -");
  }
}

export function validateMcpName(name: Given): void {
  if (!name || name.startsWith("-") || !PLAIN_NAME.test(name)) {
    throw new ApiError(400, "invalid_mcp_name", "MCP name must be alphanumeric and not start with -");
  }
}

/** Checks a name that a user gives to a new entry. */
export function validateUserMcpName(name: Given): void {
  // The form is checked first, so a malformed name gets `invalid_mcp_name` even if it resembles a
  // reserved one. Null has thrown by then, and `?? ""` just satisfies the type.
  validateMcpName(name);
  if (isReservedMcpName(name ?? "")) {
    throw new ApiError(409, "reserved_mcp_name", `${name} is reserved for TideWell Connect`);
  }
}

/**
 * Case is ignored, so "TIDEWELL-cloud" is reserved. The cloud name must match as a whole, whereas
 * the other two are prefixes: "tidewell-cloud-2" is free, but "tidewell-connect-1" is not.
 */
function isReservedMcpName(name: string): boolean {
  const lower = name.toLowerCase();
  const prefixes = [CONNECT_DIRECT_MCP_SERVER_NAME_PREFIX, CONNECT_MCP_SERVER_NAME_PREFIX];
  return lower === TIDEWELL_CLOUD_MCP_NAME || prefixes.some((prefix) => lower.startsWith(prefix));
}

export function validateMcpConfig(config: JsonRecord): void {
  const problem = mcpConfigProblem(config);
  if (problem) throw new ApiError(400, "invalid_mcp_config", problem);
  // Measure the depth that the entry will have in the engine's configuration.
  assertSettingDepth({ mcp: { entry: config } });
}

/**
 * Returns the first problem found, or undefined for a usable entry. The order decides which
 * message the user sees: a URL with a leading space is told about the space, not about its scheme.
 */
function mcpConfigProblem({ type, command, url }: JsonRecord): string | undefined {
  if (type === "local") {
    // `every` is true for an empty array, so the length needs its own check.
    const runnable = Array.isArray(command) && command.length > 0 && command.every((part) => nonBlank(part));
    return runnable ? undefined : "Local MCP requires command array";
  }
  if (type !== "remote") return "MCP config type must be local or remote";
  if (typeof url !== "string" || !url.trim()) return "Remote MCP requires url";
  if (url !== url.trim()) return "Remote MCP url must not include surrounding whitespace";
  // The slashes are demanded here because the URL parser would accept "https:a.example" and add
  // them itself.
  if (!/^https?:\/\//i.test(url)) return "Remote MCP url must start with http(s)://";
  if (!URL.canParse(url)) return "Remote MCP requires a valid url";
  return /^https?:$/.test(new URL(url).protocol) ? undefined : "Remote MCP url must use http(s)";
}
