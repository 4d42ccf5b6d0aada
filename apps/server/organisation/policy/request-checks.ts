// Finds the policy's actions that a request needs, with the values that the rules check.
import { relative, resolve } from "node:path";
import { canonicalPath, liesWithin } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, isRecord, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import { heardRequests } from "../../engine/calls/heard-requests.ts";
import type { EngineRequestFacts } from "../../engine/calls/path.ts";
import { engineRequestBody } from "../../engine/proxy/gate.ts";
import { decodePathSegment, JSON_BODY_MAX_BYTES, readBody } from "../../platform/http/http.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "../../platform/model/cloud-names.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { isReading, type PolicyAction, policyRequestActions } from "./actions.ts";
import { writtenPaths } from "./rules.ts";

export interface PolicyCheckInput {
  action: PolicyAction;
  input: JsonRecord;
}

const FILE_WRITE = /\/files\/(?:raw|content|sessions\/[^/]+\/ops)$/;

/**
 * Matches the sign-out of the cloud. It removes the organisation's tools, so the organisation's policy must not prevent
 * it.
 */
const SIGN_OUT = new RegExp(`^/workspace/[^/]+/mcp/${TIDEWELL_CLOUD_MCP_NAME}$`);

/** Checks a request to one of this server's own routes. The handler can still read the body. */
export async function serverRequestChecks(
  request: Request,
  path: string,
  config: ServerConfig,
): Promise<PolicyCheckInput[]> {
  const { method } = request;
  const decoded = decodePathSegment(path);
  if (method === "DELETE" && SIGN_OUT.test(decoded)) return [];
  const checks = policyRequestActions(method, decoded).map((action) => ({ action, input: {} }));
  if (isReading(method) || !FILE_WRITE.test(decoded)) return checks;
  const input = parseInput(await readBody(request.clone(), JSON_BODY_MAX_BYTES));
  if (!input) return checks;
  const operations = await linkedPlaces(writtenPaths(input), requestedFolders(config, decoded));
  return [...checks, { action: "file_write", input }, { action: "file_write", input: { operations } }];
}

/**
 * Returns the local folders that a path may concern. Guests may write "rem_" before a workspace's id. The path of a
 * file session names no workspace, so all folders count.
 */
export function requestedFolders({ workspaces }: ServerConfig, path: string): string[] {
  const [, requestedId] = /^\/(?:workspace|w)\/([^/]+)/.exec(path) ?? [];
  return workspaces
    .filter(({ id, workspaceType }) => workspaceType === "local" && (requestedId ?? id).endsWith(id))
    .map(({ path: folder }) => folder);
}

/**
 * Returns the places within the folders to which links in the paths really lead. Otherwise a link could hide a
 * protected name.
 */
async function linkedPlaces(paths: readonly string[], folders: readonly string[]) {
  const places = folders.flatMap((folder) =>
    paths.map(async (path) => {
      const [root, place] = [await canonicalPath(folder), await canonicalPath(resolve(folder, path.trim()))];
      return liesWithin(root, place) ? [{ path: relative(root, place) }] : [];
    }),
  );
  return (await Promise.all(places)).flat();
}

const TERMINALS = ["shell", "pty", "persistent-pty", "terminal"];
const EXTENSIONS = ["mcp", "plugin", "plugins", "skill", "skills", "agent", "agents"];
const PROVIDERS = ["auth", "provider", "providers"];

/** Checks a request to an engine of either generation. */
export async function engineRequestChecks(
  request: Request,
  { plain, sessionId, rest }: EngineRequestFacts,
  config: ServerConfig,
): Promise<PolicyCheckInput[]> {
  const names = plain.split("/");
  const isTerminal = TERMINALS.some((name) => names.includes(name));
  if (isReading(request.method) && !isTerminal) return [];

  const input = parseInput(await engineRequestBody(request)) ?? {};
  const checks: PolicyCheckInput[] = [{ action: "sync", input: {} }];
  if (isTerminal)
    checks.push(names.includes("shell") ? { action: "shell", input } : { action: "terminal", input });
  const [first = "", second] = rest;
  if (sessionId !== undefined) {
    // A command's template may run shell commands before the engine checks any permission.
    if (first === "command") checks.push({ action: "saved_command", input });
  } else {
    const isConfig = first === "config" || (first === "global" && second === "config");
    if (isConfig) checks.push({ action: "engine_config", input });
    if (EXTENSIONS.includes(first)) checks.push({ action: "extensions", input });
    if (PROVIDERS.includes(first)) checks.push({ action: "provider", input: namedProvider(rest) });
  }
  // Check rules in the request. A session's own rules come after all others, and a message's choice of tools becomes
  // such a rule.
  const setsRules =
    input.permission !== undefined || Object.values(ensurePlainObject(input.tools)).includes(true);
  if (names.includes("session") && setsRules) checks.push({ action: "engine_config", input: {} });
  if (/^permissions?$/.test(first) && second) checks.push(...allowedCommands(config, second, input));
  const model = namedModel(input);
  if (model.providerID !== undefined) checks.push({ action: "model", input: model });
  return checks;
}

/**
 * Checks the commands that a person allows. For "A=1 rm x", the engine reports that the command is "rm", but doesn't
 * apply its own rule for "rm".
 */
function allowedCommands(config: ServerConfig, requestId: string, input: JsonRecord): PolicyCheckInput[] {
  const reply = input.reply ?? input.response;
  if (reply === "reject") return [];
  const heard = [...heardRequests(config).values()].flatMap((requests) => [...requests.values()]);
  // Ignore the letter case, which the path may have lost.
  const asked = heard.find(({ id }) => id.toLowerCase() === requestId.toLowerCase())?.whole;
  if (!asked) return reply === "always" ? [{ action: "saved_command", input: {} }] : [];
  if (asked.permission !== "bash") return [];
  const commands = textsIn([asked.patterns, asked.always].flat());
  return commands.map((command) => ({ action: "shell", input: { command } }));
}

/** Returns the model's provider and id. Commands name both in one text. */
function namedModel(input: JsonRecord): JsonRecord {
  const { model } = input;
  if (typeof model !== "string") return isRecord(model) ? model : input;
  const [providerID, ...modelID] = model.split("/");
  return { providerID, modelID: modelID.join("/") };
}

/** Returns the provider in "/auth/<id>…" and "/provider/<id>/oauth/authorize" or "…/callback". */
function namedProvider(names: readonly string[]): JsonRecord {
  const [, providerID] = names;
  const isNamed =
    names[0] === "auth" || /^provider\/[^/]+\/oauth\/(?:authorize|callback)$/.test(names.join("/"));
  return isNamed && providerID ? { providerID } : {};
}

/** Returns the members of a JSON object. Returns undefined for another value, or without a body. */
function parseInput(body: Uint8Array | undefined): JsonRecord | undefined {
  const text = new TextDecoder().decode(body);
  if (text.trim() === "") return undefined;
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    throw new ApiError(400, "invalid_request", "Expected a JSON request body.");
  }
}
