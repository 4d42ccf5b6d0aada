// Which of the policy's actions a request stands for, with what the rules look at.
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

/** Whoever signs out gives the organisation's tools back; its own policy must not keep them here. */
const SIGN_OUT = new RegExp(`^/workspace/[^/]+/mcp/${TIDEWELL_CLOUD_MCP_NAME}$`);

/** For one of this server's own routes. The body stays for the handler. */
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

/** The local folders that a path may mean: a file session doesn't name its workspace. */
export function requestedFolders({ workspaces }: ServerConfig, path: string): string[] {
  const [, requestedId] = /^\/(?:workspace|w)\/([^/]+)/.exec(path) ?? [];
  return workspaces
    .filter(({ id, workspaceType }) => workspaceType === "local" && (requestedId ?? id).endsWith(id))
    .map(({ path: folder }) => folder);
}

/** Where the paths really lead within the folders: a link must not hide the name of a place. */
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

/** For a request to an engine of either generation. */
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
    // Its template may run shell commands before the engine looks at any permission.
    if (first === "command") checks.push({ action: "saved_command", input });
  } else {
    const isConfig = first === "config" || (first === "global" && second === "config");
    if (isConfig) checks.push({ action: "engine_config", input });
    if (EXTENSIONS.includes(first)) checks.push({ action: "extensions", input });
    if (PROVIDERS.includes(first)) checks.push({ action: "provider", input: namedProvider(rest) });
  }
  // A session's own rules come after all others, and a message's choice of tools becomes one of them.
  const setsRules =
    input.permission !== undefined || Object.values(ensurePlainObject(input.tools)).includes(true);
  if (names.includes("session") && setsRules) checks.push({ action: "engine_config", input: {} });
  if (/^permissions?$/.test(first) && second) checks.push(...allowedCommands(config, second, input));
  const model = namedModel(input);
  if (model.providerID !== undefined) checks.push({ action: "model", input: model });
  return checks;
}

/** What a person allows must pass as well. Of "A=1 rm x" the engine tells that it is "rm", but finds no rule for it. */
function allowedCommands(config: ServerConfig, requestId: string, input: JsonRecord): PolicyCheckInput[] {
  const reply = input.reply ?? input.response;
  if (reply === "reject") return [];
  const heard = [...heardRequests(config).values()].flatMap((requests) => [...requests.values()]);
  // The path may have lost its letter case.
  const asked = heard.find(({ id }) => id.toLowerCase() === requestId.toLowerCase())?.whole;
  if (!asked) return reply === "always" ? [{ action: "saved_command", input: {} }] : [];
  if (asked.permission !== "bash") return [];
  const commands = textsIn([asked.patterns, asked.always].flat());
  return commands.map((command) => ({ action: "shell", input: { command } }));
}

/** Commands name it in one text. */
function namedModel(input: JsonRecord): JsonRecord {
  const { model } = input;
  if (typeof model !== "string") return isRecord(model) ? model : input;
  const [providerID, ...modelID] = model.split("/");
  return { providerID, modelID: modelID.join("/") };
}

/** "/auth/<id>…" and "/provider/<id>/oauth/authorize" or "…/callback". */
function namedProvider(names: readonly string[]): JsonRecord {
  const [, providerID] = names;
  const isNamed =
    names[0] === "auth" || /^provider\/[^/]+\/oauth\/(?:authorize|callback)$/.test(names.join("/"));
  return isNamed && providerID ? { providerID } : {};
}

/** The members of a JSON object; undefined for another value, or for no body. */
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
