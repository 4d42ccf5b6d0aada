// From an accepted request to the second-generation engine, and back. That engine finds every session under any
// folder and shows its own configuration: what a client may reach and see of it is decided here.
import { posix } from "node:path";
import { ApiError } from "../../../platform/base/errors.ts";
import { isRecord } from "../../../platform/base/util.ts";
import { decodePathSegment, ensureWritable } from "../../../platform/http/http.ts";
import type { Actor, ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { requestEngine } from "../../proxy/engine-request.ts";
import { engineSignal } from "../../proxy/forward.ts";
import { engineRequestBody, isEngineRead } from "../../proxy/gate.ts";
import {
  engineRequestHeaders,
  headersForEngineConnection,
  scopeWorkspaceOpencodeRequest,
} from "../../proxy/headers.ts";
import type { EngineV2Connection } from "../controller.ts";
import { TIDEWELL_V2_INSTRUCTION_KEY } from "../instructions.ts";
import { canonicalPath } from "../skills-ready.ts";
import { prepareTurn } from "./admission.ts";
import { publicAnswer } from "./answers.ts";
import { answerData, callEngineV2, locationDirectory, scopeToLocation } from "./engine.ts";

const SESSION_LOOKUP_TIMEOUT_MS = 10_000;

export interface ProxyV2Input {
  config: ServerConfig;
  request: Request;
  url: URL;
  workspace: WorkspaceInfo;
  /** From "/opencode2" on, as received. */
  proxyPath: string;
  connection: EngineV2Connection;
  actor: Actor;
  /** Ends the engine's call whatever the method is. */
  recoverySignal?: AbortSignal | undefined;
}

export async function proxyOpencodeV2Request(input: ProxyV2Input): Promise<Response> {
  const { config, request, url, workspace, connection, actor } = input;
  const { method } = request;
  const signal = engineSignal(input);
  signal?.throwIfAborted();
  if (!isEngineRead(method)) ensureWritable(config);

  const target = new URL(connection.url);
  target.pathname = input.proxyPath.slice("/opencode2".length);
  target.search = url.search;
  const decoded = decodePathSegment(target.pathname);
  const path = lenientPath(decoded);
  assertOpen(method, path);
  // A strict engine would take the escaped way up for a name below what it leads away from.
  if (/\/\.\.(?:\/|$)/.test(decoded)) throw new ApiError(400, "invalid_path", "Invalid URL path");
  if (path.startsWith("/api/")) scopeToLocation(target, workspace.path);

  const sessionId = /^\/api\/session\/(ses_[^/]*)/.exec(path)?.[1];
  if (sessionId !== undefined) {
    const refusal = await refuseForeignSession(input, sessionId);
    if (refusal) return refusal;
  }
  if (!isEngineRead(method) && path.endsWith(`/instructions/entries/${TIDEWELL_V2_INSTRUCTION_KEY}`)) {
    throw new ApiError(403, "engine_instructions_managed", "TideWell instructions are managed by the server");
  }
  const turn = method === "POST" && /^\/api\/session\/([^/]+)\/(?:prompt|command|generate)$/.exec(path);
  if (turn) await prepareTurn(connection, workspace.path, turn[1] ?? "");

  const headers = engineRequestHeaders(request.headers);
  let body = await engineRequestBody(request);
  if (method === "POST" && path === "/api/session") {
    body = placedSession(body, workspace.path);
    headers.set("content-type", "application/json");
  }
  const response = await requestEngine({
    url: target.href,
    method,
    headers: headersForEngineConnection(scopeWorkspaceOpencodeRequest(headers, "", null).headers, connection),
    body,
    signal,
  });
  if (method !== "GET" || !response.ok) return response;
  return publicAnswer(response, path, { connection, directory: workspace.path, actor, signal });
}

/**
 * The path as the most lenient engine could read it, for telling requests apart. Experimental calls obey the rules
 * of those whose name they share: they reach the same things.
 */
function lenientPath(decoded: string): string {
  const path = posix.normalize(decoded).replace(/\/+$/, "");
  return path.replace(/^\/api\/experimental(?=\/)/, "/api") || "/";
}

function assertOpen(method: string, path: string): void {
  const isAtOrBelow = (root: string) => path === root || path.startsWith(`${root}/`);
  if (isAtOrBelow("/api/config")) {
    throw new ApiError(403, "engine_config_private", "Engine configuration is private");
  }
  if (!isEngineRead(method) && isAtOrBelow("/api/mcp")) {
    throw new ApiError(403, "engine_mcp_managed", "Manage connections through TideWell");
  }
}

/** Nothing for a session of the workspace. An engine that cannot tell answers for itself. */
async function refuseForeignSession(input: ProxyV2Input, sessionId: string): Promise<Response | undefined> {
  const { request, connection, workspace } = input;
  const response = await callEngineV2(connection, `/api/session/${encodeURIComponent(sessionId)}`, {
    directory: workspace.path,
    timeoutMs: SESSION_LOOKUP_TIMEOUT_MS,
    signal: request.method === "GET" ? request.signal : undefined,
  });
  if (!response.ok) return response;
  const directory = locationDirectory(answerData(await response.json()));
  if (directory && (await canonicalPath(directory)) === (await canonicalPath(workspace.path))) {
    return undefined;
  }
  throw new ApiError(404, "session_not_found", "Session not found");
}

/** The engine takes a new session's folder from the body alone. */
function placedSession(body: Uint8Array | undefined, directory: string): Uint8Array {
  let session: unknown = {};
  try {
    if (body) session = JSON.parse(new TextDecoder().decode(body));
  } catch {
    session = undefined;
  }
  if (!isRecord(session)) throw new ApiError(400, "invalid_body", "Expected a JSON object");
  return Buffer.from(JSON.stringify({ ...session, location: { directory } }));
}
