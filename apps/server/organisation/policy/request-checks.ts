// Which of the policy's actions a request stands for, with what the rules look at.
import { readEnginePath } from "../../engine/calls/path.ts";
import { engineRequestBody } from "../../engine/proxy/gate.ts";
import { ApiError } from "../../platform/base/errors.ts";
import { isRecord, type JsonRecord } from "../../platform/base/util.ts";
import { decodePathSegment, JSON_BODY_MAX_BYTES, readBody } from "../../platform/http/http.ts";
import { isReading, type PolicyAction, policyRequestActions } from "./actions.ts";

export interface PolicyCheckInput {
  action: PolicyAction;
  input: JsonRecord;
}

const FILE_WRITE = /\/files\/(?:raw|content|sessions\/[^/]+\/ops)$/;

/** For one of this server's own routes. The body stays for the handler. */
export async function serverRequestChecks(request: Request, path: string): Promise<PolicyCheckInput[]> {
  const { method } = request;
  const decoded = decodePathSegment(path);
  const checks = policyRequestActions(method, decoded).map((action) => ({ action, input: {} }));
  if (isReading(method) || !FILE_WRITE.test(decoded)) return checks;
  const input = parseInput(await readBody(request.clone(), JSON_BODY_MAX_BYTES));
  return input ? [...checks, { action: "file_write", input }] : checks;
}

const TERMINALS = ["shell", "pty", "persistent-pty", "terminal"];
const EXTENSIONS = ["mcp", "plugin", "plugins", "skill", "skills", "agent", "agents"];
const PROVIDERS = ["auth", "provider", "providers"];

/** For a request to an engine of either generation. */
export async function engineRequestChecks(request: Request, path: string): Promise<PolicyCheckInput[]> {
  const { plain, sessionId, rest } = readEnginePath(path);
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
  const model = isRecord(input.model) ? input.model : input;
  if (model.providerID !== undefined) checks.push({ action: "model", input: model });
  return checks;
}

/** "/auth/<id>…" and "/provider/<id>/oauth/authorize" or "…/callback". */
function namedProvider(names: readonly string[]): JsonRecord {
  const [, providerID] = names;
  const isNamed =
    names[0] === "auth" || /^provider\/[^/]+\/oauth\/(?:authorize|callback)$/.test(names.join("/"));
  return isNamed && providerID ? { providerID } : {};
}

/** The members of a JSON object; nothing for another value, or for no body. */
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
